// Listing an archive's items, the versions of a name, and the names of one item.
//
// Set a list's inputs and start it. `_start` and `_next` give 1 with the next entry in `item`, 0 at
// the end, or an archive code. A list that is given up before that is released, in a coroutine,
// before the archive is closed; releasing any other does no harm. What others change meanwhile may
// or may not be seen. item.h says where these functions run.
#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "libvornik/item.h"
#include "platform/export.h"

// Where a list stands.
struct ar_list_position;

// The names that one slice shows, in the archive's name order; by default only complete items. A
// slice that is not there is AR_ERR_NOT_FOUND, also if it is removed while the list runs.
struct ar_item_list {
  ar_item_info item;

  std::string start_name;   // Begins with `parent_name`, or is empty.
  std::string parent_name;  // For the two listings of children: empty, or ends with '/'.
  uint32_t slice_id = AR_LATEST_SLICE;
  uint32_t start_slice_id = 0;
  // Only what the slices from `start_slice_id` to `slice_id`, both of one chain and given by
  // number, have changed; deleted and incomplete items too.
  bool show_changes = false;
  // With their last content and the slice that deleted them.
  bool show_deleted = false;
  bool show_incomplete = false;
  // All below `parent_name`, or one level only. Both need path order.
  bool show_children = false;
  bool show_direct_children = false;
  // In place of an incomplete version; excludes `show_incomplete`.
  bool show_last_complete_version = false;

  archive* ar = nullptr;
  std::shared_ptr<ar_list_position> position;
};

TRELVIK_EXPORT int ar_item_list_start(archive* ar, ar_item_list* list);
TRELVIK_EXPORT int ar_item_list_next(ar_item_list* list);
TRELVIK_EXPORT void ar_item_list_release(ar_item_list* list);

// The stored versions of one name in all chains, newest first.
struct ar_item_versions_list {
  ar_item_info item;

  std::string name;       // Not empty.
  uint32_t slice_id = 0;  // The newest slice to look at; 0 for all.
  bool show_deleted = false;
  bool show_incomplete = false;

  archive* ar = nullptr;
  std::shared_ptr<ar_list_position> position;
};

TRELVIK_EXPORT int ar_item_list_versions_start(archive* ar, ar_item_versions_list* list);
TRELVIK_EXPORT int ar_item_list_versions_next(ar_item_versions_list* list);
TRELVIK_EXPORT void ar_item_list_versions_release(ar_item_versions_list* list);

// The names under which a slice shows a version with this main data id, newest version first.
struct ar_item_link_list {
  ar_item_info item;

  archive* ar = nullptr;
  uint64_t data_id = 0;
  uint32_t slice_id = 0;
  std::shared_ptr<ar_list_position> position;
};

TRELVIK_EXPORT int ar_item_link_list_start(archive* ar, uint64_t data_id, uint32_t slice_id,
                                           ar_item_link_list* list);
TRELVIK_EXPORT int ar_item_link_list_next(ar_item_link_list* list);
TRELVIK_EXPORT void ar_item_link_list_release(ar_item_link_list* list);

// 1 if the slice shows a complete item of this name, 0 if not.
TRELVIK_EXPORT int archive_item_exists(archive* ar, ar_name name, uint32_t slice_id);
// Finds the newest version that the slices from `first` to `last` wrote and that one of them
// shows, and gives the first slice that does. AR_ERR_NOT_FOUND if there is none.
TRELVIK_EXPORT int archive_item_query_slice_range(archive* ar, ar_name name, uint32_t first,
                                                  uint32_t last, uint32_t* slice_id);
// 1 if a slice from `lowest_slice_id` to `slice_id` has written a name for the data id, 0 if not.
TRELVIK_EXPORT int archive_item_has_links(archive* ar, uint64_t data_id, uint32_t lowest_slice_id,
                                          uint32_t slice_id);
// A name that exactly this slice has written for the data id, or AR_ERR_NOT_FOUND.
TRELVIK_EXPORT int archive_item_query_name_by_item_id(archive* ar, uint64_t data_id,
                                                      uint32_t slice_id, std::string* name);
