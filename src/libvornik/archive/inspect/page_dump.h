#pragma once

#include "libvornik/engine/io.h"
#include "libvornik/inspect.h"

// As in inspect.h, through an engine that is bound to the archive's directory and name.
int archive_dump_all_pages(ar_io* io, const ar_dump_request* request);
