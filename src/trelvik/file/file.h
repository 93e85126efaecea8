#pragma once

// The interfaces of streams and files. The prefixes read: i input, o output, s of known size,
// r random access.

#include <cstddef>
#include <cstdint>

#include "trelvik/file/file_object.h"

// A readable stream. An implementation says `using i_file::Read;` to keep both forms visible.
class i_file : public virtual file_object {
 public:
  // Reads up to `size` bytes; `done` is valid on every path. A count below `size` with no error
  // set means the end of the data.
  virtual void Read(void* buffer, size_t size, size_t& done) = 0;

  // Reads exactly `size` bytes; fewer are the error "end of file".
  void Read(void* buffer, size_t size);
};

// A writable stream. An implementation says `using o_file::Write;` to keep both forms visible.
class o_file : public virtual file_object {
 public:
  // Writes up to `size` bytes; `done` is valid on every path. A full medium shows only in the
  // count.
  virtual void Write(const void* buffer, size_t size, size_t& done) = 0;

  // Writes exactly `size` bytes; fewer are the error "disk full".
  void Write(const void* buffer, size_t size);

  // Pushes what was written to the medium.
  virtual void Flush() {}
};

class sized_file : public virtual file_object {
 public:
  // Moves the position to the start.
  virtual void Rewind() = 0;
  virtual int64_t Size() = 0;
};

class si_file : public i_file, public virtual sized_file {};

class raccess_file : public virtual sized_file {
 public:
  void Rewind() override;
  int64_t Size() override;

  // Each moves the position and returns the new one.
  virtual int64_t Seek(int64_t position) = 0;
  virtual int64_t SeekRel(int64_t delta) = 0;
  virtual int64_t SeekEnd(int64_t delta) = 0;

  // Ends a lock that was taken on exactly this range. Unsupported by default.
  virtual void Unlock(int64_t offset, int64_t length);
};

class ri_file : public si_file, public virtual raccess_file {
 public:
  // Takes a shared lock on a range; length 0 reaches to the end of the file, however it grows.
  // Without `wait` a held range is a lock error at once. Unsupported by default.
  virtual void LockShared(int64_t offset, int64_t length, bool wait);
};

class ro_file : public o_file, public virtual raccess_file {
 public:
  // Sets the size and leaves the position.
  virtual void Truncate(int64_t size) = 0;

  // As ri_file::LockShared, for an exclusive lock.
  virtual void LockExclusive(int64_t offset, int64_t length, bool wait);
};

class rio_file : public ri_file, public ro_file {};

// Offered beside a file interface by files that read at any offset without moving their position.
class pread_file {
 public:
  virtual ~pread_file() = default;
  virtual void Pread(void* buffer, int64_t offset, size_t size, size_t& done) = 0;
};
