#pragma once

#include "libkiv_io/log.h"
#include "libvornik/upkeep.h"

// Both validations of the whole archive, which is committed if it can be written. The log tells
// what they have found.
inline int Validate(archive* ar) {
  const int result = archive_validate_trees(KIV_LOG_ERROR, ar, nullptr);
  return result < 0 ? result : archive_validate_segments(KIV_LOG_ERROR, ar, 0, nullptr);
}
