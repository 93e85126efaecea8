#include "host.h"

#include <dirent.h>
#include <fcntl.h>
#include <linux/openat2.h>
#include <sys/syscall.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <chrono>
#include <cstring>
#include <thread>

#include "work.h"

namespace {

constexpr uint32_t kPermissions = 07777;
// Mode, owner, group, and for each time its seconds and nanoseconds; big-endian.
constexpr std::size_t kUserValueSize = 3 * 4 + 2 * (8 + 4);

template <class Result>
Result Require(Result result, std::string_view action, std::string_view path) {
  if (result < 0) Fail(action, path, std::strerror(errno));
  return result;
}

// False if it stays the user's own: as with tar, only root is expected to give files away.
bool OwnerIsSet(int result, const Entry& entry) {
  if (result < 0 && errno == EPERM && geteuid() != 0) return false;
  Require(result, "set the owner of", entry.Path);
  return true;
}

void RequireAsDescribed(const struct stat& status, const Entry& entry) {
  if (static_cast<uint64_t>(status.st_size) != entry.Size ||
      status.st_mtim.tv_sec != entry.Modified.tv_sec ||
      status.st_mtim.tv_nsec != entry.Modified.tv_nsec) {
    Fail("store", entry.Path, "it changed while it was read");
  }
}

// Over no link: the owner of a folder on the way could have us read another user's file as his.
int OpenToRead(const Platform::UniqueFd& root, const std::string& path, int flags) {
  open_how how{};
  how.flags = O_RDONLY | O_NOFOLLOW | flags;
  how.resolve = RESOLVE_NO_SYMLINKS;
  const auto opened =
      static_cast<int>(syscall(SYS_openat2, root.Get(), path.c_str(), &how, sizeof how));
  const bool is_missing = opened < 0 && errno == ENOSYS;
  return is_missing ? openat(root.Get(), path.c_str(), O_RDONLY | O_NOFOLLOW | flags) : opened;
}

void Put(std::string& bytes, uint64_t number, int width) {
  while (width-- > 0) bytes.push_back(static_cast<char>(number >> (8 * width)));
}

uint64_t Take(std::string_view& bytes, int width) {
  uint64_t number = 0;
  for (const char byte : bytes.substr(0, width)) number = number << 8 | static_cast<uint8_t>(byte);
  bytes.remove_prefix(width);
  return number;
}

}  // namespace

// Path order reads a backslash as an escape.
std::string ItemName(const Entry& entry) {
  std::string name;
  name.reserve(entry.Path.size());
  for (const char character : entry.Path) {
    if (character == '\\') name.push_back(character);
    name.push_back(character);
  }
  return name;
}

std::string UserValue(const Entry& entry) {
  std::string bytes;
  bytes.reserve(kUserValueSize);
  for (const uint32_t number : {entry.Mode, entry.Owner, entry.Group}) Put(bytes, number, 4);
  for (const timespec& time : {entry.Accessed, entry.Modified}) {
    Put(bytes, time.tv_sec, 8);
    Put(bytes, time.tv_nsec, 4);
  }
  return bytes;
}

Entry EntryOf(const ar_item_info& item) {
  std::string_view bytes = item.user_value;
  if (bytes.size() != kUserValueSize) Fail("restore", item.name, "it has no attributes");
  Entry entry{.Path = {}, .Size = item.size};
  entry.Path.reserve(item.name.size());
  for (std::size_t at = 0; at < item.name.size(); ++at) {
    if (item.name[at] == '\\') ++at;
    entry.Path.push_back(item.name[at]);
  }
  for (uint32_t* number : {&entry.Mode, &entry.Owner, &entry.Group}) *number = Take(bytes, 4);
  for (timespec* time : {&entry.Accessed, &entry.Modified}) {
    time->tv_sec = static_cast<time_t>(Take(bytes, 8));
    time->tv_nsec = static_cast<long>(Take(bytes, 4));
  }
  return entry;
}

Tree::Tree(const std::string& folder)
    : root_(Require(open(folder.c_str(), O_RDONLY | O_DIRECTORY), "open", folder)) {}

struct stat Tree::Status(const std::string& path) const {
  struct stat status {};
  Require(fstatat(root_.Get(), path.c_str(), &status, AT_SYMLINK_NOFOLLOW), "look at", path);
  return status;
}

Entry Tree::Describe(std::string path) const {
  const struct stat status = Status(path);
  if (!S_ISDIR(status.st_mode) && !S_ISREG(status.st_mode) && !S_ISLNK(status.st_mode)) {
    Fail("store", path, "it is no file, folder or symbolic link");
  }
  return {.Path = std::move(path),
          .Size = S_ISDIR(status.st_mode) ? 0 : static_cast<uint64_t>(status.st_size),
          .Mode = status.st_mode,
          .Owner = status.st_uid,
          .Group = status.st_gid,
          .Accessed = status.st_atim,
          .Modified = status.st_mtim};
}

std::vector<std::string> Tree::List(const std::string& folder) const {
  DIR* listing = fdopendir(Require(OpenToRead(root_, folder, O_DIRECTORY), "list", folder));
  if (listing == nullptr) Require(-1, "list", folder);
  const std::string prefix = folder == kRoot ? "" : folder + '/';
  std::vector<std::string> paths;
  for (errno = 0; const dirent* found = readdir(listing); errno = 0) {
    const std::string_view name = found->d_name;
    if (name != "." && name != "..") paths.push_back(prefix + found->d_name);
  }
  Require(-errno, "list", folder);
  closedir(listing);
  return paths;
}

Platform::UniqueFd Tree::Open(const Entry& file) const {
  const auto end = std::chrono::steady_clock::now() + std::chrono::seconds(1);
  while (true) {
    // A pipe that has taken the file's place would otherwise wait for a writer, and a lease hold
    // the backup up for 45 seconds.
    const int opened = OpenToRead(root_, file.Path, O_NONBLOCK);
    const bool is_leased = opened < 0 && errno == EWOULDBLOCK;
    if (!is_leased) return Platform::UniqueFd(Require(opened, "open", file.Path));
    if (std::chrono::steady_clock::now() > end) return {};
    std::this_thread::sleep_for(std::chrono::milliseconds(5));
  }
}

std::optional<std::string_view> Tree::Load(const Entry& entry, std::span<char> room) const {
  if (room.empty()) return std::string_view();
  if (S_ISREG(entry.Mode)) {
    const Platform::UniqueFd file = Open(entry);
    if (!file) return std::nullopt;
    const std::size_t size = Read(file, entry, room);
    RequireUnchanged(file, entry);
    return std::string_view(room.data(), size);
  }
  const std::size_t size = Require(
      readlinkat(root_.Get(), entry.Path.c_str(), room.data(), room.size()), "read", entry.Path);
  RequireAsDescribed(Status(entry.Path), entry);
  return std::string_view(room.data(), size);
}

void Tree::MakeFolder(const Entry& folder) const {
  if (folder.Path == kRoot) return;
  Require(mkdirat(root_.Get(), folder.Path.c_str(), S_IRWXU), "make", folder.Path);
}

void Tree::FinishFolder(const Entry& folder) const { Finish(Open(folder), folder); }

Platform::UniqueFd Tree::Create(const Entry& file) const {
  return Platform::UniqueFd(Require(
      openat(root_.Get(), file.Path.c_str(), O_WRONLY | O_CREAT | O_EXCL, S_IRUSR | S_IWUSR),
      "make", file.Path));
}

void Tree::Save(const Entry& entry, std::string_view content) const {
  if (!S_ISLNK(entry.Mode)) {
    Platform::UniqueFd file = Create(entry);
    Write(file, entry, content);
    return Finish(std::move(file), entry);
  }
  const char* path = entry.Path.c_str();
  const std::array times{entry.Accessed, entry.Modified};
  Require(symlinkat(std::string(content).c_str(), root_.Get(), path), "make", path);
  OwnerIsSet(fchownat(root_.Get(), path, entry.Owner, entry.Group, AT_SYMLINK_NOFOLLOW), entry);
  Require(utimensat(root_.Get(), path, times.data(), AT_SYMLINK_NOFOLLOW), "set times of", path);
}

void MakeFolder(const std::string& path) {
  if (mkdir(path.c_str(), S_IRWXU) < 0 && errno != EEXIST) Require(-1, "make", path);
}

void MakeOwnFolder(const std::string& path) {
  if (mkdir(path.c_str(), S_IRWXU) == 0) return;
  if (errno != EEXIST) Require(-1, "make", path);
  struct stat status {};
  Require(stat(path.c_str(), &status), "look at", path);
  if (status.st_uid != geteuid()) Fail("restore into", path, "it belongs to another user");
}

std::size_t Read(const Platform::UniqueFd& file, const Entry& entry, std::span<char> room) {
  std::size_t done = 0;
  while (done < room.size()) {
    const ssize_t count = read(file.Get(), room.data() + done, room.size() - done);
    if (Require(count, "read", entry.Path) == 0) break;
    done += count;
  }
  return done;
}

void RequireUnchanged(const Platform::UniqueFd& file, const Entry& entry) {
  struct stat status {};
  Require(fstat(file.Get(), &status), "look at", entry.Path);
  RequireAsDescribed(status, entry);
}

void Write(const Platform::UniqueFd& file, const Entry& entry, std::string_view bytes) {
  while (!bytes.empty()) {
    const ssize_t count = write(file.Get(), bytes.data(), bytes.size());
    bytes.remove_prefix(Require(count, "write", entry.Path));
  }
}

void Finish(Platform::UniqueFd file, const Entry& entry) {
  const std::array times{entry.Accessed, entry.Modified};
  uint32_t mode = entry.Mode & kPermissions;
  // The owner first: changing it clears the set-ID bits. Without it they would lend other rights.
  if (!OwnerIsSet(fchown(file.Get(), entry.Owner, entry.Group), entry)) {
    mode &= ~(S_ISUID | S_ISGID);
  }
  Require(fchmod(file.Get(), mode), "set the mode of", entry.Path);
  Require(futimens(file.Get(), times.data()), "set times of", entry.Path);
  Require(close(file.Release()), "write", entry.Path);
}

std::vector<Entry> Walk::NextBatch() {
  std::vector<Entry> batch;
  for (BatchSize size; next_ && size.Add(next_->Size);) {
    if (S_ISDIR(next_->Mode)) subfolders_.push_back(next_->Path);
    batch.push_back(std::move(*next_));
    Advance();
  }
  return batch;
}

void Walk::Advance() {
  next_.reset();
  while (paths_.empty()) {
    std::move(subfolders_.rbegin(), subfolders_.rend(), std::back_inserter(folders_));
    subfolders_.clear();
    if (folders_.empty()) return;
    paths_ = tree_.List(folders_.back());
    std::sort(paths_.rbegin(), paths_.rend());
    folders_.pop_back();
  }
  next_ = tree_.Describe(std::move(paths_.back()));
  paths_.pop_back();
}
