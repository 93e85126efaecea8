// The door that every change of an archive passes first.
#pragma once

#include "libvornik/archive/record.h"

// Gives the write error, AR_ERR_READ_ONLY, or the failure to get the current key. The first call
// may upgrade the format and commit, so the caller is in no transaction and holds no commit lock.
int archive_check_write_allowed(archive* ar);
