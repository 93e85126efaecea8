#include "trelvik/file/file_object.h"

void file_object::IOCTL(ioctl_argument&) { RefuseAsUnsupported(LINE_TAG); }

void file_object::RefuseAsUnsupported(const Common::LineTag& tag) {
  if (!HasError()) last_error = FileError(tag, kFileUnsupported);
}
