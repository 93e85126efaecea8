#include "trelvik/network/certificates/file_bio.h"

#include <string_view>

#include "trelvik/core/text/string.h"
#include "trelvik/file/file.h"

namespace Network {
namespace {

template <typename File>
File& FileOf(BIO* bio) {
  return *static_cast<File*>(BIO_get_data(bio));
}

int FileRead(BIO* bio, char* buffer, int size) {
  size_t done = 0;
  FileOf<ri_file>(bio).Read(buffer, size, done);
  return static_cast<int>(done);
}

// One line with its line feed, or as much of it as fits. A zero byte ends the text.
int FileGets(BIO* bio, char* buffer, int size) {
  if (size <= 0) return 0;
  const int count = FileRead(bio, buffer, size - 1);
  const std::string_view text = Common::UpToZero(std::string_view(buffer, count));
  const size_t line_feed = text.find('\n');
  const int length = static_cast<int>(line_feed != text.npos ? line_feed + 1 : text.size());
  if (length < count) FileOf<ri_file>(bio).SeekRel(length - count);
  buffer[length] = '\0';
  return length;
}

// The reader of private keys tries one format after the other, and goes back in between.
long ReaderControl(BIO* bio, int command, long position, void*) {
  ri_file& file = FileOf<ri_file>(bio);
  switch (command) {
    case BIO_C_FILE_TELL:
      return file.SeekRel(0);
    case BIO_C_FILE_SEEK:
      return file.Seek(position) == position ? 0 : -1;
    case BIO_CTRL_EOF:
      return file.HasError() || file.SeekRel(0) >= file.Size();
    default:
      return 0;
  }
}

int FileWrite(BIO* bio, const char* data, int size) {
  size_t done = 0;
  FileOf<o_file>(bio).Write(data, size, done);
  return static_cast<int>(done);
}

// Nothing is buffered here, so a flush has nothing to fail at.
long WriterControl(BIO*, int command, long, void*) { return command == BIO_CTRL_FLUSH; }

BIO_METHOD* MakeReaderMethod() {
  BIO_METHOD* method = BIO_meth_new(BIO_TYPE_FILE, "ri_file");
  if (method == nullptr) return nullptr;
  BIO_meth_set_read(method, FileRead);
  BIO_meth_set_gets(method, FileGets);
  BIO_meth_set_ctrl(method, ReaderControl);
  return method;
}

BIO_METHOD* MakeWriterMethod() {
  BIO_METHOD* method = BIO_meth_new(BIO_TYPE_FILE, "o_file");
  if (method == nullptr) return nullptr;
  BIO_meth_set_write(method, FileWrite);
  BIO_meth_set_ctrl(method, WriterControl);
  return method;
}

BioPtr MakeBio(const BIO_METHOD* method, void* file) {
  BioPtr bio = AllocBio(method);
  if (bio) {
    BIO_set_data(bio.get(), file);
    BIO_set_init(bio.get(), 1);
  }
  return bio;
}

}  // namespace

BioPtr AllocBio(const BIO_METHOD* method) {
  return BioPtr(method != nullptr ? BIO_new(method) : nullptr);
}

BioPtr File2Bio(ri_file& file) {
  static const BIO_METHOD* const method = MakeReaderMethod();
  return MakeBio(method, &file);
}

BioPtr OFile2Bio(o_file& file) {
  static const BIO_METHOD* const method = MakeWriterMethod();
  return MakeBio(method, &file);
}

}  // namespace Network
