// A message file with any texts and a few distances changed. If it is accepted, each text must end
// within it. Accepted files are kept for good, so the fuzzer ends when the memory does.

#include <cstdlib>
#include <cstring>
#include <string_view>

#include "input.h"
#include "trelvik/config/resources/message_file.h"
#include "trelvik/core/texts.h"

namespace {

constexpr uint32_t kVerifier = 1660;
constexpr uint32_t kFirstSlot = 8;

void Store(std::vector<uint8_t>& file, size_t offset, uint32_t number) {
  std::memcpy(&file[offset], &number, sizeof number);
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  FuzzInput input({data, size});
  std::vector<uint8_t> file(kTextSlotsEnd);
  for (uint32_t slot = kFirstSlot; slot < kTextSlotsEnd; slot += 4) {
    Store(file, slot, kTextSlotsEnd - slot);
  }
  for (int changes = input.Pick(0, 3); changes > 0; --changes) {
    const uint32_t slot = input.Pick(kFirstSlot / 4, kTextSlotsEnd / 4 - 1) * 4;
    Store(file, slot, input.Pick(0U, UINT32_MAX));
  }
  const std::vector<uint8_t> texts = input.Take();
  file.insert(file.end(), texts.begin(), texts.end());
  const size_t total = file.size();
  Store(file, 0, total);
  Store(file, 4, kVerifier);
  if (!UseMessageFile(std::move(file))) return 0;

  for (uint32_t slot = kFirstSlot; slot < kTextSlotsEnd; slot += 4) {
    const std::u16string_view text = FindText(static_cast<TextFromMessageFile>(slot));
    if (text.size() * sizeof text[0] >= total) std::abort();
  }
  return 0;
}
