// Reads every entry of an archive. One that ends without an error must have had its stated size.

#include <cstddef>
#include <cstdint>
#include <cstdlib>

#include "trelvik/file/memory_file.h"
#include "trelvik/file/zip/zip_file.h"

namespace {

// Entries may share their data and inflate it a thousandfold; that is slow, but no fault.
constexpr int64_t kMaxOutput = int64_t{16} << 20;

int64_t Drain(si_file& file) {
  char buffer[4096];
  int64_t total = 0;
  for (size_t done = 1; done > 0; total += static_cast<int64_t>(done)) {
    file.Read(buffer, sizeof buffer, done);
  }
  if (!file.HasError() && total != file.Size()) std::abort();
  return total;
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  auto archive = CreateMemoryFile();
  archive->Write(data, size);
  Common::Error failure;
  const auto zip = OpenZipFile(std::move(archive), &failure);
  if (!zip == !failure) std::abort();
  if (!zip) return 0;

  int64_t output = 0;
  for (const auto entry = zip->GetIterator(); !entry->HasError(); entry->Next()) {
    if (!zip->GetIterator(entry->FileName())) std::abort();
    output += Drain(*zip->OpenI(entry.get(), lock_mode::whole_file));
    if (output > kMaxOutput) break;
  }
  return 0;
}
