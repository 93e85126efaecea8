#include "trelvik/logging/backends/shared_file.h"

namespace Logging {

void SharedFile::Append(const std::string& path, std::string_view text, const Limits& limits) {
  const bool locked = OpenAndLock(path, limits.Timeout);
  if (!file_.IsOpen()) return;
  file_.Write(text);
  // Under the lock, so that only one writer rotates. Once the file is renamed, the path may be
  // another writer's new file.
  if (locked && file_.IsDueForRotation(limits.MaxSize, limits.OneDay)) {
    file_.MakeNext();
    const bool moved = file_.MoveToOlderGeneration("SharedFileBackend");
    if (!moved && file_.IsFull(limits.MaxSize)) {
      file_.Remove();
      if (file_.IsInPlace()) file_.Empty();
    }
  }
  file_.Leave();
}

bool SharedFile::OpenAndLock(const std::string& path, uint32_t timeout) {
  if (waits_for_lock_ && file_.Open(path, /*append=*/true, timeout)) return true;
  waits_for_lock_ = false;
  return file_.OpenUnlocked(path) && file_.TryLock();
}

}  // namespace Logging
