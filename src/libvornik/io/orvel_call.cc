#include "libvornik/io/orvel_call.h"

#include "libkiv_io/error.h"

orvel_call_scope::orvel_call_scope(const ar_io_orvel_timeouts& timeouts,
                                   ar_io_orvel_operation operation, const char* log_tag) {
  if (log_tag != nullptr) kiv_co_ctx_id("%s", log_tag);
  if (static_cast<int32_t>(timeouts[operation]) > 0) kiv_co_ctx_set_timeout_(timeouts[operation]);
}

int ar_orvel_error(int result, const std::string& path, const char* operation, ar_error* error) {
  if (result < 0 && error != nullptr && error->code == 0) {
    *error = {result, AR_ERROR_KIND_KIV, kiv_strerror(-result), path, operation};
  }
  return result;
}

kiv_stat orvel_info_to_stat(const orvel_file_info& info) {
  constexpr uint64_t kNanosecondsPerMicrosecond = 1000;
  kiv_stat status{.size = info.size,
                  .allocated = info.ondisk_size,
                  .flags = info.deleted ? KIV_STAT_DELETED : 0,
                  .mtime_us = info.mtime_ns / kNanosecondsPerMicrosecond};
  if (info.type == orvel_file_type::kDirectory) status.mode = KIV_S_IFDIR;
  if (info.type == orvel_file_type::kRegular) status.mode = KIV_S_IFREG;
  return status;
}
