// Whoever may make files in a folder can lay an empty file, a link or an archive of his own there,
// to read what somebody else then writes into it.
#pragma once

#include <cstdint>
#include <string>

#include "libvornik/engine/io.h"

// Opens the file of a volume for writing, with the flags of `open_file`, and gives its result. A
// file that is missing is made exclusively. One that is in place is -KIV_ERR_NOT_PERMITTED, with
// its path in `error`,
// - if it is to be filled, unless it is ours and has one name. Ours are also the owner that a new
//   file of ours gets there, since shares map owners, and that of the archive's first volume;
// - if it is a later volume of somebody who may not use the first one, and who could put it there;
// - if everybody may write the folder, and it belongs neither to us nor to the folder's owner;
// - if a link leads to it that neither we nor the folder's owner or root have made. For root, a
//   link counts as its own only in a folder of its own that not everybody may write. Any other
//   leads root only to a file that exists and belongs to the link's owner. In the place of a link
//   that is root's, that is the folder's owner, and nobody where everybody may write.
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
