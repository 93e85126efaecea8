#include "libkiv_io/file.h"

#include "libkiv_io/internal/io_vector.h"

kiv_sys_result kiv_co_file::readv(std::span<const iovec> buffers, std::uint64_t offset) {
  return kiv::transfer(buffers, 0, [&](std::span<iovec> rest, std::size_t done) {
    return read(rest[0].iov_base, rest[0].iov_len, offset + done, 0);
  });
}

kiv_sys_result kiv_co_file::writev(std::span<const iovec> buffers, std::uint64_t offset) {
  return kiv::transfer(buffers, 0, [&](std::span<iovec> rest, std::size_t done) {
    return write(rest[0].iov_base, rest[0].iov_len, offset + done, 0);
  });
}
