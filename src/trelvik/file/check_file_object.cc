#include "trelvik/file/check_file_object.h"

#include "trelvik/core/texts.h"

namespace FileUtils {
namespace {

Common::Error InvalidFileObject(const Common::LineTag& tag) {
  return Common::Error(tag, kInvalidFileObject, TEXT_FILE_UTILS_ERROR_INVALID_FILE_OBJECT);
}

template <class Object>
void DoCheckFileObject(const Common::LineTag& tag, Object* result,
                       const Common::Error& source_error) {
  if (!result) throw source_error ? source_error : InvalidFileObject(tag);
  CheckFileObject(tag, *result);
}

}  // namespace

void CheckFileObject(const Common::LineTag& tag, file_object& object) {
  if (object.HasError()) throw InvalidFileObject(tag).SetCause(object.TakeError());
}

void CheckFileObject(const Common::LineTag& tag, i_dir::iterator& iterator) {
  if (iterator.last_error.Code() == kFileEof) return;
  CheckFileObject(tag, static_cast<file_object&>(iterator));
}

void CheckFileObject(const Common::LineTag& tag, file_object* result, file_object& source) {
  DoCheckFileObject(tag, result, source.TakeError());
}

void CheckFileObject(const Common::LineTag& tag, i_dir::iterator* result, file_object& source) {
  DoCheckFileObject(tag, result, source.TakeError());
}

}  // namespace FileUtils
