#pragma once

#include <cstdint>

// Names one text of the message file: the byte offset of its slot. The TEXT_ constants stand in
// "trelvik/core/texts.h", which the build makes from resources/texts.txt.
enum class TextFromMessageFile : uint32_t {};

// The text in the current language, valid until the process ends. The first call loads the message
// file, so nothing may ask before `main`; null only for a request from inside that loading.
// Leaves errno as it was. Any thread may call it.
//
// Defined further up, in config/resources, which knows where the file is kept.
const char16_t* GetTextFromMessageFile(TextFromMessageFile id);
