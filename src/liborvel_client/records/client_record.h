// What a client consists of. Only coroutines of its process touch it, so it needs no lock.
#pragma once

#include <array>
#include <atomic>
#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "libkiv_io/certificates.h"
#include "libkiv_io/locks.h"
#include "libkiv_io/netaddr.h"
#include "libkiv_io/poisoned.h"
#include "liborvel_client/auth.h"
#include "liborvel_client/client.h"
#include "liborvel_client/identity/secret_text.h"
#include "liborvel_client/identity/subject.h"
#include "liborvel_client/memory/idle_share.h"
#include "liborvel_client/records/metrics.h"
#include "liborvel_client/records/protocol.h"
#include "liborvel_client/session/session.h"
#include "liborvel_client/utils.h"

struct orvel_proxy {
  std::string address;      // "host[:port]"
  secret_text credentials;  // "user:password", or empty.
};

// Either the certificate with its key, or the token.
struct orvel_credential {
  kiv_ssl_cert_ptr certificate;
  kiv_ssl_key_ptr key;
  std::optional<secret_text> token;
};

// How the gateway is recognised: by the pin if there is one, else by the authorities.
struct orvel_trust {
  using digest = std::array<unsigned char, kOrvelDigestSize>;

  std::optional<digest> pin;
  std::string ca_file;                         // Empty: the system's.
  std::shared_ptr<x509_store_st> authorities;  // Loaded for the first connection.
};

struct orvel_renewal {
  orvel_renew_auth_fn renew = nullptr;
  orvel_renew_destroy_fn destroy = nullptr;
  void* user_data = nullptr;
  std::optional<kiv_pool> pool;
  kiv_co_mutex mutex;       // Held while the callback runs; guards changes of host and credential.
  unsigned generation = 0;  // Moves on when a renewal ends, or turns out to be of no use.
  int result = 0;           // What that one has come to.
  bool is_token_untried = false;  // It came for a refused one, and has made no connection yet.
};

// The way to the gateway.
struct orvel_route {
  kiv_netaddr address;  // Of the gateway or the proxy; empty until an attempt has succeeded.
  std::vector<kiv_netaddr> all;  // The name's addresses when that was found.
  kiv_co_mutex mutex;            // Held while the address is being found.
  cd_list attempts;              // Of orvel_connect_attempt.
  std::atomic<bool> lacks_v2 = false;

  // The present run of failed attempts at the known address.
  struct outage_times {
    uint64_t first_ms;
    uint64_t latest_ms;
  };
  std::optional<outage_times> outage;
};

struct orvel_client : poisoned_when_freed {
  kiv_process* process = nullptr;
  int references = 1;
  msr_id client_id{};
  msr_session session;

  std::optional<orvel_ident> ident;
  bool use_sni = true;
  std::optional<std::string> sni_host;
  std::optional<orvel_proxy> proxy;
  unsigned allowed_protos = kOrvelProtoV1 | kOrvelProtoV2;
  bool ask_for_v2 = false;
  bool zeph_peer = false;
  bool rp_peer = false;
  uint32_t unconfirmed_queue_size = 0;

  orvel_credential credential;
  std::string account_name;  // Fixed by the first certificate.
  orvel_account account;
  uint32_t retry_seed = 0;  // Spreads different accounts over addresses and over time.
  orvel_trust trust;
  orvel_renewal renewal;

  orvel_route route;

  // The first connection sets `caps` and `protocol`, for good.
  orvel_srv_caps caps{.dirlistex = true};
  std::unique_ptr<orvel_protocol> protocol;
  // How it gets `protocol`, since the versions lie above the code that connects.
  std::unique_ptr<orvel_protocol> (*make_protocol)(orvel_client&, const orvel_srv_info&) = nullptr;

  std::set<const orvel_file*> files;  // The open ones.
  orvel_idle_share idle_share;        // For their data.
  orvel_metrics metrics;
  kiv_co_ref end_watch;  // Tells the log what is lost if the process ends before the client.
};

// Whether host, credential and identity are set.
bool orvel_client_is_configured(const orvel_client& client);

// Whether the client has a handle on the file that is neither a proxy's nor a replica's.
bool orvel_is_file_open(const orvel_client& client, const std::string& path);

// Logs `text` and returns -KIV_ERR_NOT_SUPPORTED.
int orvel_report_unsupported(const orvel_client& client, const char* text);
