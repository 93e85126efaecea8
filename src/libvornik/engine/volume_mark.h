// The mark that tells that an archive goes on in a later volume. A size cannot tell: a crash leaves
// files of any size, and a volume may end early. Without the mark, an archive whose last volume is
// away would open as an older one, and the next writer would use again what the missing volume
// needs.
//
// It is one more page behind the volume's last one, outside the address space, so nothing frees or
// overwrites it. It is written only after a commit in a later volume is durable, so no crash makes
// one.
#pragma once

#include <cstdint>
#include <span>

#include "libvornik/engine/io.h"
#include "libvornik/engine/volume_bytes.h"

// Once the commit whose page lies at `commit_offset` is durable: marks all volumes before that
// page's which have no mark yet. One that cannot be marked, since it is write-protected or away,
// stays as it is.
void vol_mark_earlier(ar_io* io, uint64_t commit_offset);

// Logs and gives AR_ERR_FILE_NOT_FOUND, with the path of the first volume behind `index` that is
// not among those `listed`.
int vol_refuse_absent(const ar_io* io, uint32_t index, std::span<const uint32_t> listed,
                      ar_error* error);
