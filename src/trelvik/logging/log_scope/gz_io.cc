#include "trelvik/logging/log_scope/gz_io.h"

#include <fcntl.h>
#include <zlib.h>

#include <cerrno>
#include <utility>

#include "trelvik/logging/backends/file_io.h"
#include "trelvik/logging/host/private_fd.h"

namespace Logging {
namespace {

size_t StartOfLastLines(std::string_view text, int lines) {
  // The last byte belongs to the last line, whether it is a line end or not.
  size_t end = text.empty() ? 0 : text.size() - 1;
  for (; lines > 0; --lines) {
    end = text.substr(0, end).rfind('\n');
    if (end == std::string_view::npos) return 0;
  }
  return end + 1;
}

}  // namespace

GzStream::GzStream(Platform::UniqueFd file, const char* mode)
    : stream_(gzdopen(file.Get(), mode), Closer{file.Get()}) {
  if (stream_) PrivateFd::Mark(file.Release());
}

int GzStream::Closer::operator()(gzFile_s* stream) const {
  PrivateFd::Unmark(Fd);
  return gzclose(stream);
}

size_t GzStream::Write(std::string_view text) {
  return gzfwrite(text.data(), 1, text.size(), stream_.get());
}

std::string GzStream::ReadAll() {
  std::string text;
  char piece[4096];
  for (int count; (count = gzread(stream_.get(), piece, sizeof piece)) > 0;) {
    text.append(piece, count);
  }
  return text;
}

int GzStream::Close() {
  errno = EIO;  // For a failure that only repeats an earlier one.
  const int result = stream_.get_deleter()(stream_.release());
  return result == Z_ERRNO ? errno : result;
}

LoggingResult ReadGzLog(const std::string& path, int lines, std::string& text) {
  text.clear();
  Platform::UniqueFd file = FileIo::OpenFile(path, O_RDONLY);
  if (!file) return LOGGING_RC_NO_ACCESS;
  GzStream stream(std::move(file), "r");
  if (!stream.IsOpen()) return LOGGING_RC_INTERNAL;
  text = stream.ReadAll();
  if (lines > 0) text.erase(0, StartOfLastLines(text, lines));
  return LOGGING_RC_NOERROR;
}

}  // namespace Logging
