#include "libvornik/archive/state/named_locks.h"

#include <functional>

ar_lock::ar_lock(ar_lock_table& table, std::string_view key)
    : key_(key), chain_(&table.chains_[std::hash<std::string_view>()(key) % table.chains_.size()]) {
  bool taken = false;
  ar_lock** end = chain_;
  for (; *end != nullptr; end = &(*end)->next_) taken = taken || (*end)->key_ == key_;
  *end = this;
  if (taken) kiv_co_event_wait(turn_);
}

ar_lock::ar_lock(ar_lock_table& table, uint64_t id)
    : ar_lock(table, std::string_view(reinterpret_cast<const char*>(&id), sizeof id)) {}

void ar_lock::release() {
  if (chain_ == nullptr) return;
  ar_lock** link = chain_;
  while (*link != this) link = &(*link)->next_;
  *link = next_;
  chain_ = nullptr;

  ar_lock* heir = next_;
  while (heir != nullptr && heir->key_ != key_) heir = heir->next_;
  if (heir != nullptr) kiv_co_event_signal(heir->turn_);
}
