// Whoever may make files in a folder can lay an empty file, a link or an archive of his own there,
// to read what somebody else then writes into it, or to have him write elsewhere. So
// - a link that another user may have laid leads only to a file of his: he could as well have put
//   that there;
// - a file that we fill is ours, or the owner's of the first volume, and has no other name;
// - a file that has bytes may be another user's if that is his archive, or he may use it anyway, or
//   cannot have laid the file;
// - a later volume that the archive has already is no other file of ours, which he may read.
#pragma once

#include <cstdint>
#include <string>

#include "libvornik/engine/io.h"

// Opens the file of a volume for writing, with the flags of `open_file`, and gives its result. A
// file that is missing is made exclusively. One that breaks these rules is -KIV_ERR_NOT_PERMITTED,
// with its path in `error`.
int ar_open_own_file(ar_io* io, const ar_vol& vol, const std::string& name, uint32_t flags,
                     ar_io_file** file, ar_error* error);

// Opens it for reading. Root follows a later volume's link only to a file of the link's owner, or
// of the first volume's: any other might have been made to show a file of root's as a part of it.
int ar_open_to_read(ar_io* io, const ar_vol& vol, const std::string& name, ar_io_file** file,
                    ar_error* error);

// Of a later volume that we may not open: whether its writer was killed before he could share it
// with us. Then it holds nothing. What is being copied to the folder does not stay empty for an
// hour.
bool ar_is_left_unused(const ar_io* io, const std::string& name);
