#include "liborvel_client/v1/protocol.h"

#include <utility>

#include "liborvel_client/records/client_record.h"
#include "liborvel_client/v1/delete_rename.h"
#include "liborvel_client/v1/file.h"
#include "liborvel_client/v1/listing.h"
#include "liborvel_client/v1/metadata.h"
#include "liborvel_client/v1/pool.h"

namespace {

class v1_protocol final : public orvel_protocol {
 public:
  explicit v1_protocol(orvel_client& client) : client_(client), renewer_(client.session.ctx.get()) {
    renewer_.start();
  }

  int add_connection(std::unique_ptr<msr_conn> conn, const msr_id& /*session_id*/,
                     const orvel_srv_info& /*server*/) override {
    v1_pool_add(client_.session, std::move(conn));
    return 0;
  }
  void kill_connections() override { v1_pool_kill(client_.session); }
  void credential_renewed() override {}
  void credential_refused(int /*error*/) override {}  // Requests connect for themselves.
  void stop() override { renewer_.stop(); }

  int open(const std::string& path, int mode, std::unique_ptr<orvel_file>& result) override {
    v1_file_name name;
    if (const int error = orvel_split_path(client_, path, name)) return error;
    std::string url = client_.account.url + (name.suffix.empty() ? name.name : path);
    auto file = std::make_unique<v1_file>(client_, renewer_, std::move(name), std::move(url),
                                          mode & kOrvelOpenWrite);
    if (const int error = orvel_file_lock_and_stat(*file, mode & ~kOrvelOpenWrite)) return error;
    result = orvel_file_init_io(std::move(file));
    return 0;
  }

  int remove(const std::string& path) override {
    v1_file_name name;
    if (const int error = orvel_split_path(client_, path, name)) return error;
    return orvel_v1_file_delete(client_, name);
  }

  int rename(const std::string& old_path, const std::string& new_path) override {
    v1_file_name from;
    v1_file_name to;
    if (const int error = orvel_split_path(client_, old_path, from)) return error;
    if (const int error = orvel_split_path(client_, new_path, to)) return error;
    return orvel_v1_file_rename(client_, from, to);
  }

  int get_info(const std::string& path, orvel_file_info& info) override {
    v1_file_name name;
    if (const int error = orvel_split_path(client_, path, name)) return error;
    return orvel_v1_stat(client_, name, info);
  }

  int get_state(const std::string& path, std::string& state) override {
    if (!client_.caps.get_info_file)
      return orvel_report_unsupported(client_, "GetFileState is not supported by the server");
    v1_file_name name;
    if (const int error = orvel_split_path(client_, path, name)) return error;
    return orvel_v1_get_file_state(client_, name, state);
  }

  int get_space_usage(orvel_space_usage& usage) override {
    return orvel_v1_get_space_usage(client_, "", usage);
  }

  int get_space_usage_in_dir(const std::string& dir, uint64_t& used) override {
    orvel_space_usage usage;
    if (const int error =
            orvel_v1_get_space_usage(client_, client_.credential.certificate ? "" : dir, usage))
      return error;
    used = usage.data_current;
    return 0;
  }

  int list(orvel_listing_kind kind, const std::string& path, uint32_t /*flags*/,
           orvel_dirlist& list) override {
    if (kind == orvel_listing_kind::kAny) kind = kind_that_fits(path);
    v1_entries& entries = list.entries_left;
    if (kind == orvel_listing_kind::kRaw) return orvel_v1_list_raw(client_, path, entries);
    const std::string rest = path.substr(1);
    const int result =
        kind == orvel_listing_kind::kFirstLevel ? orvel_v1_list_directories(client_, entries)
        : kind == orvel_listing_kind::kWeb      ? orvel_v1_list_web(client_, rest, entries)
                                                : orvel_v1_list_files(client_, rest, entries);
    orvel_leave_out_unsafe_names(entries);
    return result;
  }

  int open_proxy(const std::string& path, int flags, int lock_level,
                 std::unique_ptr<orvel_file>& result) override {
    std::unique_ptr<v1_file> file;
    if (const int error = make_proxy(path, lock_level, file)) return error;
    if (const int error = orvel_file_lock_and_stat(*file, flags)) return error;
    result = orvel_file_init_io(std::move(file));
    return 0;
  }

  int open_proxy_over_lock(const std::string& path, uint64_t lock_id,
                           std::unique_ptr<orvel_file>& result) override {
    std::unique_ptr<v1_file> file;
    if (const int error = make_proxy(path, kOrvelLockExclusive, file)) return error;
    file->lock.id = lock_id;
    result = orvel_file_init_io(std::move(file));
    return 0;
  }

  int allow_administration(const char* refusal) override {
    return orvel_report_unsupported(client_, refusal);
  }

 private:
  orvel_listing_kind kind_that_fits(const std::string& path) const {
    if (orvel_client_is_jwt(&client_)) return orvel_listing_kind::kRaw;
    if (orvel_client_is_web(&client_)) return orvel_listing_kind::kWeb;
    return path == "/" ? orvel_listing_kind::kFirstLevel : orvel_listing_kind::kSecondLevel;
  }

  int make_proxy(const std::string& path, int lock_level, std::unique_ptr<v1_file>& file) {
    v1_file_name name{.name = path};
    if (const int error =
            orvel_client_is_jwt(&client_) ? 0 : orvel_get_web_path(client_, path, name))
      return error;
    file = std::make_unique<v1_file>(client_, renewer_, std::move(name),
                                     "proxy-" + client_.account.url + path, /*for_writing=*/true);
    file->is_proxy = true;
    file->lock.level = file->lock.wanted_level = lock_level;
    return 0;
  }

  orvel_client& client_;
  v1_lock_renewer renewer_;
};

}  // namespace

std::unique_ptr<orvel_protocol> orvel_v1_make_protocol(orvel_client& client) {
  return std::make_unique<v1_protocol>(client);
}
