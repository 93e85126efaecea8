#pragma once

#include <sys/uio.h>

#include <cstdint>
#include <filesystem>
#include <mutex>
#include <span>
#include <string>
#include <vector>

namespace TestSupport {

// Thrown by a request that the store answers with an error.
struct Refusal {
  uint32_t Status;
  std::string Text;
};

// The objects below one prefix, as one session sees them. Safe to use from every thread.
class Bucket {
 public:
  Bucket(std::filesystem::path container, std::filesystem::path folder);
  ~Bucket();

  const std::filesystem::path& Container() const { return container_; }
  const std::filesystem::path& Folder() const { return folder_; }
  std::filesystem::path PathOf(const std::string& name) const;

  void CreateContainer() const;
  void Lock(int kind);

  int Read(const std::string& name, std::span<const iovec> pieces, uint64_t offset) const;
  int Write(const std::string& name, std::span<const iovec> pieces) const;
  void Stat(const std::string& name) const;
  // Sorted. A prefix ends with '/', and is there only while it has objects.
  std::vector<std::string> NamesAfter(const std::string& name) const;

  void Delete(const std::string& name);
  void CommitDeletions();
  void DeletePrefix(const std::string& prefix) const;

 private:
  void RequireContainer() const;

  const std::filesystem::path container_;
  const std::filesystem::path folder_;
  std::mutex mutex_;
  std::vector<std::filesystem::path> doomed_;
  int locks_ = -1;  // the container, opened
};

}  // namespace TestSupport
