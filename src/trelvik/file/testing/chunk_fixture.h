#pragma once

// The payloads are built here by hand, from docs/backup-stream.md and not by the code under test.

#include <sys/stat.h>
#include <unistd.h>

#include "trelvik/file/testing/chunk_tape.h"
#include "trelvik/file/testing/local_files.h"

inline std::string Number(uint64_t value, int width) {
  std::string bytes;
  for (; width > 0; --width, value >>= 8) bytes += static_cast<char>(value);
  return bytes;
}

inline Chunk Dos(uint32_t attributes) { return {1, Number(attributes, 4)}; }

inline Chunk Times(int64_t modification, int64_t creation = 0) {
  return {5, Number(modification, 8) + Number(creation, 8)};
}

inline Chunk Identity(uint32_t type, uint32_t mode, const std::string& tail = "",
                      uint32_t owner = geteuid()) {
  return {6, Number(20 + tail.size(), 4) + Number(type, 4) + Number(owner, 4) +
                 Number(getegid(), 4) + Number(mode, 4) + tail};
}

inline std::string Attribute(const std::string& name, const std::string& value) {
  return Number(name.size() + 1, 2) + Number(value.size(), 8) + name + '\0' + value;
}

struct ScriptedCallback : backup_callback {
  void ReportProgress(uint64_t bytes) override { Progress.push_back(bytes); }
  bool IsCanceled() override { return Progress.size() >= CancelAfterSteps; }
  security_answer QuerySecurityWrite(const Common::Error& error, Common::StringView path) override {
    Question = error;
    Path = path;
    return Answer;
  }

  size_t CancelAfterSteps = SIZE_MAX;
  security_answer Answer = security_answer::fail;
  std::vector<uint64_t> Progress;
  Common::Error Question;
  Common::String Path;
};

class ChunkFixture : public LocalFiles {
 protected:
  ChunkFixture() { umask(022); }

  static Common::Error Backup(rio_dir& dir, const file_identifier* entry,
                              const backup_file_params& params) {
    backup_request request;
    request.Params = params;
    request.Entry = entry;
    dir.IOCTL(request);
    return dir.TakeError();
  }

  static Common::Error Restore(rio_dir& dir, Common::StringView name, std::vector<Chunk> chunks,
                               backup_callback* callback = nullptr, uint32_t flags = 0) {
    ChunkPlayer source(std::move(chunks));
    restore_request request;
    request.Params = {&source, callback, flags};
    request.Name = name;
    dir.IOCTL(request);
    return dir.TakeError();
  }
};
