// The version that a name shows, held still while a call works with it, and its way into the
// current slice. The caller holds the name's lock.
#pragma once

#include <cstdint>
#include <optional>

#include "libvornik/archive/state/named_locks.h"
#include "libvornik/item.h"

class ar_held_version {
 public:
  explicit ar_held_version(archive* ar) : ar_(ar) {}

  // 1 with the version's link lock taken; 0 if the slice does not show the name; AR_ERR_EXISTS if
  // it shows another spelling of it.
  int look_up(ar_name name, uint32_t slice_id = AR_LATEST_SLICE);
  // Gives a new item its data id and its empty main stream, and takes the lock.
  void create(ar_name name);

  // Under the name that was asked for, with all that an open record knows.
  ar_item_info info;

  bool is_current() const;
  // The version's record, if it is open.
  ar_item* record() const;
  // What changes are made to: the record's value if there is one.
  ar_item_info& value();

  // How an older version stands to what later slices did with its data ids.
  enum fate : int {
    ALONE,     // Nothing changed, and the current slice has no name for them.
    JOINS,     // Nothing changed. `info` is now the value that the current slice has for them.
    DIVERGED,  // Under these data ids the current slice would read something else.
  };
  // A `fate` or an error. Changes no map.
  int compare_with_current_slice();

  // Enters a copy of `info` into the current slice, and holds that instead.
  int duplicate();

 private:
  void lock();
  int has_later_data() const;

  archive* const ar_;
  std::optional<ar_lock> link_;
};
