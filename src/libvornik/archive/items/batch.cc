#include <algorithm>
#include <utility>

#include "libkiv_io/bug.h"
#include "libvornik/item.h"

ar_item_batch* archive_item_batch_create(uint32_t capacity) {
  auto* batch = new ar_item_batch{.capacity = capacity};
  batch->items.reserve(capacity);  // Pointers to its items last.
  return batch;
}

void archive_item_batch_destroy(ar_item_batch* batch) { delete batch; }

int archive_item_batch_add(ar_item_batch* batch, ar_item_info* info) {
  if (batch->items.size() >= batch->capacity) return 0;
  ar_streams_info streams = std::exchange(info->streams, {});
  ar_user_value user_value = std::exchange(info->user_value, {});
  ar_item_info& added = batch->items.emplace_back(*info);
  added.streams = std::move(streams);
  added.user_value = std::move(user_value);
  return 1;
}

uint32_t archive_item_batch_add_init(ar_item_batch* batch, uint32_t count) {
  const uint32_t added = std::min(count, batch->capacity - archive_item_batch_size(batch));
  batch->items.resize(batch->items.size() + added);
  return added;
}

uint32_t archive_item_batch_capacity(const ar_item_batch* batch) { return batch->capacity; }

uint32_t archive_item_batch_size(const ar_item_batch* batch) {
  return static_cast<uint32_t>(batch->items.size());
}

ar_item_info* archive_item_batch_item(ar_item_batch* batch, uint32_t index) {
  KIV_ASSERT(index < batch->items.size());
  return &batch->items[index];
}

void archive_item_batch_cleanup(ar_item_batch* batch) { batch->items.clear(); }
