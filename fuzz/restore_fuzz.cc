// Restores a backup stream into a folder below TMPDIR. A success must leave an entry, a failure
// none but a folder. In the input, each chunk is its type, its length in one byte and its payload.

#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

#include "trelvik/file/posix/posix_dir.h"
#include "trelvik/file/testing/chunk_tape.h"
#include "trelvik/file/utils.h"

namespace {

std::vector<Chunk> Split(std::string_view input) {
  std::vector<Chunk> chunks;
  while (input.size() >= 2) {
    const std::string_view payload = input.substr(2, static_cast<uint8_t>(input[1]));
    chunks.emplace_back(static_cast<uint8_t>(input[0]), payload);
    input.remove_prefix(2 + payload.size());
  }
  return chunks;
}

class Scratch {
 public:
  Scratch() {
    if (!mkdtemp(path_.data())) std::abort();
    // An unknown type of entry is an assertion by design, and its stack dump is slow.
    setenv("TARVION_SAFE_ASSERT", "off", 0);
  }
  ~Scratch() { rmdir(path_.c_str()); }

  const std::string& Path() const { return path_; }

 private:
  std::string path_ = std::filesystem::temp_directory_path() / "restore-fuzz-XXXXXX";
};

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static const Scratch scratch;
  posix_dir dir(scratch.Path());
  ChunkPlayer source(Split({reinterpret_cast<const char*>(data), size}));
  restore_request request;
  request.Params.Source = &source;
  request.Name = u"entry";
  dir.IOCTL(request);
  const bool failed = dir.HasError();

  const auto entry = dir.GetIterator(request.Name);
  // For root the entry may have become immutable, and would stand in the way of the next input.
  if (entry) static_cast<void>(SetMacFlags(dir, request.Name, 0));
  if (entry && IsDirectory(entry->FileType())) {
    dir.RemoveDir(request.Name);
  } else {
    if (failed == (entry != nullptr)) std::abort();
    dir.Remove(request.Name);
  }
  return 0;
}
