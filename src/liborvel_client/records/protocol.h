#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "liborvel_client/account.h"
#include "liborvel_client/dirlist.h"
#include "liborvel_client/records/parties.h"

struct orvel_file;

// Which of the start functions of dirlist.h was called.
enum class orvel_listing_kind { kAny, kRaw, kFirstLevel, kSecondLevel, kWeb };

// What a listing's entries may take up, or a gateway that never ends one would get all memory.
inline constexpr uint64_t kOrvelMaxListingSize = 256 << 20;
inline uint64_t orvel_listed_size(const orvel_dirlist_entry& entry) {
  return sizeof entry + entry.name.size();
}

// Leaves out the entries whose names would lead whoever copies the listing to a disk out of his
// folder, and says so in the log.
void orvel_leave_out_unsafe_names(std::deque<orvel_dirlist_entry>& entries);

// An account as one version of the protocol reaches it. The first connection chooses the version,
// once, and gives the client this object; the public functions check their arguments and call it.
// What a version lacks is -KIV_ERR_NOT_SUPPORTED.
class orvel_protocol {
 public:
  virtual ~orvel_protocol() = default;

  // The connections.

  // Puts a connection to use whose handshake has named `session_id` and got the answer `server`.
  // After 0 it is bound to the client's session.
  virtual int add_connection(std::unique_ptr<msr_conn> conn, const msr_id& session_id,
                             const orvel_srv_info& server) = 0;
  // Lets no present connection serve another request.
  virtual void kill_connections() = 0;
  // The renew callback has brought a new credential or host.
  virtual void credential_renewed() = 0;
  // The gateway refuses the client's certificate or token with `error`, and no renewal helps.
  virtual void credential_refused(int error) = 0;
  // Waits for the version's own coroutines, once the session has been aborted.
  virtual void stop() = 0;

  // The operations, as in file.h, account.h, dirlist.h and proxy_file.h.

  virtual int open(const std::string& path, int mode, std::unique_ptr<orvel_file>& file) = 0;
  virtual int remove(const std::string& path) = 0;
  virtual int rename(const std::string& old_path, const std::string& new_path) = 0;
  virtual int get_info(const std::string& path, orvel_file_info& info) = 0;
  virtual int get_state(const std::string& path, std::string& state) = 0;
  virtual int get_space_usage(orvel_space_usage& usage) = 0;
  virtual int get_space_usage_in_dir(const std::string& dir, uint64_t& used) = 0;
  // Fills an empty record with the entries, or with the way to get them.
  virtual int list(orvel_listing_kind kind, const std::string& path, uint32_t flags,
                   orvel_dirlist& list) = 0;

  virtual int open_proxy(const std::string& path, int flags, int lock_level,
                         std::unique_ptr<orvel_file>& file) = 0;
  virtual int open_proxy_over_lock(const std::string& path, uint64_t lock_id,
                                   std::unique_ptr<orvel_file>& file) = 0;

  // 0 if the gateway can be administered. Else `refusal` is logged.
  virtual int allow_administration(const char* refusal) = 0;
};
