#pragma once

#include <cstdint>
#include <vector>

// Loads the texts that GetTextFromMessageFile (trelvik/core/text_id.h) hands out; the layout is in
// docs/message-file.md. Any thread may call.

// Loads the message file unless that has been done. It waits for another thread that is at it, and
// returns at once when called from inside the loading. Leaves errno as it was.
void EnsureMessageFileLoaded();

// Reads the message file of the current language from the program's module and uses it. Without a
// sound one the earlier texts stay; when there are none, it says where it looked and aborts.
void ReadMsgFromResource();

// Makes `file` the current message file if it is sound: of the size it states, with our verifier,
// and with a terminated text for each identifier. Texts handed out before stay valid.
bool UseMessageFile(std::vector<uint8_t> file);
