#pragma once

#include <gtest/gtest.h>

#include <map>
#include <string>
#include <vector>

#include "libvornik/base/big_endian.h"
#include "libvornik/trees/iterator.h"
#include "libvornik/trees/merge.h"

// The eight bytes of a number, as a key or a value.
struct Number {
  Number(uint64_t value) { store_be64(bytes, value); }
  operator lsm_kv() const { return {bytes, sizeof(bytes)}; }

  uint8_t bytes[8];
};

// Adds `key` to every byte and puts one more in front. While `key` is 0 it has none.
inline lsm_cipher AddingCipher(const uint8_t& key) {
  const auto result = [&key](size_t length) {
    return key != 0 ? static_cast<int>(length) : AR_ERR_PASSWORD_REQUIRED;
  };
  return {.overhead = [=] { return result(1); },
          .encrypt =
              [=, &key](uint8_t* to, std::span<const uint8_t> from) {
                *to++ = 0;
                for (const uint8_t byte : from) *to++ = byte + key;
                return result(from.size() + 1);
              },
          .decrypt =
              [=, &key](uint8_t* to, std::span<const uint8_t> from) {
                for (const uint8_t byte : from.subspan(1)) *to++ = byte - key;
                return result(from.size() - 1);
              }};
}

// A tree from numbers to numbers, which merges only when it is told to.
struct NumberTree : lsm {
  // What `Read` has for a deletion marker.
  static constexpr uint64_t kMarker = ~uint64_t{0};
  using Entries = std::map<uint64_t, uint64_t>;

  static lsm_params Params() { return {.name = "numbers", .id = 'T', .key_len = 8, .val_len = 8}; }

  explicit NumberTree(ar_io& engine, const lsm_params& params = Params()) : lsm(&engine, params) {
    lsm_automerge_suspend(*this);
  }

  void Add(uint64_t key, uint64_t value) {
    EXPECT_EQ(lsm_add(*this, Number(key), Number(value)), 0);
  }
  void Del(uint64_t key) { EXPECT_EQ(lsm_del(*this, Number(key)), 0); }
  // The keys from `first` up to `end`, with values that do not shrink: some 300 fill a leaf.
  void Fill(uint64_t first, uint64_t end) {
    for (uint64_t key = first; key < end; ++key) Add(key, key * 0x9E3779B97F4A7C15);
  }
  // Merges c0, and then one level after the other, down to `level`.
  void Sink(int level) {
    EXPECT_EQ(lsm_merge(*this, 0), 0);
    for (int from = 2; from < level; ++from) EXPECT_EQ(lsm_merge(*this, from), 0);
  }

  int Find(uint64_t key) {
    lsm_iter iter(*this);
    return lsm_lookup_eq(iter, Number(key));
  }
  // What one level holds.
  Entries Read(int level) {
    Entries entries;
    lsm_iter iter;
    lsm_iter_init_ex(*this, iter, level, level, false);
    int found = lsm_lookup_ge(iter, {});
    for (; found > 0; found = lsm_lookup_next(iter)) {
      entries[load_be64(iter.key.data)] = iter.key.deleted ? kMarker : load_be64(iter.value.data);
    }
    EXPECT_EQ(found, 0);
    return entries;
  }
  // The number of live entries, or the error of the walk.
  int Count(bool forward = true) {
    lsm_iter iter(*this);
    int count = 0;
    int found = forward ? lsm_lookup_ge(iter, {}) : lsm_lookup_le(iter, Number(kMarker));
    for (; found > 0; found = lsm_lookup_next(iter)) ++count;
    return found < 0 ? found : count;
  }

  std::vector<uint8_t> Save() {
    std::vector<uint8_t> superblock;
    EXPECT_EQ(lsm_flush(*this), 0);
    EXPECT_EQ(lsm_sb_create(*this, superblock), 0);
    return superblock;
  }
};
