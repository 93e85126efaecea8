// Versions of items as the name map and the hard-link map hold them. A version is a name's entry in
// one slice; all names that a slice has for one data id carry the same value.
//
// Nothing here takes a name's lock, opens an item or passes the write admission. Whatever changes
// a map runs inside the caller's transaction.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

#include "libvornik/archive/record.h"
#include "libvornik/archive/slices/slices.h"
#include "libvornik/item.h"

// 0 if no slice is open.
inline uint32_t ar_current_slice_id(archive* ar) { return ar->slices->current().id; }

// The record that tells what a slice id, or AR_LATEST_SLICE, shows. AR_ERR_NOT_FOUND for an id that
// no slice has: of a removed one, the entries that it has left behind are only part of a backup.
int ar_resolve_slice(archive* ar, uint32_t slice_id, ar_slice* slice);
// For whoever has resolved a slice in `epoch` and read its entries since: gives `found`, unless a
// removal has overtaken the reading. Then what was found is not what the slice has shown.
int ar_unless_removed(archive* ar, uint32_t slice_id, uint64_t epoch, int found);

// Both may find another spelling of the name under path order; `info->name` tells.

// 1 and what the slice shows under the name, 0 if nothing, AR_ERR_NOT_FOUND if there is no
// such slice.
int ar_item_query(archive* ar, ar_name name, uint32_t slice_id, ar_item_info* info);
// 1 and the name's newest entry in the slices [lowest, highest]; 0 if there is none or that is a
// deletion.
int ar_item_query_range(archive* ar, ar_name name, uint32_t lowest, uint32_t highest,
                        ar_item_info* info);
// 1 and the newest slice up to `highest` that has a name for the data id; 0, and slice 0, if none.
int ar_item_lookup_slice_id(archive* ar, uint64_t data_id, uint32_t highest, uint32_t* slice_id);
// The names that exactly this slice has for the data id, up to `most` of them.
int ar_item_names(archive* ar, uint64_t data_id, uint32_t slice_id, std::vector<std::string>* names,
                  std::size_t most = SIZE_MAX);
// 1 and the value that the current slice has for the data id, the open record's if there is one,
// under any of its names; 0 if it has none. The caller holds the link lock.
int ar_item_current_value(archive* ar, uint64_t data_id, ar_item_info* info);

// Writes the value to one name, which has its hard link.
int ar_item_write_entry(archive* ar, const ar_item_info& info, ar_name name);
// Writes the value to all names that the current slice has for its data id, and sets its `linked`
// if those are several. The caller holds the link lock if anybody else can know the data id.
int ar_item_update_links(archive* ar, ar_item_info* info);

// Gives one more name to `info`, the value that its data id has, or is to have, in the current
// slice: both map entries, the linked flags, and with the first name the notary reference. The
// slice has no live entry of that name yet. The same lock is needed.
int ar_item_add_name(archive* ar, ar_item_info* info, ar_name name);
// The same for a data id that is known to have no name in the current slice.
int ar_item_add_first_name(archive* ar, const ar_item_info& info, ar_name name);

// Copies a version of a finished slice into the current one under new data ids, which share its
// segments, and enters it under `info->name`. Afterwards `info` is the copy.
int ar_duplicate_item(archive* ar, ar_item_info* info);

// Takes an entry out of both maps, so that older versions show again. Leaves data and notary alone.
int archive_item_rm_name(archive* ar, ar_name name, uint32_t slice_id, uint64_t data_id);

// AR_ERR_CORRUPTED if the latest slice does not show the name.
int ar_item_set_has_links_flag(archive* ar, ar_name name);
