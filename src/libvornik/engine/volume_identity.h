// Whose file it is. A lock keeps nobody from moving an archive away, or from copying another one
// over it. So the engine asks, and what is not the archive's any more is AR_ERR_CHANGED.
//
// | when                               | the question                     | who asks          |
// | ---------------------------------- | -------------------------------- | ----------------- |
// | a file was opened and locked       | is it the one from before?       | vol_check_opened  |
// | a new volume is made               | is volume 0 in its place?        | vol_check_place   |
// | a commit writes its page, and ends | is each file in its place?       | vol_check_names   |
// | an archive without a commit goes   | which files are in their place?  | vol_is_in_place   |
// | a read has found a file changed    | has another archive written it?  | vol_check_writer  |
// | the same                           | do the pages just read count?    | reads.cc          |
// | the same, a commit, a reopening    | is the last commit there?        | session/reopen.cc |
// | an append                          | does the file end as we left it? | writes.cc         |
// | a sync, a reopening                | is what we have written there?   | retry.cc          |
//
// A file is in its place if its name leads to it. On a share, where a file's number may change, any
// file will do.
#pragma once

#include "libvornik/engine/io.h"

// AR_ERR_LOCKED if the file was deleted while we were waiting for its lock.
int vol_check_opened(const ar_io* io, const ar_vol& vol, ar_io_file* file, ar_error* error);
int vol_check_place(ar_io* io, ar_vol& vol, ar_error* error);
// 1, 0 or a failure.
int vol_is_in_place(ar_io* io, ar_vol& vol, ar_error* error);
// Of volume 0, and of each volume that was synced since the last call.
int vol_check_names(ar_io* io, ar_error* error);
// Of an open volume.
int vol_check_writer(const ar_io* io, const ar_vol* vol, ar_error* error);

// Whether a later volume is an empty file, as one that its writer was killed over. While we hold
// the archive's lock, no other writer makes one.
bool vol_is_left_empty(const ar_io* io, uint32_t index);

// Once all volumes are known: notes what their files are, so that no other is opened in the place
// of one later, and drops cached pages that may have come from others. Where the storage has no
// such files, both do nothing.
void vol_list_files(ar_io* io);
// At a writer's end: as it leaves the files, the cached pages belong to them.
void vol_note_states(ar_io* io);
