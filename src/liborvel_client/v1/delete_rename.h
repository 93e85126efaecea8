// Deleting and renaming. Neither can simply be repeated: if the answer to an attempt is lost, the
// next one finds the file gone. Only then does a missing file count as success.
#pragma once

#include "liborvel_client/v1/names.h"

int orvel_v1_file_delete(orvel_client& client, const v1_file_name& name);

int orvel_v1_file_rename(orvel_client& client, const v1_file_name& from, const v1_file_name& to);
