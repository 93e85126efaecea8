// Coroutine files: sockets, TLS links and local files behind one table of operations, so that a
// layer (TLS, injected faults) can lie on top of any other.
//
// The operations are called in coroutines and suspend only their caller. One coroutine may read
// while another writes. On sockets and TLS links they end with the state of the caller's context
// once that is cancelled, after which it is unknown how much was transferred.
#pragma once

#include <sys/uio.h>

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

#include "libkiv_io/error.h"
#include "platform/export.h"

// Flag of a transfer: any count above 0 will do.
inline constexpr unsigned KIV_IO_PARTIAL = 1;

// A transfer moves all it was asked to (less than 2 GiB) and returns the count, or fails. Only the
// end of the stream or KIV_IO_PARTIAL make a count short. Streams ignore `offset`.
// Destroying a file closes it at once without telling of errors; no operation may be in progress.
class TRELVIK_EXPORT kiv_co_file {
 public:
  explicit kiv_co_file(int descriptor) : descriptor_(descriptor) {}
  kiv_co_file(const kiv_co_file&) = delete;
  kiv_co_file& operator=(const kiv_co_file&) = delete;
  virtual ~kiv_co_file() = default;

  virtual kiv_sys_result read(void* buffer, std::size_t size, std::uint64_t offset,
                              unsigned flags) = 0;
  virtual kiv_sys_result write(const void* data, std::size_t size, std::uint64_t offset,
                               unsigned flags) = 0;
  // Unless overridden, one `read` or `write` for each run of neighbouring buffers.
  virtual kiv_sys_result readv(std::span<const iovec> buffers, std::uint64_t offset);
  virtual kiv_sys_result writev(std::span<const iovec> buffers, std::uint64_t offset);
  // Makes a local file's data durable. A stream has nothing to do: its writes hold nothing back.
  virtual kiv_sys_result sync(unsigned flags) = 0;
  // Called once, as the last operation.
  virtual kiv_sys_result close() = 0;

  // The descriptor at the bottom of all layers.
  int descriptor() const { return descriptor_; }

 private:
  int descriptor_;
};

using kiv_co_file_ptr = std::unique_ptr<kiv_co_file>;

inline int kiv_co_file_fd(const kiv_co_file& file) { return file.descriptor(); }
inline int kiv_co_file_sock(const kiv_co_file& file) { return file.descriptor(); }

// For streams.
inline kiv_sys_result kiv_co_file_read_ex(kiv_co_file& file, void* buffer, std::size_t size,
                                          unsigned flags = 0) {
  return file.read(buffer, size, 0, flags);
}
inline kiv_sys_result kiv_co_file_write_ex(kiv_co_file& file, const void* data, std::size_t size,
                                           unsigned flags = 0) {
  return file.write(data, size, 0, flags);
}

// For streams and, with an offset, for local files.
inline kiv_sys_result kiv_co_file_read(kiv_co_file& file, void* buffer, std::size_t size,
                                       std::uint64_t offset = 0) {
  return file.read(buffer, size, offset, 0);
}
inline kiv_sys_result kiv_co_file_write(kiv_co_file& file, const void* data, std::size_t size,
                                        std::uint64_t offset = 0) {
  return file.write(data, size, offset, 0);
}
inline kiv_sys_result kiv_co_file_readv(kiv_co_file& file, std::span<const iovec> buffers,
                                        std::uint64_t offset = 0) {
  return file.readv(buffers, offset);
}
inline kiv_sys_result kiv_co_file_writev(kiv_co_file& file, std::span<const iovec> buffers,
                                         std::uint64_t offset = 0) {
  return file.writev(buffers, offset);
}
inline kiv_sys_result kiv_co_file_sync(kiv_co_file& file, unsigned flags = 0) {
  return file.sync(flags);
}

// Closes and frees the file; nothing for none. A stream never waits for its peer here.
inline kiv_sys_result kiv_co_file_close(kiv_co_file_ptr file) {
  return file ? file->close() : KIV_OK;
}
