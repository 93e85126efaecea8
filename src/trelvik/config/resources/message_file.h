#pragma once

#include <cstdint>
#include <vector>

#include "trelvik/core/text_id.h"

// The file of the texts that GetTextFromMessageFile (trelvik/core/text_id.h) hands out; the layout
// is in docs/message-file.md. Any thread may call.

// Makes `file` the current message file if it is sound: of the size it states, with our verifier,
// and with a terminated text for each identifier. Texts handed out before stay valid.
bool UseMessageFile(std::vector<uint8_t> file);

// A text of the current message file; null while there is none.
const char16_t* FindText(TextFromMessageFile id);
