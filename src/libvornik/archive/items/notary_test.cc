#include "libvornik/notary.h"

#include "libvornik/archive/state/maps.h"
#include "libvornik/archive/testing/items.h"
#include "libvornik/archive/testing/open_item.h"
#include "libvornik/maps/notary_map.h"

namespace {

using Hash = std::vector<uint8_t>;

int Notarise(archive* ar, ar_name name, const Hash& hash) {
  return archive_notary_item_add(OpenItem(ar, name, AR_LATEST_SLICE), hash);
}

// Of the open tree's newest leaf, without the one that it has for being the newest.
uint32_t References(archive* ar) { return ar->maps->notary->drafts.at(0).node.refs - 1; }

CO_TEST(ItemNotary, AnItemHasAProofOnceItsTreeIsComplete) {
  ArchiveWithSlice ar;
  const Hash hash(32, 0xA1);
  const Hash witness{1, 2, 3};
  Hash root(32);
  ASSERT_EQ(Put(ar, "a", "x"), 0);
  ASSERT_EQ(Put(ar, "plain", "y"), 0);
  EXPECT_EQ(archive_notary_tree_root(ar, root), AR_ERR_NOT_FOUND);
  EXPECT_EQ(archive_notary_tree_complete(ar, 7, witness), AR_ERR_NOT_FOUND);
  EXPECT_EQ(Notarise(ar, "a", Hash(20)), AR_ERR_INVALID_PARAMS);
  EXPECT_EQ(Notarise(ar, "a", hash), 0);
  EXPECT_EQ(Notarise(ar, "a", hash), 0);
  EXPECT_EQ(Notarise(ar, "a", Hash(32, 0xB2)), AR_ERR_INVALID_PARAMS);
  ASSERT_EQ(archive_slice_finish(ar), 0);
  EXPECT_EQ(Notarise(ar, "plain", hash), AR_ERR_INVALID_PARAMS);

  const ar_item_info info = InfoOf(ar, "a");
  lsm_notary_proof* proof = nullptr;
  EXPECT_EQ(archive_notary_proof_query(ar, &info, &proof), AR_ERR_NOT_FOUND);
  ASSERT_EQ(archive_commit(ar), 0);
  ASSERT_EQ(archive_notary_tree_root(ar, root), 0);
  ASSERT_EQ(archive_notary_tree_complete(ar, 7, witness), 0);
  ar.Reopen(AR_MODE_READONLY);

  ASSERT_EQ(archive_notary_proof_query(ar, &info, &proof), 0);
  EXPECT_EQ(std::tie(proof->leaf_hash, proof->root_hash, proof->transaction),
            std::tie(hash, std::as_const(root), witness));
  archive_notary_proof_free(proof);
  uint8_t status = 0;
  Hash stored(32);
  EXPECT_EQ(archive_notary_item_status_query(ar, &info, &status), 0);
  EXPECT_EQ(archive_notary_item_query(ar, &info, stored), 0);
  EXPECT_EQ(std::pair(status, stored), std::pair(uint8_t{7}, hash));
  const ar_item_info plain = InfoOf(ar, "plain");
  EXPECT_EQ(archive_notary_item_query(ar, &plain, stored), AR_ERR_NOT_FOUND);
}

CO_TEST(ItemNotary, ThereIsOneReferenceForEachDataIdAndSlice) {
  ArchiveWithSlice ar;
  ASSERT_EQ(Put(ar, "a", "x"), 0);
  ASSERT_EQ(Notarise(ar, "a", Hash(32)), 0);
  ASSERT_EQ(archive_item_link(ar, "b", "a"), 0);
  NextSlice(ar);
  EXPECT_EQ(References(ar), 1);

  ASSERT_EQ(archive_item_link(ar, "c", "a"), 0);
  ASSERT_EQ(archive_item_link(ar, "d", "a"), 0);
  ASSERT_EQ(archive_item_rename(ar, "e", "b"), 0);
  ASSERT_EQ(archive_item_rename(ar, "f", "e"), 0);
  ASSERT_EQ(archive_item_del(ar, "c", false), 0);
  EXPECT_EQ(References(ar), 2);
  ASSERT_EQ(archive_item_undo(OpenItem(ar, "d", 2).Release()), 0);
  EXPECT_EQ(References(ar), 1);

  // Writing takes the item out, under all its names; a copy of the older version is in again.
  ASSERT_EQ(archive_item_link(ar, "c", "a"), 0);
  Patch(ar, "c", 0, "y");
  EXPECT_EQ(References(ar), 1);
  EXPECT_EQ(InfoOf(ar, "c").notary_id, 0);
  ASSERT_EQ(archive_item_rename(ar, "g", "a"), 0);
  EXPECT_EQ(References(ar), 2);
  ASSERT_EQ(archive_item_del(ar, "g", false), 0);
  EXPECT_EQ(References(ar), 1);
}

}  // namespace
