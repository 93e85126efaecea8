// The check of a whole tree.
#pragma once

#include "libvornik/packing/filter_record.h"
#include "libvornik/trees/lsm.h"

// Reads every node and filter of every level from the storage, past the cache. The nodes must parse
// and ascend, directories must name their children's last keys, a level must have its stated count
// and size, and its filter every key. Each finding is logged, and the walk goes on with the next
// level. Gives the first failure of I/O or of the key, else AR_ERR_CORRUPTED after a finding.
//
// The pages of the nodes and filters are added to `pages`. All of them must have been written, and
// the tree does not change meanwhile.
int lsm_validate(lsm& tree, lsm_nodes& pages);
