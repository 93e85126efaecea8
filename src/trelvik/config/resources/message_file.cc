#include "trelvik/config/resources/message_file.h"

#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstdlib>
#include <span>

#include "trelvik/config/resources/language_events.h"
#include "trelvik/config/resources/program_resources.h"
#include "trelvik/core/error_data.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/core/texts.h"
#include "trelvik/file/little_endian.h"
#include "trelvik/file/os_path.h"

namespace {

constexpr char kMessageFileName[] = "msp_trelvik_tool.msg";
constexpr uint32_t MessageFileVerifier = 1660;
constexpr uint32_t kSizeOffset = 0;
constexpr uint32_t kVerifierOffset = 4;
constexpr uint32_t kFirstSlot = 8;
constexpr uint32_t kSlotSize = 4;

std::atomic<bool> texts_loaded = false;

// Texts are handed out for good, so no file that was once current is ever freed.
struct KeptFile {
  std::vector<uint8_t> Bytes;
  const KeptFile* Older;
};
std::atomic<const KeptFile*> kept_files = nullptr;

uint32_t NumberAt(const uint8_t* file, uint32_t offset) {
  const std::string_view bytes(reinterpret_cast<const char*>(file), offset + sizeof(uint32_t));
  return LoadLittleEndian<uint32_t>(bytes, offset);
}

uint64_t TextOffset(const uint8_t* file, uint32_t slot) {
  return uint64_t{slot} + NumberAt(file, slot);
}

// One past the last zero unit: every text that begins before it ends inside the file.
size_t EndOfTexts(std::span<const uint8_t> file) {
  size_t end = file.size() - file.size() % sizeof(char16_t);
  while (end > 0 && (file[end - 2] != 0 || file[end - 1] != 0)) end -= sizeof(char16_t);
  return end;
}

bool IsSoundMessageFile(std::span<const uint8_t> file) {
  if (file.size() < kTextSlotsEnd || NumberAt(file.data(), kSizeOffset) != file.size() ||
      NumberAt(file.data(), kVerifierOffset) != MessageFileVerifier) {
    return false;
  }
  const size_t end = EndOfTexts(file);
  for (uint32_t slot = kFirstSlot; slot < kTextSlotsEnd; slot += kSlotSize) {
    const uint64_t text = TextOffset(file.data(), slot);
    if (text >= end || text % sizeof(char16_t) != 0) return false;
  }
  return true;
}

// These are the only words that cannot come from the message file.
[[noreturn]] void GiveUp() {
  std::fprintf(stderr, "The program's texts (%s) are missing or damaged. Looked for them in:\n",
               kMessageFileName);
  for (const auto& location : ResourceApi::ModuleLocations(FileUtils::GetFullPathOfExecutable())) {
    std::fprintf(stderr, "  %s\n", Common::ConvertToUtf8(location).c_str());
  }
  std::abort();
}

void OnLanguageEvent() {
  ReadMsgFromResource();
  texts_loaded = true;
}

}  // namespace

bool UseMessageFile(std::vector<uint8_t> file) {
  if (!IsSoundMessageFile(file)) return false;
  auto* const kept = new KeptFile{std::move(file), nullptr};
  kept->Older = kept_files.exchange(kept);
  Common::SetMessageFile(kept->Bytes.data());
  return true;
}

void ReadMsgFromResource() {
  UseMessageFile(LoadResourceFromData(kMessageFileName));
  if (Common::GetMessageFile() == nullptr) GiveUp();
}

void EnsureMessageFileLoaded() {
  if (texts_loaded) return;
  const int callers_errno = errno;
  ResourceApi::SubscribeLanguageEvents(OnLanguageEvent);
  errno = callers_errno;
}

const char16_t* GetTextFromMessageFile(TextFromMessageFile id) {
  EnsureMessageFileLoaded();
  const uint8_t* file = Common::GetMessageFile();
  if (file == nullptr) return nullptr;
  return reinterpret_cast<const char16_t*>(file + TextOffset(file, static_cast<uint32_t>(id)));
}
