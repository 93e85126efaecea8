#pragma once

#include <cstdint>
#include <memory>

#include "libkiv_io/netaddr.h"
#include "libkiv_io/waits.h"
#include "liborvel_client/connect/handshake.h"
#include "liborvel_client/session/connection.h"
#include "liborvel_client/trouble.h"

struct orvel_client;

// One try to turn an address into a connection: TCP, the proxy's tunnel, TLS, the check of the
// gateway and the handshake. It runs in a coroutine of its own, below the session's context.
class orvel_connect_attempt {
 public:
  // Starts the attempt, which wakes `finished` when it ends.
  orvel_connect_attempt(orvel_client& client, const kiv_netaddr& address, uint32_t timeout_ms,
                        kiv_co_waitqueue& finished);
  // Cancels it if need be and waits for its end. A connection that was not taken is closed.
  ~orvel_connect_attempt();

  // Makes all attempts of the client fail, also those that have succeeded and were not taken yet.
  static void kill_all(orvel_client& client);

  bool is_running() const { return running_; }
  bool has_connection() const { return conn_ != nullptr; }
  bool is_killed() const { return killed_; }
  // 0 while it runs; -KIV_ERR_TIMEOUT if it ran out of time or was cancelled.
  int result() const { return result_; }
  const kiv_netaddr& address() const { return address_; }
  const orvel_srv_info& server() const { return server_; }
  // The session that the handshake has asked for.
  const msr_id& session_id() const { return session_id_; }
  std::unique_ptr<msr_conn> take_connection() { return std::move(conn_); }

  // Another attempt has won: the failure of this one is not worth a log line.
  void silence() { quiet_ = true; }

 private:
  int connect_co(uint32_t timeout_ms);
  int open_socket(kiv_co_file_ptr& socket);
  int start_tls(kiv_co_file& tls);
  int communicate_handshake(msr_conn& conn);
  void note_trouble(int error);
  bool injects_fault(const char* step) const;
  // Returns `error`, having logged it unless the attempt is quiet.
  int failed(int level, const char* what, int error) const;

  orvel_client& client_;
  const kiv_netaddr address_;
  cd_list link_;
  kiv_context_ref context_;
  kiv_co_ref coroutine_;
  bool running_ = true;
  bool quiet_ = false;
  bool killed_ = false;
  int result_ = 0;
  orvel_trouble trouble_;  // The present step, and what is known of its failure beyond the number.
  std::unique_ptr<msr_conn> conn_;
  msr_id session_id_{};
  orvel_srv_info server_;
};
