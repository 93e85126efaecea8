#pragma once

#include <sys/types.h>

#include <string>
#include <string_view>

struct StoredFile;

// A plain server in a process of its own, which speaks both versions of the storage protocol and
// HTTP over one TLS port, so that the client and curl have the same peer. It keeps one file, in
// memory: neither a disk nor the work of a real service stands between the two ends. The only
// certificate that it takes is its own.
class Peer {
 public:
  // For a file of at most `capacity` bytes. The process must not have a thread yet.
  Peer(const std::string& identity, size_t capacity);
  ~Peer();
  Peer(const Peer&) = delete;
  Peer& operator=(const Peer&) = delete;

  const std::string& HostPort() const { return host_port_; }
  double ProcessorSeconds() const;

  bool Holds(std::string_view content) const;
  // Overwrites the file's memory with zeros.
  void Clear();

 private:
  StoredFile* file_;
  std::string host_port_;
  pid_t process_;
};
