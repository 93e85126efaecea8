// The blocks that change hands between logging and its callers.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "trelvik/logging/vocabulary/records.h"

// A block that is not zeroed, or null.
void* Logging_Malloc(uint32_t size);
void Logging_Free(void* block);
void Logging_FreeChannelConfig(_log_channel_config* record);

namespace Logging {

struct BlockDeleter {
  void operator()(void* block) const { Logging_Free(block); }
};

// Owns a text or a channel record that logging has handed out.
template <class T>
using Block = std::unique_ptr<T, BlockDeleter>;

// A NUL-terminated copy in a block of Logging_Malloc, or null.
char* DuplicateText(std::string_view text);

}  // namespace Logging
