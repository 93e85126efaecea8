// The way into every change of an item: what can refuse it, and the transaction that it runs in.
//
//     ar_item_change change(item, [&] { return kiv_format("archive_item_x(...)", ...); });
//     if (const int refusal = change.start(); refusal < 0) return refusal;
//     if (something_else_is_wrong) return AR_ERR_INVALID_PARAMS;
//     return change.finish(change_the_maps());
//
// Leaving without `finish` is a refusal too: it marks nothing and sets no write error.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>

#include "libvornik/archive/state/named_locks.h"
#include "libvornik/archive/state/transactions.h"
#include "libvornik/item.h"

class ar_item_change {
 public:
  // Gives the call as the log shows it; asked only if a line is written.
  using call_text = std::function<std::string()>;

  // A change of names in the current slice, or of an open record. Both trace the call.
  ar_item_change(archive* ar, call_text call);
  ar_item_change(ar_item* item, call_text call, int trace_level = 8);

  // Tests the slice and passes the write admission. Names are locked, and the throttle is waited
  // for, between this and `begin`.
  int admit() const;
  // Starts the transaction, takes a record's link lock, and tests the slice again: it may have been
  // finished during any wait so far.
  int begin();
  int start();

  // End the transaction, in which a failure becomes the write error, and give `result` back.
  int finish(int result) { return transaction_->finish(result); }

  // Logs the call with this after it, and gives `code`.
  int refuse(int code, const std::string& reason) const;

 private:
  int test_slice() const;

  archive* const ar_;
  ar_item* const item_ = nullptr;
  const uint32_t slice_id_;
  const call_text call_;
  std::optional<ar_transaction> transaction_;
  std::optional<ar_lock> link_;
};
