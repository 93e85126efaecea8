#include "trelvik/file/file.h"

void i_file::Read(void* buffer, size_t size) {
  size_t done = 0;
  Read(buffer, size, done);
  if (done != size && !HasError()) last_error = FileError(LINE_TAG, kFileEof);
}

void o_file::Write(const void* buffer, size_t size) {
  size_t done = 0;
  Write(buffer, size, done);
  if (done != size && !HasError()) last_error = FileError(LINE_TAG, kFileDiskFull);
}

void raccess_file::Rewind() { Seek(0); }

int64_t raccess_file::Size() {
  const int64_t position = SeekRel(0);
  const int64_t end = SeekEnd(0);
  Seek(position);
  return end;
}

void raccess_file::Unlock(int64_t, int64_t) { RefuseAsUnsupported(LINE_TAG); }

void ri_file::LockShared(int64_t, int64_t, bool) { RefuseAsUnsupported(LINE_TAG); }

void ro_file::LockExclusive(int64_t, int64_t, bool) { RefuseAsUnsupported(LINE_TAG); }
