#pragma once

// One directory entry with its attributes as a sequence of typed chunks (docs/backup-stream.md).
// Whoever asks for a backup or a restore supplies the sink or the source, and with it the way in
// which chunks are framed and stored.

#include <cstddef>
#include <cstdint>
#include <memory>

#include "trelvik/file/file.h"
#include "trelvik/file/identifier.h"
#include "trelvik/file/requests.h"

// Readers skip the values that are not named here.
enum class chunk_type : uint8_t {
  dos_attributes = 1,
  windows_streams = 2,
  unrepresentable = 3,
  data = 4,
  times = 5,
  identity = 6,
  extended_attributes = 7,
  inode_flags = 8,
  acl_text = 9,
  mac_flags = 10,
};

// Room for a piece of a chunk. A stream derives from it to own or lend the memory.
struct backup_buffer {
  virtual ~backup_buffer() = default;

  char* Payload() const { return Base + Offset; }

  char* Base = nullptr;
  uint64_t Length = 0;  // the writer lowers it to what it has filled
  uint64_t Offset = 0;
};

// Takes the payload of one chunk. Destroying it ends the chunk; its last error refuses it.
class file_backup_stream : public file_object {
 public:
  // A buffer of exactly `size` bytes, or null.
  virtual std::unique_ptr<backup_buffer> RequestBuffer(size_t size) = 0;
  // Appends the buffer's bytes to the payload.
  virtual void CommitBuffer(std::unique_ptr<backup_buffer> buffer) = 0;
};

class file_backup_sink : public virtual file_object {
 public:
  // Null, with the last error set, when the chunk cannot be opened.
  virtual std::unique_ptr<file_backup_stream> OpenChunk(chunk_type type) = 0;
};

class restore_chunk_source {
 public:
  virtual ~restore_chunk_source() = default;

  // The payload of the next chunk, which ends with a read of 0 bytes; null after the last chunk.
  // A source that fails must not return null, which completes the restore: it returns a payload
  // whose last error is set.
  virtual std::unique_ptr<i_file> FetchChunk(chunk_type& type) = 0;
};

// What shall happen when the owner, permissions or times of a restored entry were refused.
enum class security_answer : int {
  fail = 0,
  retry = 1,   // not supported: an assertion, and then like a value that is not named here
  ignore = 2,  // keep the entry as it is and succeed
  // Any other value sets the file flags and then fails.
};

// Called on the thread that does the backup or restore.
class backup_callback {
 public:
  virtual ~backup_callback() = default;

  // A backup tells the bytes of the current chunk so far, a restore those of its last step.
  virtual void ReportProgress(uint64_t bytes) = 0;
  virtual bool IsCanceled() = 0;
  virtual security_answer QuerySecurityWrite(const Common::Error& error,
                                             Common::StringView path) = 0;
};

struct backup_file_params {
  static constexpr uint32_t kWithoutData = 4;
  static constexpr uint32_t kWithoutCommonAttributes = 8;  // DOS attributes, times and identity

  file_backup_sink* Sink = nullptr;
  backup_callback* Callback = nullptr;  // optional
  uint32_t Flags = 0;
};

struct restore_file_params {
  static constexpr uint32_t kWithoutTimes = 2;

  restore_chunk_source* Source = nullptr;
  backup_callback* Callback = nullptr;  // optional; without one the answer is "ignore"
  uint32_t Flags = 0;
};

// To a directory: writes one entry into the sink. Chunks written before a failure stay written.
struct backup_request : ioctl_request<RequestCode("BKUP")> {
  backup_file_params Params;
  const file_identifier* Entry = nullptr;  // null for the directory itself
};

// To a directory: makes one entry from the source's chunks. A file that exists is replaced, a
// folder that exists is used; a link is never followed. A failure is a restore error, removes what
// was made unless that is a folder, and leaves the old file as it was.
struct restore_request : ioctl_request<RequestCode("RSTR")> {
  restore_file_params Params;
  Common::StringView Name;
};
