#include "liborvel_client/v1/listing.h"

#include <set>
#include <utility>

#include "liborvel_client/connect/retry.h"
#include "liborvel_client/records/client_record.h"
#include "liborvel_client/records/path_rules.h"
#include "liborvel_client/v1/metadata.h"
#include "liborvel_client/v1/request.h"

namespace {

constexpr uint32_t kListAttemptMs = 120000;
constexpr int kMaxWebDepth = 2;

int communicate_list_files(orvel_client& client, const std::string& prefix, v1_entries& entries) {
  const v1req_ptr req = v1req_alloc(client);
  v1req_log(*req, KIV_LOG_INFO, "%s = {.prefix = '%s'}, orvel_client = %u",
            client.caps.dirlistex ? "dirlistex" : "dirlist", prefix.c_str(), client.session.did);
  orvel_onwire_v1req_dirlist request{.prefix = prefix};
  orvel_onwire_v1resp_dirlist answer;
  request.fn_id = answer.fn_id = client.caps.dirlistex ? kV1Dirlistex : kV1Dirlist;
  const v1_failure_texts texts = {"communicate_list_files: failed to send the request",
                                  "failed to receive a response or parse it"};
  if (const int error = v1req_call(*req, request, answer, texts)) return error;
  if (answer.count > INT32_MAX)
    return v1req_log_failure(*req, texts.receive, v1req_set_err(*req, -KIV_ERR_PROTOCOL));

  v1_entries received;
  for (uint64_t size = 0; received.size() < answer.count;) {
    orvel_onwire_v1resp_dirlist_entry entry{.fn_id = answer.fn_id};
    if (const int error = v1req_get_fields(*req, entry))
      return v1req_log_failure(*req, texts.receive, error);
    received.push_back({std::move(entry.name),
                        v1_file_info(entry.type, entry.mtime_us, entry.size, entry.ondisk_size)});
    size += orvel_listed_size(received.back());
    if (size > kOrvelMaxListingSize)
      return v1req_log_failure(*req, "the listing is too long",
                               v1req_set_err(*req, -KIV_ERR_PROTOCOL));
  }
  v1req_log(*req, KIV_LOG_INFO, "resp = {%u files}", answer.count);
  entries = std::move(received);
  return 0;
}

std::string prefix_of(const std::string& directory) {
  return directory + std::string(kV1NameSeparator);
}

// Old gateways list every file under its full name; the next two make directories of that.

v1_entries directories_among(const v1_entries& raw, v1_naming_scheme scheme) {
  v1_entries directories;
  std::set<std::string> seen;
  for (const orvel_dirlist_entry& entry : raw) {
    const std::optional<v1_file_name> parts = split_orvel_name(scheme, entry.name);
    if (!parts || !seen.insert(parts->suffix).second) continue;
    directories.push_back(
        {parts->suffix, {.type = orvel_file_type::kDirectory, .mtime_ns = entry.info.mtime_ns}});
    kiv_co_schedule();  // A long listing must not hold up the event loop.
  }
  return directories;
}

v1_entries files_among(const v1_entries& raw, v1_naming_scheme scheme,
                       const std::string& directory) {
  v1_entries files;
  for (const orvel_dirlist_entry& entry : raw) {
    const std::optional<v1_file_name> parts = split_orvel_name(scheme, entry.name);
    if (!parts || parts->suffix != directory) continue;
    files.push_back({parts->name, entry.info});
    files.back().info.type = orvel_file_type::kRegular;
  }
  return files;
}

}  // namespace

int orvel_v1_list_raw(orvel_client& client, const std::string& prefix, v1_entries& entries) {
  return orvel_with_retries(client, kListAttemptMs,
                            [&] { return communicate_list_files(client, prefix, entries); });
}

int orvel_v1_list_directories(orvel_client& client, v1_entries& entries) {
  if (const int error = orvel_v1_list_raw(client, "", entries)) return error;
  const v1_naming_scheme scheme = get_naming_scheme(client);
  const bool has_full_names =
      !entries.empty() && entries.front().name.find(kV1NameSeparator) != std::string::npos;
  if (has_full_names || scheme == v1_naming_scheme::kFileFirst) {
    entries = directories_among(entries, scheme);
    return 0;
  }
  for (orvel_dirlist_entry& entry : entries) {
    entry.info.type = orvel_file_type::kDirectory;
    entry.info.deleted = false;
  }
  return 0;
}

int orvel_v1_list_files(orvel_client& client, const std::string& directory, v1_entries& entries) {
  if (const v1_naming_scheme scheme = get_naming_scheme(client);
      scheme == v1_naming_scheme::kFileFirst) {
    if (const int error = orvel_v1_list_raw(client, "", entries)) return error;
    entries = files_among(entries, scheme, directory);
    return 0;
  }
  if (const int error = orvel_v1_list_raw(client, prefix_of(directory), entries)) return error;
  for (orvel_dirlist_entry& entry : entries) entry.info.type = orvel_file_type::kRegular;
  return 0;
}

int orvel_v1_list_web(orvel_client& client, const std::string& path, v1_entries& entries) {
  const int depth = orvel_get_path_depth(path);
  if (depth > kMaxWebDepth) return -KIV_ERR_INVALID;
  const std::string account = path.substr(0, path.find('/'));
  if (const int error = orvel_v1_list_raw(client, depth == 0 ? "" : prefix_of(account), entries))
    return error;
  const v1_naming_scheme scheme =
      depth == 0 ? v1_naming_scheme::kDirectoryFirst : get_naming_scheme_account(client, account);
  entries = depth < kMaxWebDepth ? directories_among(entries, scheme)
                                 : files_among(entries, scheme, path.substr(account.size() + 1));
  return 0;
}
