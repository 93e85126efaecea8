// The notary map under random work. Its proofs are checked as a stranger would: with SHA-256 alone.

#include <gtest/gtest.h>

#include <map>

#include "libkiv_io/testing/co_test.h"
#include "libvornik/maps/notary_proofs.h"
#include "libvornik/testing/notary_fold.h"
#include "libvornik/trees/testing/dice.h"
#include "libvornik/trees/testing/owner.h"
#include "tests/support/temp_dir.h"

namespace {

using Bytes = std::vector<uint8_t>;

class NotaryModel {
 public:
  explicit NotaryModel(Dice& dice) : dice_(dice) {}

  // A tree of `size` additions, of whose steps `deleting` in a hundred are deletions.
  void GrowTree(uint64_t size, uint64_t deleting) {
    while (size > 0 && !testing::Test::HasFailure()) {
      const uint64_t choice = dice_.Below(100);
      if (choice < deleting) {
        Delete();
      } else if (choice < 82) {
        Add();
        --size;
      } else if (choice < 88) {
        AddReference();
      } else if (choice < 94) {
        Query();
      } else if (choice < 99 || !dice_.OneIn(3)) {
        ASSERT_EQ(lsm_notary_tree_flush(map()), 0);
      } else {
        Reload();
      }
    }
    while (dice_.OneIn(2)) Delete();
    Complete();
  }

  // Some items of completed trees, in any order and perhaps twice.
  void CopyFrom(NotaryModel& source) {
    lsm_notary_export context;
    ASSERT_EQ(lsm_notary_export_start(map(), source.map(), &context), 0);
    for (int count = 0; count < 40 && !source.items_.empty(); ++count) {
      const auto& [id, item] = *dice_.AnyOf(source.items_);
      uint64_t copy_id = 0;
      lsm_notary_side failed{};
      ASSERT_EQ(lsm_notary_copy_item(&context, id, &copy_id, &failed), 0);
      Item& copy = items_.try_emplace(copy_id, Item{item.hash, 0, item.tree}).first->second;
      ASSERT_EQ(copy.hash, item.hash) << copy_id << " is given twice";
      ++copy.references;
    }
    lsm_notary_export_finish(&context);
  }

  void CheckProofs() {
    for (const auto& [id, item] : items_) {
      SCOPED_TRACE(id);
      lsm_notary_proof* raw = nullptr;
      ASSERT_EQ(lsm_notary_item_proof_query(map(), id, &raw), 0);
      const std::unique_ptr<lsm_notary_proof> proof(raw);
      if (item.tree->root.empty()) item.tree->root = proof->root_hash;
      ASSERT_EQ(proof->leaf_hash, item.hash);
      ASSERT_EQ(proof->root_hash, item.tree->root);
      ASSERT_EQ(Fold(item.hash, proof->entries), item.tree->root);
      ASSERT_EQ(proof->transaction, item.tree->transaction);
      uint8_t status = 0;
      ASSERT_EQ(lsm_notary_item_status_query(map(), id, &status), 0);
      ASSERT_TRUE(status == item.tree->status && status == proof->status);
      longest_proof = std::max(longest_proof, proof->entries.size());
    }
  }

  void DeleteDownTo(size_t count) {
    while (items_.size() > count && !testing::Test::HasFailure()) Delete();
    ASSERT_EQ(lsm_non_empty(*map()), items_.empty() ? 0 : 1);
  }

  size_t longest_proof = 0;

 private:
  struct Tree {
    Bytes root;  // Empty until somebody has asked.
    uint8_t status = 0;
    Bytes transaction;
  };
  struct Item {
    Bytes hash;
    int references = 1;
    std::shared_ptr<Tree> tree;
  };

  lsm_notary_map* map() { return static_cast<lsm_notary_map*>(owner_.get()); }
  bool OpenTreeIsEmpty() const { return items_.empty() || items_.rbegin()->second.tree != open_; }

  Bytes AnyBytes(size_t size) {
    Bytes bytes(size);
    for (uint8_t& byte : bytes) byte = dice_.Below(256);
    return bytes;
  }
  // Often the newest, or one of the last few.
  auto AnyItem() {
    const uint64_t among = dice_.OneIn(2) ? 1 : dice_.OneIn(2) ? 12 : items_.size();
    return std::prev(items_.end(), 1 + dice_.Below(std::min<uint64_t>(among, items_.size())));
  }

  void Add() {
    const Bytes hash = AnyBytes(32);
    uint64_t id = 0;
    ASSERT_EQ(lsm_notary_item_add(map(), hash, &id), 0);
    ASSERT_TRUE(items_.empty() || id > items_.rbegin()->first) << id;
    items_[id] = {hash, 1, open_};
  }

  void AddReference() {
    if (items_.empty()) return;
    const auto item = AnyItem();
    ASSERT_EQ(lsm_notary_item_add_ref(map(), item->first), 0);
    ++item->second.references;
  }

  void Delete() {
    if (items_.empty()) return;
    const auto item = AnyItem();
    ASSERT_EQ(lsm_notary_item_del(map(), item->first), 0);
    if (--item->second.references == 0) items_.erase(item);
    ASSERT_EQ(lsm_notary_tree_empty(map()), OpenTreeIsEmpty());
  }

  void Query() {
    if (items_.empty()) return;
    const auto& [id, item] = *AnyItem();
    Bytes hash(32);
    ASSERT_EQ(lsm_notary_item_query(map(), id, hash), 0);
    ASSERT_EQ(hash, item.hash);
    uint8_t status = 0;
    ASSERT_EQ(lsm_notary_item_status_query(map(), id, &status),
              item.tree == open_ ? AR_ERR_NOT_FOUND : 0);
  }

  void Reload() {
    ASSERT_EQ(lsm_notary_tree_flush(map()), 0);
    const lsm_notary_state state = lsm_notary_map_state_save(map());
    ASSERT_EQ(owner_.Save(), 0);
    owner_.Reload();
    ASSERT_EQ(lsm_notary_map_state_load(map(), state), 0);
  }

  // The root that was given out last is what the caller has had signed: it must stay.
  void Complete() {
    if (!OpenTreeIsEmpty() && dice_.OneIn(2)) {
      open_->root.resize(32);
      ASSERT_EQ(lsm_notary_tree_root(map(), open_->root), 0);
      if (dice_.OneIn(4)) Reload();
      Bytes again(32);
      ASSERT_EQ(lsm_notary_tree_root(map(), again), 0);
      ASSERT_EQ(again, open_->root);
    }
    open_->status = dice_.Below(256);
    open_->transaction = AnyBytes(dice_.Below(50));
    ASSERT_EQ(lsm_notary_tree_complete(map(), open_->status, open_->transaction),
              OpenTreeIsEmpty() ? AR_ERR_NOT_FOUND : 0);
    open_ = std::make_shared<Tree>();
    if (dice_.OneIn(8)) Reload();
  }

  static std::unique_ptr<lsm> NewMap(ar_io* io, const lsm_params& params) {
    std::unique_ptr<lsm> map = lsm_notary_map_create(io, params);
    lsm_set_merge_thresholds(*map, 8000, 2);
    return map;
  }

  Dice& dice_;
  std::map<uint64_t, Item> items_;  // The living ones.
  std::shared_ptr<Tree> open_ = std::make_shared<Tree>();
  TestSupport::TempDir folder_;
  TreeOwner owner_{folder_.Path(), NewMap};
};

CO_TEST(NotaryMap, UnderRandomWorkEveryLivingItemFoldsToItsRoot) {
  constexpr uint64_t kSizes[] = {4, 20, 30, 80, 150};
  Dice dice;
  NotaryModel notary(dice);
  NotaryModel copies(dice);
  for (int round = 0; round < 120 && !testing::Test::HasFailure(); ++round) {
    SCOPED_TRACE(round);
    notary.GrowTree(round == 60 ? 600 : 1 + dice.Below(kSizes[round % 5]), 10 * dice.Below(5));
    notary.CheckProofs();
    if (round % 6 == 0) {
      copies.CopyFrom(notary);
      copies.GrowTree(dice.Below(20), 20);
      copies.CheckProofs();
    }
    notary.DeleteDownTo(dice.OneIn(6) ? 0 : 60);
  }
  EXPECT_GE(notary.longest_proof, 9u);  // Three for each level.
  notary.DeleteDownTo(0);
  copies.DeleteDownTo(0);
}

}  // namespace
