#pragma once

#include <cstdint>

// Names one text of the message file: the byte offset of its slot. The TEXT_ constants stand in
// "trelvik/core/texts.h", which the build makes from resources/texts.txt.
enum class TextFromMessageFile : uint32_t {};
