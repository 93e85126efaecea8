// What an archive should show, in plain maps, and the comparison with what it does show. The model
// knows nothing of entries, extents or segments: each slice is a whole picture.
#pragma once

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "libvornik/archive/testing/open_item.h"
#include "libvornik/item_list.h"
#include "libvornik/notary.h"
#include "libvornik/testing/notary_fold.h"

namespace ArchiveModel {

using Hash = std::vector<uint8_t>;
// By an item's hash, once its tree is complete.
using NotaryRoots = std::map<Hash, Hash>;

// Linked names point at the same one.
struct Version {
  uint32_t slice_id = 0;
  uint8_t type = 0;
  bool completed = false;
  std::map<uint8_t, std::string> streams{{0, ""}};
  std::string user_value;
  Hash hash;  // Empty unless it is notarised.

  // Whether a name joins its fellows may depend on what the archive has stored, so it is told by
  // the archive's data id. It must join those whose last edit is its own.
  uint64_t data_id = 0;
  uint64_t last_edit = 0;
};
using VersionPtr = std::shared_ptr<Version>;
using Picture = std::map<std::string, VersionPtr>;

struct Slice {
  ar_slice record;
  Picture shown;
  // Of the slice that was the last of the chain when this one began.
  Picture before;
  Picture complete_before;

  Picture Complete() const {
    Picture complete = shown;
    std::erase_if(complete, [](const auto& entry) { return !entry.second->completed; });
    return complete;
  }

  Picture LastComplete() const {
    Picture complete = Complete();
    for (const auto& [name, version] : complete_before) {
      if (shown.contains(name)) complete.emplace(name, version);
    }
    return complete;
  }
};

inline VersionPtr Find(const Picture& picture, const std::string& name) {
  const auto found = picture.find(name);
  return found == picture.end() ? nullptr : found->second;
}

inline std::size_t NamesOf(const Picture& picture, const VersionPtr& version) {
  return std::count_if(picture.begin(), picture.end(),
                       [&](const auto& entry) { return entry.second == version; });
}

inline testing::AssertionResult SameBytes(std::string_view read, std::string_view expected) {
  if (read == expected) return testing::AssertionSuccess();
  const auto at = std::mismatch(read.begin(), read.end(), expected.begin(), expected.end()).first;
  return testing::AssertionFailure()
         << read.size() << " bytes for " << expected.size() << ", differing from "
         << at - read.begin() << (read.size() < 60 ? ": " + std::string(read) : "");
}

inline void ExpectNotarisation(archive* ar, const ar_item_info& info, const Hash& hash,
                               const NotaryRoots& roots) {
  ASSERT_EQ(info.notary_id != 0, !hash.empty());
  if (hash.empty()) return;
  Hash stored(hash.size());
  ASSERT_EQ(archive_notary_item_query(ar, &info, stored), 0);
  EXPECT_EQ(stored, hash);
  lsm_notary_proof* proof = nullptr;
  const int result = archive_notary_proof_query(ar, &info, &proof);
  EXPECT_EQ(result, roots.contains(hash) ? 0 : AR_ERR_NOT_FOUND);
  if (result == 0 && roots.contains(hash)) {
    EXPECT_EQ(proof->leaf_hash, hash);
    EXPECT_EQ(Fold(proof->leaf_hash, proof->entries), roots.at(hash));
  }
  archive_notary_proof_free(proof);
}

inline void ExpectVersion(archive* ar, const ar_item_info& info, const Version& version,
                          const NotaryRoots& roots) {
  SCOPED_TRACE("item " + info.name);
  EXPECT_EQ(info.type, version.type);
  EXPECT_EQ(info.completed, version.completed);
  EXPECT_TRUE(SameBytes(info.user_value, version.user_value));
  EXPECT_EQ(info.size, version.streams.at(0).size());
  ExpectNotarisation(ar, info, version.hash, roots);
  ASSERT_EQ(info.streams.size(), version.streams.size());
  for (const auto& [id, bytes] : version.streams) {
    ASSERT_TRUE(info.streams.contains(id));
    EXPECT_EQ(info.streams.at(id).size, bytes.size()) << "stream " << +id;
  }
  ar_item* item = archive_item_open_by_info(ar, &info);
  ASSERT_NE(item, nullptr);
  for (const auto& [id, bytes] : version.streams) {
    const std::string read = OpenStream(item, OpenStream::kRead, id).ReadAll();
    EXPECT_TRUE(SameBytes(read, bytes)) << "stream " << +id;
  }
  EXPECT_EQ(archive_item_close(item), 0);
}

// Fails unless the list gives exactly the names of `expected`.
inline std::vector<ar_item_info> Listed(archive* ar, ar_item_list list, const Picture& expected) {
  std::vector<ar_item_info> items;
  std::vector<std::string> names;
  int found = ar_item_list_start(ar, &list);
  for (; found > 0; found = ar_item_list_next(&list)) {
    names.push_back(list.item.name);
    if (expected.contains(list.item.name)) items.push_back(list.item);
  }
  ar_item_list_release(&list);
  EXPECT_EQ(found, 0);
  std::sort(names.begin(), names.end());
  std::vector<std::string> expected_names;
  for (const auto& entry : expected) expected_names.push_back(entry.first);
  EXPECT_EQ(names, expected_names);
  return items;
}

// For a slice whose open items have nothing that listings do not show yet. A copy has neither the
// links nor the older versions of its original.
enum Kind { kOriginal, kCopy };
inline void ExpectSlice(archive* ar, const Slice& slice, const NotaryRoots& roots, Kind kind) {
  const uint32_t id = slice.record.id;
  SCOPED_TRACE((kind == kCopy ? "the target's slice " : "slice ") + std::to_string(id));
  Listed(ar, {.slice_id = id}, slice.Complete());
  for (const auto& info : Listed(ar, {.slice_id = id, .show_incomplete = true}, slice.shown)) {
    const VersionPtr& version = slice.shown.at(info.name);
    ExpectVersion(ar, info, *version, roots);
    if (kind == kCopy) continue;
    EXPECT_EQ(info.slice_id, version->slice_id) << info.name;
    EXPECT_TRUE(info.linked || NamesOf(slice.shown, version) == 1) << info.name;
  }
  if (kind == kCopy) return;
  SCOPED_TRACE("as last complete versions");
  const Picture last = slice.LastComplete();
  for (const auto& info : Listed(ar, {.slice_id = id, .show_last_complete_version = true}, last)) {
    const VersionPtr& version = last.at(info.name);
    EXPECT_EQ(info.slice_id, version->slice_id) << info.name;
    if (version != slice.shown.at(info.name)) ExpectVersion(ar, info, *version, roots);
  }
}

inline void ExpectSlices(archive* ar, const std::vector<Slice>& slices, const NotaryRoots& roots,
                         Kind kind) {
  EXPECT_EQ(archive_get_slice_cnt(ar), slices.size());
  ar_slice_list list;
  int found = ar_slice_list_start(ar, &list);
  for (const Slice& slice : slices) {
    EXPECT_EQ(found, 1);
    if (found != 1) break;
    const auto key = [](const ar_slice& record) {
      return std::tuple(record.id, record.base_id, record.uuid, record.type, record.unfinished);
    };
    EXPECT_EQ(key(list.slice), key(slice.record));
    ExpectSlice(ar, slice, roots, kind);
    found = ar_slice_list_next(&list);
  }
  EXPECT_EQ(found, 0);
  ar_slice_list_release(&list);
}

}  // namespace ArchiveModel
