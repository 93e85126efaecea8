#include "liborvel_client/v2/protocol.h"

#include <functional>
#include <utility>

#include "liborvel_client/v2/file.h"
#include "liborvel_client/v2/latency.h"
#include "liborvel_client/v2/links.h"
#include "liborvel_client/v2/metadata.h"

namespace {

class v2_protocol final : public orvel_protocol {
 public:
  explicit v2_protocol(orvel_client& client) : client_(client), links_(client) {}

  int add_connection(std::unique_ptr<msr_conn> conn, const msr_id& session_id,
                     const orvel_srv_info& server) override {
    return links_.add(std::move(conn), session_id, server);
  }
  void kill_connections() override { msr_session_abort_conns(client_.session); }
  // The session belongs to the old credential, and perhaps to another host.
  void credential_renewed() override { msr_session_reset(client_.session); }
  void credential_refused(int error) override {
    msr_session_refuse_requests(client_.session, error);
  }
  void stop() override { links_.stop(); }

  int open(const std::string& path, int mode, std::unique_ptr<orvel_file>& result) override {
    std::string there;
    if (const int error = orvel_v2_gateway_path(client_, path, there)) return error;
    auto file = std::make_unique<v2_file>(client_, std::move(there), client_.account.url + path,
                                          mode & kOrvelOpenWrite);
    if (const int error = file->orvel_v2_file_open_and_stat(mode)) return error;
    result = std::move(file);
    return 0;
  }

  int remove(const std::string& path) override {
    std::string there;
    if (const int error = orvel_v2_gateway_path(client_, path, there)) return error;
    return orvel_v2_delete(client_, there);
  }

  int rename(const std::string& old_path, const std::string& new_path) override {
    std::string from;
    std::string to;
    if (const int error = orvel_v2_gateway_path(client_, old_path, from)) return error;
    if (const int error = orvel_v2_gateway_path(client_, new_path, to)) return error;
    return orvel_v2_rename(client_, from, to);
  }

  int get_info(const std::string& path, orvel_file_info& info) override {
    std::string there;
    if (const int error = orvel_v2_gateway_path(client_, path, there)) return error;
    return orvel_file_v2_get_info_by_path(client_, there, info);
  }

  int get_state(const std::string& path, std::string& state) override {
    if (path.starts_with('/')) return orvel_v2_info_file(client_, path, state);
    kiv_ctx_log(client_.session.ctx.get(), KIV_LOG_ERROR, "a file_name must be absolute: %s",
                path.c_str());
    return -KIV_ERR_INVALID;
  }

  // The gateway tells what is used; the limits are in the certificate.
  int get_space_usage(orvel_space_usage& usage) override {
    uint64_t used = 0;
    const int result = orvel_v2_get_space_usage(
        client_, client_.account.is_web ? "/" : "/" + client_.account_name, used);
    if (result != 0 && result != -KIV_ERR_NOT_FOUND) return result;
    orvel_quota quota;
    if (!client_.account.is_read_only &&
        orvel_cert_quota(client_.credential.certificate.get(), &quota) != 0)
      quota = {.bytes = INT64_MAX};
    usage = {
        .data_hard_limit = quota.bytes,
        .data_soft_limit = static_cast<uint64_t>(static_cast<double>(quota.bytes) / quota.divider),
        .data_current = used};
    return 0;
  }

  int get_space_usage_in_dir(const std::string& dir, uint64_t& used) override {
    return orvel_v2_get_space_usage(client_, dir, used);
  }

  int list(orvel_listing_kind kind, const std::string& path, uint32_t flags,
           orvel_dirlist& list) override {
    std::string there;
    if (const int error = orvel_v2_gateway_path(client_, path, there)) return error;
    if (path == "/" && there != path) there.pop_back();
    const int result =
        orvel_v2_dirlist(client_, there, flags, kind == orvel_listing_kind::kRaw, list);
    return result == -KIV_ERR_NOT_FOUND && kind == orvel_listing_kind::kAny ? 0 : result;
  }

  int open_proxy(const std::string& /*path*/, int /*flags*/, int /*lock_level*/,
                 std::unique_ptr<orvel_file>& /*file*/) override {
    return refuse_proxy();
  }
  int open_proxy_over_lock(const std::string& /*path*/, uint64_t /*lock_id*/,
                           std::unique_ptr<orvel_file>& /*file*/) override {
    return refuse_proxy();
  }

  int allow_administration(const char* /*refusal*/) override { return 0; }

 private:
  int refuse_proxy() const {
    return orvel_report_unsupported(client_, "proxy handles are not supported by the server");
  }

  orvel_client& client_;
  v2_links links_;
};

}  // namespace

std::unique_ptr<orvel_protocol> orvel_v2_make_protocol(orvel_client& client,
                                                       const orvel_srv_info& server) {
  client.session.peer_iseqwnd = server.iseq_wnd;
  client.session.fn_name = orvel_get_v2request_name;
  client.session.account_latency_cb =
      std::bind_front(orvel_v2req_account_latency, std::ref(client.metrics));
  return std::make_unique<v2_protocol>(client);
}
