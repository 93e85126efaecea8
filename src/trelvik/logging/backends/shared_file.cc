#include "trelvik/logging/backends/shared_file.h"

#include <cstdio>

#include "trelvik/logging/backends/file_backend.h"
#include "trelvik/logging/backends/file_io.h"

namespace Logging {

void SharedFile::Append(const std::string& path, std::string_view text, const Limits& limits) {
  FileIo file;
  bool locked = waits_for_lock_ && file.Open(path, /*append=*/true, limits.Timeout);
  if (!locked) {
    waits_for_lock_ = false;
    if (!file.OpenUnlocked(path)) return;
    locked = file.TryLock();
  }
  file.Write(text);
  if (!locked || !IsDueForRotation(file, limits.MaxSize, limits.OneDay)) return;
  // Under the lock, so that only one writer rotates. Once the file is renamed, the path may be
  // another writer's new file.
  if (!MoveToOlderGeneration(path, "SharedFileBackend")) std::remove(path.c_str());
}

}  // namespace Logging
