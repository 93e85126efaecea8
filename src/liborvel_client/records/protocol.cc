#include "liborvel_client/records/protocol.h"

#include <algorithm>

#include "libkiv_io/log.h"

namespace {

bool is_unsafe(const orvel_dirlist_entry& entry) {
  const std::string& name = entry.name;
  return name.empty() || name == "." || name == ".." || name.find('/') != name.npos ||
         name.find('\0') != name.npos;
}

}  // namespace

void orvel_leave_out_unsafe_names(std::deque<orvel_dirlist_entry>& entries) {
  if (const size_t count = std::erase_if(entries, is_unsafe))
    kiv_co_log(KIV_LOG_WARNING, "left %zu entries out of a listing: their names are none", count);
}
