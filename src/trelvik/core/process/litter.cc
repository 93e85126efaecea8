#include "trelvik/core/process/litter.h"

#include <unistd.h>

#include <array>

namespace Common {
namespace {

// Written once, before `Present` is set: a handler may run on any thread and at any time.
struct Entry {
  std::atomic<bool> Present;
  Litter::Kind Kind;
  char Path[1024];
};

std::array<Entry, 16> entries;
std::atomic<size_t> entries_used = 0;

}  // namespace

Litter::Litter(Kind kind, std::string_view path) {
  if (path.size() >= sizeof Entry::Path) return;
  const size_t index = entries_used++;
  if (index >= entries.size()) return;
  Entry& entry = entries[index];
  entry.Kind = kind;
  path.copy(entry.Path, path.size());
  entry.Present = true;
  present_ = &entry.Present;
}

Litter::~Litter() {
  if (present_ != nullptr) *present_ = false;
}

void RemoveLitter() {
  for (const Entry& entry : entries) {
    if (entry.Present && entry.Kind == Litter::Kind::File) unlink(entry.Path);
  }
  for (const Entry& entry : entries) {
    if (entry.Present && entry.Kind == Litter::Kind::Folder) rmdir(entry.Path);
  }
}

}  // namespace Common
