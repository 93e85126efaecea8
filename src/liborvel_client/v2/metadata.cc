#include "liborvel_client/v2/metadata.h"

#include <set>
#include <utility>

#include "liborvel_client/records/path_rules.h"
#include "liborvel_client/v2/call.h"
#include "liborvel_client/v2/messages.h"

namespace {

constexpr int kFileDepth = 3;
constexpr uint8_t kKnownStatFlags = 0x0F;

int refuse_path(const std::string& rule, const std::string& path) {
  kiv_co_log(KIV_LOG_ERROR, "orvel_client: %s; invalid path is '%s'", rule.c_str(), path.c_str());
  return -KIV_ERR_INVALID_PARAMS;
}

int check_path(const std::string& path, const char* verb = "contains") {
  if (is_valid_path(path)) return 0;
  return refuse_path(
      kiv_format("a path must be absolute and %s valid utf-8 name components without "
                 "'\\' or ':', and other than '.' and '..'",
                 verb),
      path);
}

// 0 if the file is there, -KIV_ERR_NOT_FOUND if it is not, or the failure to find out.
int look_for(orvel_client& client, const std::string& path) {
  orvel_file_info info;
  if (const int error = orvel_file_v2_get_info_by_path(client, path, info)) return error;
  return info.deleted ? -KIV_ERR_NOT_FOUND : 0;
}

// Where a listing stands.
class page_fetcher {
 public:
  page_fetcher(orvel_client& client, orvel_req_dirlist first, bool raw)
      : client_(&client), request_(std::move(first)), raw_(raw) {}

  // Fills the empty list with the entries of the next page that has any.
  int operator()(std::deque<orvel_dirlist_entry>& entries) {
    while (!is_at_end_ && entries.empty()) {
      if (const int error = orvel_v2_dirlist_cont(entries)) return error;
      if (!raw_) orvel_leave_out_unsafe_names(entries);
    }
    return 0;
  }

 private:
  int orvel_v2_dirlist_cont(std::deque<orvel_dirlist_entry>& entries) {
    orvel_resp_dirlist page{.request_flags = request_.flags};
    if (const int error = v2_call_with_retries(*client_, request_, page)) return error;
    if (const int error = check(page)) return error;
    for (orvel_resp_dirlist::entry& each : page.entries) {
      entries.push_back({std::move(each.name),
                         {.type = orvel_file_type{each.type},
                          .deleted = each.deleted != 0,
                          .mtime_ns = each.mtime_ns,
                          .size = each.size,
                          .ondisk_size = each.ondisk_size}});
      size_ += orvel_listed_size(entries.back());
    }
    size_ += page.cont.size();
    is_at_end_ = page.cont.empty();
    request_.cont = std::move(page.cont);
    return 0;
  }

  int check(const orvel_resp_dirlist& page) {
    if (page.flags & ~page.kContinues) {
      kiv_co_log(KIV_LOG_ERROR, "unsupported flags '0x%x' in response", page.flags);
      return -KIV_ERR_NOT_SUPPORTED;
    }
    if (!(page.flags & page.kContinues)) return 0;
    if (page.entries.empty()) {
      kiv_co_log(KIV_LOG_ERROR, "invalid response: .nr_entries = 0, but .cont = '%s'",
                 page.cont.c_str());
    } else if (size_ > kOrvelMaxListingSize) {
      kiv_co_log(KIV_LOG_ERROR, "the listing is too long");
    } else if (!continuations_.insert(page.cont).second) {
      kiv_co_log(KIV_LOG_ERROR, "the listing does not advance: .cont = '%s'", page.cont.c_str());
    } else {
      return 0;
    }
    return -KIV_ERR_PROTOCOL;
  }

  orvel_client* client_;
  orvel_req_dirlist request_;
  bool raw_;
  bool is_at_end_ = false;
  uint64_t size_ = 0;
  std::set<std::string> continuations_;
};

}  // namespace

int orvel_v2_gateway_path(const orvel_client& client, const std::string& path,
                          std::string& result) {
  const bool has_one_account = client.credential.certificate && !orvel_client_is_web(&client);
  if (has_one_account && !path.starts_with('/'))
    return refuse_path("a path must be absolute", path);
  result = has_one_account ? "/" + client.account_name + path : path;
  return 0;
}

bool is_valid_path(std::string_view path) {
  if (path == "/") return true;
  if (path.ends_with('/')) path.remove_suffix(1);
  return orvel_get_path_depth_checked(path) > 0;
}

int orvel_v2_get_space_usage(orvel_client& client, const std::string& path, uint64_t& used) {
  orvel_resp_get_space_usage response;
  const int result =
      v2_call_with_retries(client, orvel_req_get_space_usage{{.path = path}}, response);
  if (result == 0) used = response.space_usage;
  return result;
}

int orvel_v2_delete(orvel_client& client, const std::string& path) {
  if (const int error = check_path(path, "contain")) return error;
  const int result = v2_call_with_retries(client, orvel_req_delete{{{.path = path}}},
                                          orvel_resp_delete{}, is_retryable_or_locked);
  return result == -KIV_ERR_NOT_FOUND ? 0 : result;
}

int orvel_v2_rename(orvel_client& client, const std::string& old_path,
                    const std::string& new_path) {
  // A source that was never there would look like one that an unanswered attempt has renamed.
  if (const int error = look_for(client, old_path)) return error;
  const orvel_req_rename request = {.old_path = old_path, .new_path = new_path};
  bool may_be_done = false;
  const auto attempt = [&] {
    const msr_ereq_ref req = msr_ereq_alloc(client.session);
    const int result = v2_call(req, request, orvel_resp_rename{});
    may_be_done = may_be_done || (req->t_send != 0 && !req->answered);
    return result;
  };
  const int result = v2_with_retries(client, attempt, is_retryable_or_locked);
  // If the earlier attempt did it, the file is there under its new name.
  return result == -KIV_ERR_NOT_FOUND && may_be_done ? look_for(client, new_path) : result;
}

int orvel_v2_info_file(orvel_client& client, const std::string& path, std::string& state) {
  if (const int error = check_path(path)) return error;
  if (orvel_get_path_depth(path) != kFileDepth)
    return refuse_path("an zeph supports files only at the second level of hierarchy", path);
  orvel_resp_get_info_file response;
  const int result = v2_call_once(client, orvel_req_get_info_file{path}, response);
  if (result == 0) state = std::move(response.val);
  return result;
}

int __orvel_v2_get_file_stat(orvel_client& client, const std::string& path, bool retry,
                             orvel_file_stat& stat) {
  orvel_req_get_file_stat request{{.path = path}};
  if (client.caps.snapshots) request.flags = request.kAlsoDeleted;
  orvel_resp_get_file_stat response;
  if (const int error = retry ? v2_call_with_retries(client, request, response)
                              : v2_call_once(client, request, response))
    return error;
  stat = response;
  stat.flags &= kKnownStatFlags;
  return 0;
}

int orvel_file_v2_get_info_by_path(orvel_client& client, const std::string& path,
                                   orvel_file_info& info) {
  orvel_file_stat stat;
  if (const int error = __orvel_v2_get_file_stat(client, path, /*retry=*/true, stat)) return error;
  info = {.type = orvel_file_type::kRegular,
          .deleted = (stat.flags & stat.kDeleted) != 0,
          .mtime_ns = stat.mtime_ns,
          .size = stat.lso,
          .ondisk_size = stat.flags & stat.kPulled ? stat.lso - stat.pull[1] + stat.pull[2]
                                                   : stat.l[0] + stat.op[1]};
  return 0;
}

int orvel_v2_dirlist(orvel_client& client, const std::string& path, uint32_t flags, bool raw,
                     orvel_dirlist& list) {
  if (const int error = check_path(path)) return error;
  if (orvel_get_path_depth(path) >= kFileDepth) {
    return refuse_path(
        "orvel supports only two levels of directories, with accounts on the first level, and "
        "subaccounts on the second",
        path);
  }
  orvel_req_dirlist request = {.prefix = path};
  if (flags & kOrvelDirlistWithInfo)
    request.flags = request.kWithInfo | (client.caps.snapshots ? request.kWithDeleted : 0);
  page_fetcher pages(client, std::move(request), raw);
  if (const int error = pages(list.entries_left)) return error;
  list.next_page = std::move(pages);
  return 0;
}
