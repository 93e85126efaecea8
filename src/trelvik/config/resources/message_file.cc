#include "trelvik/config/resources/message_file.h"

#include <atomic>
#include <span>

#include "trelvik/core/error_data.h"
#include "trelvik/core/texts.h"
#include "trelvik/file/little_endian.h"

namespace {

constexpr uint32_t MessageFileVerifier = 1660;
constexpr uint32_t kSizeOffset = 0;
constexpr uint32_t kVerifierOffset = 4;
constexpr uint32_t kFirstSlot = 8;
constexpr uint32_t kSlotSize = 4;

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

}  // namespace

bool UseMessageFile(std::vector<uint8_t> file) {
  if (!IsSoundMessageFile(file)) return false;
  auto* const kept = new KeptFile{std::move(file), nullptr};
  kept->Older = kept_files.exchange(kept);
  Common::SetMessageFile(kept->Bytes.data());
  return true;
}

const char16_t* FindText(TextFromMessageFile id) {
  const uint8_t* file = Common::GetMessageFile();
  if (file == nullptr) return nullptr;
  return reinterpret_cast<const char16_t*>(file + TextOffset(file, static_cast<uint32_t>(id)));
}
