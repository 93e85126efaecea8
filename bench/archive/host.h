// Trees of files on the host, and how their entries are named and described in the archive. All
// calls block, and any failure ends the program.
#pragma once

#include <sys/stat.h>

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "libvornik/item_info.h"
#include "platform/unique_fd.h"

// The path of a tree's own folder. All others begin below it: "etc/hosts".
inline constexpr std::string_view kRoot = ".";

// A folder, a file or a symbolic link, whose content is its target.
struct Entry {
  std::string Path;
  uint64_t Size = 0;
  uint32_t Mode = 0;
  uint32_t Owner = 0;
  uint32_t Group = 0;
  timespec Accessed{};
  timespec Modified{};
};

std::string ItemName(const Entry& entry);
std::string UserValue(const Entry& entry);
Entry EntryOf(const ar_item_info& item);

class Tree {
 public:
  explicit Tree(const std::string& folder);

  Entry Describe(std::string path) const;
  // The paths in a folder.
  std::vector<std::string> List(const std::string& folder) const;
  // None if another process does not let go of a lease on it for a second.
  Platform::UniqueFd Open(const Entry& file) const;
  // The content, into room of the entry's size. It must still be as described. None as for `Open`.
  std::optional<std::string_view> Load(const Entry& entry, std::span<char> room) const;

  // None of these replaces anything. A folder gets its attributes when it has been filled.
  void MakeFolder(const Entry& folder) const;
  void FinishFolder(const Entry& folder) const;
  Platform::UniqueFd Create(const Entry& file) const;
  // A file or a link, with its attributes.
  void Save(const Entry& entry, std::string_view content) const;

 private:
  struct stat Status(const std::string& path) const;

  Platform::UniqueFd root_;
};

// Unless it exists.
void MakeFolder(const std::string& path);
// The same, but a folder that exists must be ours: its owner could lead a restore elsewhere.
void MakeOwnFolder(const std::string& path);

// Less than there is room for only at the end of the file.
std::size_t Read(const Platform::UniqueFd& file, const Entry& entry, std::span<char> room);
// After reading: what was read of a file that has changed meanwhile may never have been its
// content.
void RequireUnchanged(const Platform::UniqueFd& file, const Entry& entry);
void Write(const Platform::UniqueFd& file, const Entry& entry, std::string_view bytes);
// Sets the attributes, and closes.
void Finish(Platform::UniqueFd file, const Entry& entry);

// Goes through a tree much as an archive lists it, so that a restore reads in sequence: the entries
// of a folder come before all that is in its subfolders.
class Walk {
 public:
  explicit Walk(const Tree& tree) : tree_(tree), next_(tree.Describe(std::string(kRoot))) {}

  // Empty at the end.
  std::vector<Entry> NextBatch();

 private:
  void Advance();

  const Tree& tree_;
  std::optional<Entry> next_;
  std::vector<std::string> paths_;       // The rest of the present folder, backwards.
  std::vector<std::string> subfolders_;  // Those met in it so far.
  std::vector<std::string> folders_;     // Met earlier, and not listed yet; backwards.
};
