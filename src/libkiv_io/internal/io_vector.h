#pragma once

#include <sys/uio.h>

#include <cstddef>
#include <span>
#include <vector>

#include "libkiv_io/file.h"

namespace kiv {

inline iovec make_iovec(const void* data, std::size_t size) {
  return {const_cast<void*>(data), size};
}

// The buffers of one transfer and how far it has come. Neighbouring buffers are joined and empty
// ones dropped. A total of 2 GiB or more is fatal, since a result could not count it.
class IoVector {
 public:
  explicit IoVector(std::span<const iovec> buffers);
  IoVector(const IoVector&) = delete;
  IoVector& operator=(const IoVector&) = delete;

  bool finished() const { return rest_.empty(); }
  std::size_t size() const { return size_; }
  std::size_t transferred() const { return transferred_; }
  // What is left, as far as one system call takes it.
  std::span<iovec> next() const;
  void advance(std::size_t count);
  // Copies what comes next until `target` is full, advances, and returns the count.
  std::size_t gather(std::span<std::byte> target);

 private:
  iovec single_{};  // Spares the common case an allocation.
  std::vector<iovec> several_;
  std::span<iovec> rest_;
  std::size_t size_ = 0;
  std::size_t transferred_ = 0;
};

// Calls `step(buffers, transferred so far)` until all is moved, a step fails or moves nothing, or,
// with KIV_IO_PARTIAL, anything is moved.
template <class Step>
kiv_sys_result transfer(IoVector& vector, unsigned flags, Step step) {
  while (!vector.finished()) {
    const kiv_sys_result result = step(vector.next(), vector.transferred());
    if (result.failed()) return result;
    vector.advance(result.count());
    if (result.count() == 0 || (flags & KIV_IO_PARTIAL)) break;
  }
  return kiv_sys_result::counted(vector.transferred());
}

template <class Step>
kiv_sys_result transfer(std::span<const iovec> buffers, unsigned flags, Step step) {
  IoVector vector(buffers);
  return transfer(vector, flags, step);
}

// A file whose plain transfers are vectored ones with one buffer.
class VectoredFile : public kiv_co_file {
 public:
  using kiv_co_file::kiv_co_file;

  kiv_sys_result read(void* buffer, std::size_t size, std::uint64_t offset, unsigned flags) final {
    const iovec one = make_iovec(buffer, size);
    return read_into({&one, 1}, offset, flags);
  }
  kiv_sys_result write(const void* data, std::size_t size, std::uint64_t offset,
                       unsigned flags) final {
    const iovec one = make_iovec(data, size);
    return write_from({&one, 1}, offset, flags);
  }
  kiv_sys_result readv(std::span<const iovec> buffers, std::uint64_t offset) final {
    return read_into(buffers, offset, 0);
  }
  kiv_sys_result writev(std::span<const iovec> buffers, std::uint64_t offset) final {
    return write_from(buffers, offset, 0);
  }

 private:
  virtual kiv_sys_result read_into(std::span<const iovec> buffers, std::uint64_t offset,
                                   unsigned flags) = 0;
  virtual kiv_sys_result write_from(std::span<const iovec> buffers, std::uint64_t offset,
                                    unsigned flags) = 0;
};

}  // namespace kiv
