#pragma once

#include <sys/stat.h>

#include <optional>

#include "trelvik/file/file_type.h"

// The type bits of a mode for what `mknod` makes; none for all else.
inline std::optional<mode_t> NodeKind(file_type type) {
  switch (type) {
    case file_type::regular:
      return S_IFREG;
    case file_type::character_device:
      return S_IFCHR;
    case file_type::block_device:
      return S_IFBLK;
    case file_type::fifo:
      return S_IFIFO;
    case file_type::socket:
      return S_IFSOCK;
    default:
      return std::nullopt;
  }
}
