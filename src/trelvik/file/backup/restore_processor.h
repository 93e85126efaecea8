#pragma once

#include <optional>

#include "trelvik/file/backup/chunk_format.h"
#include "trelvik/file/backup/file_restorer.h"

namespace RestoreHelpers {

// Turns the chunks of one entry back into that entry.
class RestoreChunkProcessor {
 public:
  virtual ~RestoreChunkProcessor() = default;

  virtual Common::Error ProcessChunk(chunk_type type, i_file& chunk,
                                     const restore_file_params& params) = 0;

  // The whole restore. After a failure, the entry goes when the processor does.
  virtual Common::Error DoRestore(const restore_file_params& params) = 0;

  // A WindowsStreamHandler (restore_data.h) for the streams of `chunk`.
  virtual Common::Error ProcessWinntStream(i_file& chunk, const win32_stream_id& stream,
                                           backup_callback* callback) = 0;
};

// Knows the chunks that every system has. The first chunk that tells the entry's type makes the
// entry; its attributes are set after the last chunk. A processor that knows more chunks overrides
// ProcessChunk and calls this one first.
class CommonRestoreChunkProcessor : public RestoreChunkProcessor {
 public:
  explicit CommonRestoreChunkProcessor(EntryBuilder& entry) : restorer_(entry) {}

  Common::Error ProcessChunk(chunk_type type, i_file& chunk,
                             const restore_file_params& params) override;
  Common::Error DoRestore(const restore_file_params& params) override;
  // Unsupported.
  Common::Error ProcessWinntStream(i_file& chunk, const win32_stream_id& stream,
                                   backup_callback* callback) override;

 protected:
  // The regular file being restored, or null.
  ro_file* GetTarget() const { return restorer_.Target(); }

  // The entry's type, once it is made.
  std::optional<file_type> GetType() const { return restorer_.Type(); }

  // These run before and after the owner and the permissions are set, and their failures count
  // like a refusal of those. The first may take bits out of the `permissions`.
  virtual Common::Error PrepareAccess(uint32_t& /*permissions*/) { return Common::Success; }
  virtual Common::Error CompleteAccess() { return Common::Success; }

 private:
  Common::Error RestoreDosAttributes(i_file& chunk);
  Common::Error RestoreData(chunk_type type, i_file& chunk, backup_callback* callback);
  Common::Error RestoreIdentity(i_file& chunk);
  void ProcessChunks(const restore_file_params& params);
  void ApplyAttributes(const restore_file_params& params);

  EasyFileRestorer restorer_;
  uint32_t dos_attributes_ = kUnknownAttribute;
  file_times times_;
  std::optional<posix_identity> identity_;
  uint32_t mac_flags_ = 0;
};

}  // namespace RestoreHelpers
