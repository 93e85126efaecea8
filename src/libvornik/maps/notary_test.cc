#include <gmock/gmock.h>
#include <openssl/sha.h>

#include <map>
#include <mutex>

#include "libkiv_io/testing/co_test.h"
#include "libvornik/base/hex.h"
#include "libvornik/maps/notary_map.h"
#include "libvornik/maps/notary_proofs.h"
#include "libvornik/trees/merge.h"
#include "libvornik/trees/testing/number_tree.h"
#include "libvornik/trees/testing/owner.h"
#include "tests/support/command.h"
#include "tests/support/temp_dir.h"

namespace {

using Bytes = std::vector<uint8_t>;

Bytes Sha256(const Bytes& bytes) {
  Bytes hash(32);
  SHA256(bytes.data(), bytes.size(), hash.data());
  return hash;
}

Bytes Pair(Bytes a, Bytes b) {
  if (b < a) a.swap(b);
  a.insert(a.end(), b.begin(), b.end());
  return Sha256(a);
}

// A notary map, and the hashes of its living items.
class Notary {
 public:
  lsm_notary_map* get() { return static_cast<lsm_notary_map*>(owner_.get()); }

  // Gives the id of the last.
  uint64_t Add(int count = 1) {
    uint64_t id = 0;
    while (count-- > 0) {
      last_hash_ = Sha256(last_hash_);
      EXPECT_EQ(lsm_notary_item_add(get(), last_hash_, &id), 0);
      EXPECT_TRUE(items.emplace(id, last_hash_).second) << id;
    }
    return id;
  }
  void Del(uint64_t id) {
    EXPECT_EQ(lsm_notary_item_del(get(), id), 0);
    items.erase(id);
  }
  void DelAll() {
    while (!items.empty()) Del(items.begin()->first);
    EXPECT_EQ(lsm_non_empty(*get()), 0);
  }
  void Complete(uint8_t status = 1, const Bytes& transaction = {}) {
    EXPECT_EQ(lsm_notary_tree_complete(get(), status, transaction), 0);
  }
  Bytes Root() {
    Bytes hash(32);
    EXPECT_EQ(lsm_notary_tree_root(get(), hash), 0);
    return hash;
  }
  void Reload() {
    ASSERT_EQ(lsm_notary_tree_flush(get()), 0);
    const lsm_notary_state state = lsm_notary_map_state_save(get());
    ASSERT_EQ(owner_.Save(), 0);
    owner_.Reload();
    ASSERT_EQ(lsm_notary_map_state_load(get(), state), 0);
  }

  int Prove(uint64_t id, lsm_notary_proof* copy = nullptr) {
    lsm_notary_proof* proof = nullptr;
    const int result = lsm_notary_item_proof_query(get(), id, &proof);
    if (result == 0 && copy != nullptr) *copy = *proof;
    lsm_notary_proof_free(proof);
    return result;
  }
  lsm_notary_proof Proof(uint64_t id) {
    lsm_notary_proof proof;
    EXPECT_EQ(Prove(id, &proof), 0) << id;
    return proof;
  }
  void CheckProofs() {
    for (auto [id, hash] : items) {
      const lsm_notary_proof proof = Proof(id);
      ASSERT_EQ(proof.leaf_hash, hash) << id;
      for (const Bytes& entry : proof.entries) hash = Pair(hash, entry);
      ASSERT_EQ(hash, proof.root_hash) << id;
    }
  }
  // The status, or the error.
  int Status(uint64_t id) {
    uint8_t status = 0;
    const int result = lsm_notary_item_status_query(get(), id, &status);
    return result < 0 ? result : status;
  }

  Bytes Stored(uint64_t node) {
    lsm_iter iter(*get());
    EXPECT_EQ(lsm_lookup_eq(iter, Number(node)), 1);
    return {iter.value.data, iter.value.data + iter.value.len};
  }
  void Store(uint64_t node, const Bytes& value) {
    EXPECT_EQ(lsm_add(*get(), Number(node), lsm_kv(value)), 0);
  }

  std::map<uint64_t, Bytes> items;
  std::vector<int> write_errors;

 private:
  Bytes last_hash_;
  TestSupport::TempDir folder_;
  TreeOwner owner_{folder_.Path(), [this](ar_io* io, const lsm_params& params) {
                     return lsm_notary_map_create(
                         io, params, [this](int error) { write_errors.push_back(error); });
                   }};
};

std::string Hex(const Bytes& bytes, size_t from, size_t count) {
  return hex_encode(std::span(bytes).subspan(from, count));
}

CO_TEST(NotaryMap, StoresItsFirstItemInARoot) {
  Notary notary;
  EXPECT_EQ(lsm_notary_map_state_save(notary.get()), (lsm_notary_state{2, 2, 1, 7}));
  EXPECT_EQ(notary.Add(), 8u);
  const Bytes root = notary.Root();
  EXPECT_EQ(lsm_notary_map_state_save(notary.get()), (lsm_notary_state{2, 2, 0, 8}));
  const Bytes value = notary.Stored(8);
  ASSERT_EQ(value.size(), 322u);
  EXPECT_EQ(Hex(value, 0, 44), "000000000000000000000002" + hex_encode(notary.items[8]));
  EXPECT_NE(Hex(value, 236, 32), std::string(64, '0'));
  EXPECT_EQ(Hex(value, 268, 54), "01000000000000000000000000080000000000000008" + hex_encode(root));
}

CO_TEST(NotaryMap, GrowsANewRootAboveAFullOne) {
  Notary notary;
  EXPECT_EQ(notary.Add(8), 15u);
  const auto pair = [&](uint64_t id) { return Pair(notary.items[id], notary.items[id + 1]); };
  EXPECT_EQ(notary.Root(), Pair(Pair(pair(8), pair(10)), Pair(pair(12), pair(14))));
  EXPECT_EQ(notary.Add(), 24u);
  EXPECT_EQ(notary.Add(55), 79u);
  EXPECT_EQ(notary.Add(), 96u);

  const Bytes root = notary.Root();
  notary.Reload();
  EXPECT_EQ(notary.Root(), root);
  const std::pair<uint64_t, uint64_t> parents[] = {{8, 16}, {24, 17}, {16, 80}, {88, 81}, {96, 88}};
  for (const auto& [node, parent] : parents) {
    EXPECT_EQ(load_be64(notary.Stored(node).data()), parent);
    EXPECT_EQ(notary.Stored(node).size(), 268u);
  }
  EXPECT_EQ(notary.Add(), 97u);
  for (const auto& [id, hash] : notary.items) {
    Bytes found(32);
    EXPECT_EQ(lsm_notary_item_query(notary.get(), id, found), 0);
    EXPECT_EQ(found, hash);
  }
}

CO_TEST(NotaryMap, ItemsOfCompletedTreesHaveProofsAndAStatus) {
  Notary notary;
  notary.Add(3);
  EXPECT_EQ(notary.Prove(8), AR_ERR_NOT_FOUND);
  EXPECT_EQ(notary.Status(8), AR_ERR_NOT_FOUND);
  EXPECT_EQ(notary.Prove(0), AR_ERR_INVALID_PARAMS);
  const Bytes root = notary.Root();
  EXPECT_EQ(lsm_notary_tree_complete(notary.get(), 5, Bytes(32768 - 321)), AR_ERR_INVALID_PARAMS);
  const Bytes longest(32768 - 322, 't');
  notary.Complete(5, longest);

  EXPECT_EQ(notary.Add(), 16u);
  const uint64_t last = notary.Add(70);
  notary.Complete(6);
  notary.Reload();
  notary.CheckProofs();
  const lsm_notary_proof proof = notary.Proof(10);
  EXPECT_EQ(proof.root_hash, root);
  EXPECT_EQ(proof.entries.size(), 3u);
  EXPECT_EQ(proof.status, 5);
  EXPECT_TRUE(proof.transaction == longest);
  EXPECT_EQ(notary.Proof(last).entries.size(), 9u);
  for (const auto& [id, hash] : notary.items) EXPECT_EQ(notary.Status(id), id < 16 ? 5 : 6);
  notary.DelAll();
}

CO_TEST(NotaryMap, ProofsHoldWhenTheNewestItemsAreDeleted) {
  // So many are added, the last so many deleted, and so many added again.
  const std::array<int, 3> cases[] = {{17, 1, 0}, {16, 8, 1}, {65, 1, 0}, {72, 8, 9}, {137, 9, 0}};
  for (const auto& [added, deleted, added_again] : cases) {
    SCOPED_TRACE(added);
    Notary notary;
    notary.Add(added);
    for (int i = 0; i < deleted; ++i) notary.Del(notary.items.rbegin()->first);
    notary.Add(added_again);
    notary.Complete();
    notary.CheckProofs();
    notary.DelAll();
  }
}

CO_TEST(NotaryMap, AnOpenTreeGoesWithItsLastReference) {
  Notary notary;
  const uint64_t last = notary.Add(20);
  for (const uint64_t id : {uint64_t{8}, last}) {
    ASSERT_EQ(lsm_notary_item_add_ref(notary.get(), id), 0);
  }
  notary.Reload();
  while (!notary.items.empty()) notary.Del(notary.items.begin()->first);
  Bytes hash(32);
  EXPECT_EQ(lsm_notary_item_query(notary.get(), 8, hash), 0);
  EXPECT_EQ(lsm_notary_item_query(notary.get(), 24, hash), AR_ERR_INTERNAL);
  EXPECT_EQ(lsm_notary_item_add_ref(notary.get(), 24), AR_ERR_INTERNAL);
  notary.Del(24);  // Only logged.
  notary.Del(last);
  EXPECT_FALSE(lsm_notary_tree_empty(notary.get()));
  notary.Del(8);
  EXPECT_TRUE(lsm_notary_tree_empty(notary.get()));
  EXPECT_EQ(lsm_non_empty(*notary.get()), 0);
  EXPECT_EQ(lsm_notary_tree_root(notary.get(), hash), AR_ERR_NOT_FOUND);
  EXPECT_EQ(lsm_notary_tree_complete(notary.get(), 1, {}), AR_ERR_NOT_FOUND);
  EXPECT_EQ(notary.Add(), 8u);
}

CO_TEST(NotaryMap, AFlushWaitsForAnAdditionThatWaits) {
  Notary notary;
  notary.Add(8);
  std::unique_lock writes_wait(notary.get()->lock);
  const kiv_co_ref adder = spawn([&] { notary.Add(); });
  Bytes root;
  const kiv_co_ref flusher = spawn([&] { root = notary.Root(); });
  settle();
  writes_wait.unlock();
  kiv_co_join(adder);
  kiv_co_join(flusher);
  notary.Complete();
  notary.CheckProofs();
  EXPECT_EQ(notary.Proof(24).root_hash, root);
}

CO_TEST(NotaryMap, TheOwnerIsToldOfAFailedWrite) {
  Notary notary;
  notary.Add();
  notary.get()->space.alloc_and_write = [](pagevec&) { return AR_ERR_NO_SPACE; };
  notary.Root();
  notary.Add();
  ASSERT_EQ(lsm_merge(*notary.get(), 0), AR_ERR_NO_SPACE);
  EXPECT_EQ(lsm_notary_tree_flush(notary.get()), AR_ERR_NO_SPACE);
  EXPECT_THAT(notary.write_errors, testing::ElementsAre(AR_ERR_NO_SPACE));
}

CO_TEST(NotaryMap, CopiesKeepTheirProofsAndTheirIdsStayTaken) {
  Notary source;
  source.Add(70);
  source.Complete(3, {1, 2});
  source.Add(10);
  source.Complete(4);

  Notary destination;
  destination.Add(2);
  lsm_notary_export context;
  EXPECT_EQ(lsm_notary_export_start(destination.get(), source.get(), &context),
            AR_ERR_INVALID_PARAMS);
  destination.Complete();
  ASSERT_EQ(lsm_notary_export_start(destination.get(), source.get(), &context), 0);

  lsm_notary_side failed{};
  const auto copy = [&](uint64_t id) {
    uint64_t copy_id = 0;
    if (const int result = lsm_notary_copy_item(&context, id, &copy_id, &failed)) return result;
    EXPECT_TRUE(destination.items.emplace(copy_id, source.items[id]).second);
    EXPECT_EQ(destination.Proof(copy_id), source.Proof(id));
    return static_cast<int>(copy_id);
  };
  EXPECT_EQ(copy(121), 33);
  EXPECT_EQ(copy(104), 16);
  destination.Reload();
  context.destination = destination.get();
  EXPECT_EQ(copy(9), 41);
  EXPECT_EQ(copy(10), 42);
  EXPECT_EQ(copy(101), 133);
  EXPECT_EQ(copy(128), AR_ERR_NOT_FOUND);
  EXPECT_EQ(failed, lsm_notary_side::source);

  destination.Reload();
  ASSERT_EQ(lsm_notary_export_start(destination.get(), source.get(), &context), 0);
  EXPECT_EQ(destination.Add(), 136u);
  EXPECT_EQ(copy(11), AR_ERR_INVALID_PARAMS);
  EXPECT_EQ(failed, lsm_notary_side::destination);
  lsm_notary_export_finish(&context);
  destination.Complete();
  destination.CheckProofs();
  EXPECT_EQ(destination.Status(133), 3);
  destination.DelAll();
}

CO_TEST(NotaryMap, ASourceCannotUseUpTheIds) {
  Notary source;
  source.Add();
  source.Complete();
  Bytes root = source.Stored(8);
  store_be64(&root[282], NOTARY_MAX_ID - 100);
  source.Store(8, root);

  Notary destination;
  lsm_notary_export context;
  ASSERT_EQ(lsm_notary_export_start(destination.get(), source.get(), &context), 0);
  uint64_t copy_id = 0;
  lsm_notary_side failed{};
  EXPECT_EQ(lsm_notary_copy_item(&context, 8, &copy_id, &failed), AR_ERR_CORRUPTED);
  EXPECT_EQ(failed, lsm_notary_side::source);
  lsm_notary_export_finish(&context);
  EXPECT_EQ(destination.Add(), 8u);
}

CO_TEST(NotaryMap, DamagedNodesAreErrors) {
  const struct {
    const char* what;
    uint64_t node;
    size_t at;
    size_t width;  // 0: the value is cut there.
    uint64_t value;
    int error = AR_ERR_CORRUPTED;
  } cases[] = {
      {"a circle", 24, 0, 8, 25},
      {"no references", 24, 8, 4, 0},
      {"a root with a parent", 16, 0, 8, 24},
      {"a short node", 24, 267, 0, 0},
      {"the length of the transaction", 16, 270, 4, 1},
      {"first id 0", 16, 274, 8, 0},
      {"first id 9", 16, 274, 8, 9},
      {"no root record", 16, 268, 0, 0, AR_ERR_INTERNAL},
      {"a missing parent", 24, 0, 8, 800, AR_ERR_INTERNAL},
  };
  for (const auto& test : cases) {
    SCOPED_TRACE(test.what);
    Notary notary;
    notary.Add(9);
    notary.Complete();
    Bytes value = notary.Stored(test.node);
    store_be(&value[test.at], test.width, test.value);
    if (test.width == 0) value.resize(test.at);
    notary.Store(test.node, value);
    EXPECT_EQ(notary.Prove(24), test.error);
    EXPECT_EQ(notary.Status(24), test.error);
    EXPECT_EQ(lsm_notary_map_state_load(notary.get(), {2, 2, 0, 24}), AR_ERR_CORRUPTED);
  }
}

CO_TEST(NotaryMap, DamagedStatesAreCorrupted) {
  Notary notary;
  notary.Add(2);
  notary.Root();
  const lsm_notary_state states[] = {{6, 2, 1, 127},        {2, 1, 1, 7}, {2, 2, 1, 8},
                                     {2, 2, 1, UINT64_MAX}, {2, 2, 0, 0}, {2, 2, 0, 8},
                                     {2, 2, 0, 16}};
  for (const lsm_notary_state& state : states) {
    EXPECT_EQ(lsm_notary_map_state_load(notary.get(), state), AR_ERR_CORRUPTED) << state.id;
  }
}

CO_TEST(NotaryMap, WorksInEveryDegreeThatItLoads) {
  Notary usual;
  for (const uint8_t degree : {0, 5}) {
    Notary notary;
    ASSERT_EQ(lsm_notary_map_state_load(notary.get(), {degree, 2, 1, 63}), 0);
    notary.Add(70);
    notary.Complete();
    notary.CheckProofs();
    lsm_notary_export context;
    EXPECT_EQ(lsm_notary_export_start(usual.get(), notary.get(), &context), AR_ERR_INVALID_PARAMS);
  }
}

CO_TEST(NotaryMap, DumpsJsonEvenUpToADamagedNode) {
  Notary notary;
  notary.Add(9);
  notary.Complete(7, {0xab});
  notary.Store(32, {1});
  testing::internal::CaptureStdout();
  const int result = lsm_notary_dump(notary.get());
  const std::string dump = testing::internal::GetCapturedStdout();
  EXPECT_EQ(result, AR_ERR_CORRUPTED);
  const std::string script = R"(
import json, sys
dump = json.loads(sys.argv[1])
for node in dump.pop("nodes"):
    print(node["id"], node["parent"], node["refc"], len("".join(node["items"])), end=" ")
    print(*node.get("root", {}).values())
print(dump))";
  EXPECT_EQ(TestSupport::RunCommand("python3 -c " + TestSupport::ShellQuote(script) + " " +
                                    TestSupport::ShellQuote(dump))
                .output,
            "8 16 8 512 \n16 0 2 512 7 8 24 " + hex_encode(notary.Proof(8).root_hash) +
                " ab\n24 17 1 512 \n{'degree': 2, 'id_mask': 7, 'hash_alg': 2, 'hash_size': 32}\n");
  EXPECT_EQ(lsm_notary_dump(nullptr), AR_ERR_INVALID_PARAMS);
}

}  // namespace
