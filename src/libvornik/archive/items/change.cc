#include "libvornik/archive/items/change.h"

#include "libkiv_io/format.h"
#include "libvornik/archive/items/items.h"
#include "libvornik/archive/items/logging.h"
#include "libvornik/archive/items/record.h"
#include "libvornik/archive/items/versions.h"
#include "libvornik/archive/state/admission.h"

ar_item_change::ar_item_change(archive* ar, call_text call)
    : ar_(ar), slice_id_(ar_current_slice_id(ar)), call_(std::move(call)) {
  ar_item_log(KIV_LOG_TRACE, ar_, "%s", call_().c_str());
}

ar_item_change::ar_item_change(ar_item* item, call_text call, int trace_level)
    : ar_(item->ar), item_(item), slice_id_(item->info.slice_id), call_(std::move(call)) {
  ar_item_log(trace_level, ar_, "%s", call_().c_str());
}

int ar_item_change::admit() const {
  const int refusal = test_slice();
  return refusal < 0 ? refusal : archive_check_write_allowed(ar_);
}

int ar_item_change::begin() {
  transaction_.emplace(ar_);
  if (item_ != nullptr) link_.emplace(ar_->locks->links, item_->main().info.data_id);
  const int refusal = test_slice();
  return refusal < 0 ? refusal : archive_get_write_error(ar_);
}

int ar_item_change::start() {
  const int refusal = admit();
  return refusal < 0 ? refusal : begin();
}

int ar_item_change::refuse(int code, const std::string& reason) const {
  ar_item_log(KIV_LOG_ERROR, ar_, "%s%s", call_().c_str(), reason.c_str());
  return code;
}

int ar_item_change::test_slice() const {
  const uint32_t current = ar_current_slice_id(ar_);
  if (item_ == nullptr && (current == 0 || current != slice_id_)) {
    return refuse(
        AR_ERR_NOT_CURRENT_SLICE,
        ": no pending slice that is being written, create slice before adding items to it");
  }
  if (current != slice_id_) {
    return refuse(AR_ERR_NOT_CURRENT_SLICE,
                  kiv_format(", cur_slice=%u: slice has changed since item open", current));
  }
  if (item_ != nullptr && item_->gone) return refuse(AR_ERR_NOT_FOUND, ": item was deleted");
  if (ar_->items->changes_barred()) {
    return refuse(AR_ERR_INVALID_PARAMS, ": a slice is being started, cleaned or removed");
  }
  return 0;
}
