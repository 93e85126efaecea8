#include "libkiv_io/system.h"

#include <unistd.h>

#include <cstdlib>

#include "platform/trusted_variable.h"

std::uint64_t kiv_phys_memory_size() {
  const long pages = sysconf(_SC_PHYS_PAGES);
  return pages > 0 ? static_cast<std::uint64_t>(pages) * kiv_page_size() : 0;
}

std::size_t kiv_page_size() { return static_cast<std::size_t>(sysconf(_SC_PAGESIZE)); }

std::string kiv_get_temp_dir() {
  const char* configured = Platform::TrustedVariable("TMPDIR");
  return configured && *configured ? configured : "/tmp";
}
