#pragma once

#include <cstdint>
#include <string>

#include "libkiv_io/process.h"
#include "libvornik/archive.h"

// The archive "bench" in a local folder, open for as long as this lives. With ARCHIVE_PASSWORD set,
// a new one is encrypted and an old one unlocked. For plain threads; a failure ends the program.
class Session {
 public:
  Session(kiv_process& process, const std::string& folder, uint32_t mode);
  Session(const Session&) = delete;
  Session& operator=(const Session&) = delete;
  ~Session();

  archive* Archive() const { return ar_; }

 private:
  void UsePassword(const char* password, bool may_create);

  const std::string folder_;
  ar_io_dir* dir_ = nullptr;
  archive* const ar_;
};
