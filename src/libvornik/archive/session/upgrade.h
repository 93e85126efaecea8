// Archives of older versions: read as they are, and brought up to date before their first change.
#pragma once

#include "libvornik/archive/record.h"

// After the header is read. AR_ERR_READ_ONLY for a writer that would need an upgrade and may not.
int archive_open_compat(archive* ar);

// Runs the upgrade that is pending, if one is, and commits it. Outside any transaction.
int archive_format_upgrade(archive* ar);
