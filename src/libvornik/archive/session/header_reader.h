// Taking an archive's state out of the header that the search has found.
#pragma once

#include "libvornik/archive/session/search.h"

// Checks the header against its commit page, makes and loads the maps, and settles what a crash has
// left behind the commit: a reader ignores it, a writer removes it or enters it as unused. Nothing
// is changed before the whole header was accepted. A writer's sequences are then those of the next
// commit.
int archive_hdr_read(archive* ar, const ar_found_header& header);
