#pragma once

#include <gmock/gmock.h>

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "tests/support/temp_dir.h"
#include "trelvik/core/testing/error_codes.h"
#include "trelvik/file/os_files.h"

inline constexpr Common::ErrorCode kNoError;
inline Common::ErrorCode CodeOf(const Common::Error& error) { return error.Code(); }
inline Common::ErrorCode TakeCode(file_object& object) { return object.TakeError().Code(); }

// The errno among the causes, or 0.
int ErrnoOf(const Common::Error& error);

// Reads `step` bytes at a time until nothing more comes.
std::string ReadToEnd(i_file& file, size_t step = 4096);

// A fresh local folder.
class LocalFiles : public testing::Test {
 protected:
  LocalFiles();
  ~LocalFiles() override;

  // Runs a command in the folder and returns its output. Its failure fails the test.
  std::string Shell(const std::string& command) const;

  // From here on, permissions count for the test even when root runs it.
  void BecomeOrdinaryUser();

  const TestSupport::TempDir temp_;
  const std::unique_ptr<rio_dir> dir_;

 private:
  bool was_root_ = false;
};
