#include "tests/object_store/bucket.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <algorithm>
#include <fstream>

namespace TestSupport {
namespace {

namespace fs = std::filesystem;

constexpr char kUploadMark[] = ".upload-";
constexpr int kNoLock = -1;
constexpr int kLockKinds = 3;

bool IsObject(const fs::directory_entry& entry) {
  std::error_code gone;
  return entry.is_regular_file(gone) && !entry.path().filename().string().starts_with(kUploadMark);
}

bool HasObjects(const fs::path& folder) {
  std::error_code gone;
  return std::any_of(fs::recursive_directory_iterator(folder, gone), {}, IsObject);
}

// Gives the type that `fcntl` leaves: for a query, F_UNLCK if nobody else is there.
short LockBytes(int descriptor, int command, short type, off_t start, off_t length) {
  struct flock range = {.l_type = type, .l_whence = SEEK_SET, .l_start = start, .l_len = length};
  if (fcntl(descriptor, command, &range) != 0) throw Refusal{500, "the lock failed"};
  return range.l_type;
}

}  // namespace

Bucket::Bucket(fs::path container, fs::path folder)
    : container_(std::move(container)), folder_(std::move(folder)) {}

Bucket::~Bucket() {
  if (locks_ >= 0) close(locks_);
}

fs::path Bucket::PathOf(const std::string& name) const {
  std::string path = (folder_ / fs::path(name).relative_path()).lexically_normal();
  if (path.ends_with('/')) path.pop_back();
  return path;
}

void Bucket::CreateContainer() const { fs::create_directories(container_); }

// A held lock is a read lock on one byte of the container, a byte for each prefix and kind. That
// leaves no file behind, and ends with its process.
void Bucket::Lock(int kind) {
  if (kind < kNoLock || kind >= kLockKinds) throw Refusal{400, "no such kind of lock"};
  RequireContainer();
  const std::scoped_lock hold(mutex_);
  if (locks_ < 0) locks_ = open(container_.c_str(), O_RDONLY | O_CLOEXEC);
  const auto first = static_cast<off_t>(fs::hash_value(fs::weakly_canonical(PathOf(""))) >> 8) * 4;

  flock(locks_, LOCK_EX);
  // Kinds whose sum is 2 or more cannot stand together.
  const bool is_taken = kind != kNoLock && LockBytes(locks_, F_OFD_GETLK, F_WRLCK, first + 2 - kind,
                                                     kind + 1) != F_UNLCK;
  if (!is_taken) {
    LockBytes(locks_, F_OFD_SETLK, F_UNLCK, first, kLockKinds);
    if (kind != kNoLock) LockBytes(locks_, F_OFD_SETLK, F_RDLCK, first + kind, 1);
  }
  flock(locks_, LOCK_UN);
  if (is_taken) throw Refusal{409, "locked by another session"};
}

int Bucket::Read(const std::string& name, std::span<const iovec> pieces, uint64_t offset) const {
  Stat(name);
  std::ifstream object(PathOf(name), std::ios::binary);
  object.seekg(static_cast<std::streamoff>(offset));
  if (object.peek() == EOF) throw Refusal{416, "the range is not satisfiable"};
  int total = 0;
  for (const iovec& piece : pieces) {
    object.read(static_cast<char*>(piece.iov_base), static_cast<std::streamsize>(piece.iov_len));
    total += static_cast<int>(object.gcount());
  }
  return total;
}

int Bucket::Write(const std::string& name, std::span<const iovec> pieces) const {
  RequireContainer();
  const fs::path path = PathOf(name);
  fs::create_directories(path.parent_path());
  const fs::path upload = path.parent_path() / (kUploadMark + std::to_string(gettid()));
  std::ofstream object(upload, std::ios::binary);
  int total = 0;
  for (const iovec& piece : pieces) {
    object.write(static_cast<char*>(piece.iov_base), static_cast<std::streamsize>(piece.iov_len));
    total += static_cast<int>(piece.iov_len);
  }
  object.close();
  if (!object) throw Refusal{500, "the object could not be stored"};
  fs::rename(upload, path);
  return total;
}

void Bucket::Stat(const std::string& name) const {
  if (!fs::is_regular_file(PathOf(name))) throw Refusal{404, "no such object"};
}

std::vector<std::string> Bucket::NamesAfter(const std::string& name) const {
  RequireContainer();
  std::vector<std::string> names;
  std::error_code no_such_prefix;
  for (const fs::directory_entry& entry : fs::directory_iterator(folder_, no_such_prefix)) {
    if (IsObject(entry)) names.push_back(entry.path().filename());
    if (HasObjects(entry.path())) names.push_back(entry.path().filename().string() + "/");
  }
  std::erase_if(names, [&](const std::string& each) { return each <= name; });
  std::ranges::sort(names);
  return names;
}

void Bucket::Delete(const std::string& name) {
  Stat(name);
  const std::scoped_lock hold(mutex_);
  doomed_.push_back(PathOf(name));
}

void Bucket::CommitDeletions() {
  const std::scoped_lock hold(mutex_);
  for (const fs::path& path : doomed_) fs::remove(path);
  doomed_.clear();
}

void Bucket::DeletePrefix(const std::string& prefix) const {
  RequireContainer();
  if (fs::is_directory(PathOf(prefix))) fs::remove_all(PathOf(prefix));
  CreateContainer();
}

void Bucket::RequireContainer() const {
  if (!fs::is_directory(container_)) throw Refusal{404, "no such container"};
}

}  // namespace TestSupport
