// Gzip streams on descriptors.
#pragma once

#include <memory>
#include <string>
#include <string_view>

#include "platform/unique_fd.h"
#include "trelvik/logging/vocabulary/constants.h"

struct gzFile_s;

namespace Logging {

// One gzip member that is being written, or a chain of them that is being read.
class GzStream {
 public:
  GzStream() = default;
  // `mode` is that of gzopen. The stream is not open when `file` is not, or memory is short.
  GzStream(Platform::UniqueFd file, const char* mode);

  bool IsOpen() const { return stream_ != nullptr; }

  // Answers how many bytes were taken: all, unless writing failed.
  size_t Write(std::string_view text);
  // All that can be inflated. A file that is not gzip is read as it is.
  std::string ReadAll();
  // Ends the member. 0, or the errno of a failed write, or a negative code of zlib.
  int Close();

 private:
  struct Closer {
    int operator()(gzFile_s* stream) const;

    int Fd;
  };

  std::unique_ptr<gzFile_s, Closer> stream_;
};

// The last `lines` lines of a gzip file, or all for a count below 1.
LoggingResult ReadGzLog(const std::string& path, int lines, std::string& text);

}  // namespace Logging
