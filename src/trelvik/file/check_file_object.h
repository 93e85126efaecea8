#pragma once

// Turns the last error of a file object into an exception. `tag` is the caller's LINE_TAG, so that
// the report names the place of the check. A checked object is usable again afterwards.

#include "trelvik/file/dir.h"

namespace FileUtils {

inline constexpr Common::ErrorCode kInvalidFileObject{0x25E0019};

// Throws kInvalidFileObject, with the object's error as its cause, when the object holds one.
void CheckFileObject(const Common::LineTag& tag, file_object& object);

// The same, but the end of the listing is no failure and stays in the iterator.
void CheckFileObject(const Common::LineTag& tag, i_dir::iterator& iterator);

// Checks what an operation of `source` has opened. A null result throws the error of `source` as it
// is, or kInvalidFileObject when that has none. Any other result is checked as above.
void CheckFileObject(const Common::LineTag& tag, file_object* result, file_object& source);
void CheckFileObject(const Common::LineTag& tag, i_dir::iterator* result, file_object& source);

}  // namespace FileUtils
