#include "trelvik/logging/vocabulary/memory.h"

#include <cstdlib>

void* Logging_Malloc(uint32_t size) { return std::malloc(size); }

void Logging_Free(void* block) { std::free(block); }

void Logging_FreeChannelConfig(_log_channel_config* record) { Logging_Free(record); }

namespace Logging {

char* DuplicateText(std::string_view text) {
  auto* copy = static_cast<char*>(std::malloc(text.size() + 1));
  if (copy) copy[text.copy(copy, text.size())] = '\0';
  return copy;
}

}  // namespace Logging
