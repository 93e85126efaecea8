// Listings of local directories, without "." and "..", in no order. The `kiv_dirent_*` calls block;
// the `kiv_co_dirent_*` calls are the same on a worker.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "libkiv_io/local_file.h"
#include "platform/export.h"

// The current entry of a listing. Each kind of storage derives its own state from it; destroying
// it closes the listing.
struct TRELVIK_EXPORT kiv_dirent {
  virtual ~kiv_dirent() = default;

  const char* name = nullptr;  // Valid until the next step.
  kiv_stat stat;               // Of the entry itself, not of a link's target.
};
using kiv_dirent_ptr = std::unique_ptr<kiv_dirent>;

// Flag of a listing: fill all of `stat`, not only the type. A folder that may not be looked at has
// its type alone.
inline constexpr std::uint32_t KIV_DIRENT_STAT = 1;

// The count is 1 with an entry and 0 at the end. Only a failure leaves `entry` unset.
TRELVIK_EXPORT kiv_sys_result kiv_dirent_first(const std::string& path, std::uint32_t flags,
                                               kiv_dirent_ptr& entry);
TRELVIK_EXPORT kiv_sys_result kiv_dirent_next(kiv_dirent& entry);

// Removes a directory with all that can be removed in it; the result is that of the last step. It
// enters no symbolic link, not even one that takes a directory's place meanwhile. It blocks.
TRELVIK_EXPORT kiv_sys_result kiv_sync_remove_tree(std::string path);

TRELVIK_EXPORT kiv_sys_result kiv_co_dirent_first(const std::string& path, std::uint32_t flags,
                                                  kiv_dirent_ptr& entry);
TRELVIK_EXPORT kiv_sys_result kiv_co_dirent_next(kiv_dirent& entry);
TRELVIK_EXPORT void kiv_co_dirent_close(kiv_dirent_ptr entry);
