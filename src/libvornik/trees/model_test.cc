// Whole trees against std::map: random work, killed processes and failing merges.

#include <gmock/gmock.h>
#include <unistd.h>

#include <csignal>
#include <map>
#include <optional>
#include <random>
#include <thread>

#include "libkiv_io/format.h"
#include "libkiv_io/testing/co_test.h"
#include "libvornik/testing/content.h"
#include "libvornik/trees/iterator.h"
#include "libvornik/trees/merge.h"
#include "libvornik/trees/testing/dice.h"
#include "libvornik/trees/testing/owner.h"
#include "tests/support/command.h"
#include "tests/support/temp_dir.h"

namespace {

using Model = std::map<std::string, std::string>;

// It waits, lengthens its text, and notices a text that it has not made.
lsm_cipher ToyCipher() {
  static constexpr int kOverhead = 21;
  const auto flip = [](uint8_t* to, std::span<const uint8_t> from) {
    kiv_co_schedule();
    std::transform(from.begin(), from.end(), to, [](uint8_t byte) { return ~byte; });
    return static_cast<int>(from.size());
  };
  return {.overhead = [] { return kOverhead; },
          .encrypt =
              [flip](uint8_t* to, std::span<const uint8_t> from) {
                return kOverhead + flip(std::fill_n(to, kOverhead, 0xC1), from);
              },
          .decrypt =
              [flip](uint8_t* to, std::span<const uint8_t> from) {
                if (from.size() <= kOverhead || from[0] != 0xC1) return int{AR_ERR_CORRUPTED};
                return flip(to, from.subspan(kOverhead));
              }};
}

enum class Cipher { kNone, kNodes, kNodesAndC0 };

struct Shape {
  const char* name;
  uint32_t key_len;  // 0: any up to `longest`, and so are the values.
  uint32_t val_len;
  uint32_t longest;
  uint32_t keys;
  uint32_t steps;
  uint32_t levels;
  uint32_t threshold;
  Cipher cipher = Cipher::kNone;
  bool filters = false;
};

void PrintTo(const Shape& shape, std::ostream* out) { *out << shape.name; }

TreeOwner::Factory FactoryOf(const Shape& shape) {
  return [shape](ar_io* io, lsm_params params) {
    params.key_len = shape.key_len;
    params.val_len = shape.val_len;
    params.nr_max_ctree = shape.levels;
    if (shape.filters) params.filter_value = [](lsm_kv key) { return load_be(key.data, 5); };
    std::unique_ptr<lsm> tree = lsm_create(io, params);
    lsm_set_merge_thresholds(*tree, shape.threshold, 2);
    if (shape.cipher != Cipher::kNone) {
      lsm_set_cipher(*tree, ToyCipher(), shape.cipher == Cipher::kNodesAndC0);
    }
    return tree;
  };
}

Model ReadAll(lsm& tree) {
  Model entries;
  lsm_iter iter(tree);
  int found = lsm_lookup_ge(iter, {});
  for (; found > 0; found = lsm_lookup_next(iter)) {
    EXPECT_TRUE(entries.empty() || entries.rbegin()->first < iter.key.text());
    entries.emplace(iter.key.text(), iter.value.text());
  }
  EXPECT_EQ(found, 0);
  return entries;
}

// Random changes, the same for the same seed.
class Changes {
 public:
  Changes(const Shape& shape, uint64_t seed) : shape_(shape), random_(seed) {
    while (keys_.size() < shape.keys) keys_.push_back(NewKey());
  }

  uint64_t Below(uint64_t end) { return random_() % end; }
  const std::string& AnyKey() { return keys_[Below(keys_.size())]; }

  // Makes one change to the model and, if there is one, to the tree.
  int Apply(Model& model, lsm* tree) {
    const std::string& key = AnyKey();
    if (Below(3) == 0) {
      model.erase(key);
      return tree != nullptr ? lsm_del(*tree, lsm_kv(key)) : 0;
    }
    const uint32_t size = shape_.key_len != 0 ? shape_.val_len : AnyLength() - Below(2);
    const uint64_t seed = random_();
    model[key] = seed % 4 == 0 ? Text(size, seed) : Noise(size, seed);
    return tree != nullptr ? lsm_add(*tree, lsm_kv(key), lsm_kv(model[key])) : 0;
  }

 private:
  uint32_t AnyLength() {
    const uint64_t kind = Below(16);
    return kind == 0 ? shape_.longest : 1 + Below(kind < 4 ? shape_.longest : 12);
  }

  // Many begin like another key, or are another key and some zeros.
  std::string NewKey() {
    const uint32_t size = shape_.key_len != 0 ? shape_.key_len : AnyLength();
    std::string key = keys_.empty() || Below(2) == 0 ? "" : AnyKey();
    if (shape_.key_len != 0) key.resize(Below(key.size() + 1));
    key += Below(4) == 0 ? std::string(size, '\0') : Noise(size, random_());
    key.resize(size);
    return key;
  }

  const Shape shape_;
  std::mt19937_64 random_;
  std::vector<std::string> keys_;
};

// An iterator that stays open, and what the model says of it.
class Walker {
 public:
  explicit Walker(lsm& tree) : iter_(tree) {}

  void Position(const Model& model, Changes& random, bool selective) {
    constexpr lsm_lookup_mode kModes[] = {LSM_LOOKUP_GE, LSM_LOOKUP_GT, LSM_LOOKUP_LE,
                                          LSM_LOOKUP_LT};
    const std::string& key = random.AnyKey();
    if (random.Below(5) == 0) {
      forward_ = true;
      limit_ = key;
      iter_.selective = selective;
      const int found = lsm_lookup_eq(iter_, lsm_kv(key));
      iter_.selective = false;
      return Expect(found, model, key, true);
    }
    const lsm_lookup_mode mode = kModes[random.Below(4)];
    forward_ = mode == LSM_LOOKUP_GE || mode == LSM_LOOKUP_GT;
    limit_.reset();
    if (random.Below(3) == 0) limit_ = random.AnyKey();
    const lsm_kv limit = limit_ ? lsm_kv(*limit_) : lsm_kv();
    Expect(lsm_lookup_selective(iter_, mode, lsm_kv(key), limit_ ? &limit : nullptr), model, key,
           mode == LSM_LOOKUP_GE || mode == LSM_LOOKUP_LE);
  }

  void Step(const Model& model) {
    const int found = lsm_lookup_next(iter_);
    if (!current_) {
      ASSERT_EQ(found, 0);
      return;
    }
    Expect(found, model, std::string(*current_), false);
  }

 private:
  void Expect(int found, const Model& model, const std::string& from, bool inclusive) {
    auto entry = forward_ == inclusive ? model.lower_bound(from) : model.upper_bound(from);
    if (!forward_) entry = entry == model.begin() ? model.end() : std::prev(entry);
    const bool exists = entry != model.end() &&
                        (!limit_ || (forward_ ? entry->first <= *limit_ : entry->first >= *limit_));
    current_.reset();
    ASSERT_EQ(found, exists ? 1 : 0);
    if (!exists) return;
    ASSERT_TRUE(iter_.key.text() == entry->first);
    ASSERT_TRUE(iter_.value.text() == entry->second);
    current_ = entry->first;
  }

  lsm_iter iter_;
  bool forward_ = true;
  std::optional<std::string> limit_;
  std::optional<std::string> current_;
};

// Changes, look-ups, steps and saves in any order. `saved` becomes what was last saved.
void Work(TreeOwner& owner, const Shape& shape, Changes& random, Model& model, Model& saved) {
  Walker walkers[] = {Walker(owner.tree()), Walker(owner.tree()), Walker(owner.tree())};
  for (uint32_t step = 0; step < shape.steps && !testing::Test::HasFailure(); ++step) {
    SCOPED_TRACE(step);
    Walker& walker = walkers[random.Below(3)];
    const uint64_t choice = random.Below(100);
    if (choice < 50) {
      ASSERT_EQ(random.Apply(model, owner.get()), 0);
    } else if (choice < 60) {
      walker.Position(model, random, shape.filters);
    } else if (choice < 85) {
      for (uint64_t count = 1 + random.Below(4); count > 0; --count) walker.Step(model);
    } else {
      kiv_co_schedule();  // The merges get on.
    }
    if (random.Below(shape.steps / 4) == 0 || step == shape.steps / 2) {
      ASSERT_EQ(owner.Save(), 0);
      saved = model;
    }
  }
}

class TreeModel : public testing::TestWithParam<Shape> {};

TEST_P(TreeModel, RandomWorkAgreesWithStdMap) {
  RunningProcess process;
  run_in(process, [] {
    const Shape& shape = GetParam();
    Changes random(shape, Dice::Seed());
    const TestSupport::TempDir folder;
    // So small a cache that look-ups wait for pages, while merges go on.
    TreeOwner owner(folder.Path(), FactoryOf(shape), 8 * shape.threshold + 100'000);
    Model model;
    Model saved;
    for (int round = 0; round < 4 && !HasFailure(); ++round) {
      SCOPED_TRACE(round);
      Work(owner, shape, random, model, saved);
      if (round == 2) {
        ASSERT_EQ(lsm_merge_all(owner.tree()), 0);
      }
      ASSERT_TRUE(ReadAll(owner.tree()) == model);
      if (round != 1) owner.CheckPages();  // The other round ends in the middle of its merges.
      owner.Reload();
      model = saved;
      ASSERT_TRUE(ReadAll(owner.tree()) == model);
    }
    EXPECT_GE(owner.tree().nr_ctree, std::min<int>(shape.levels, 5));
    EXPECT_GT(owner.reused_pages, 0u);

    ASSERT_EQ(lsm_clean(owner.tree()), 0);
    EXPECT_EQ(lsm_non_empty(owner.tree()), 0);
    owner.CheckPages();
  });
}

constexpr uint32_t kMost = LSM_MAX_KV_LEN;
const Shape kShapes[] = {
    // name, key, value, longest, keys, steps, levels, threshold
    {"Fixed", 8, 32, 0, 4000, 6000, 12, 3000},
    {"FixedEncrypted", 8, 32, 0, 4000, 6000, 5, 3000, Cipher::kNodesAndC0},
    {"KeysOnlyWithFilters", 9, 0, 0, 8000, 8000, 12, 3000, Cipher::kNone, true},
    {"OneLevel", 3, 100, 0, 1000, 3000, 3, 3000},
    {"FixedLargest", kMost, kMost, 0, 40, 100, 12, 100'000},
    {"Variable", 0, 0, 300, 3000, 5000, 12, 4000},
    {"VariableEncrypted", 0, 0, 300, 3000, 5000, 12, 4000, Cipher::kNodes},
    {"VariableLargest", 0, 0, kMost, 200, 500, 6, 50'000},
    {"VariableLargestEncrypted", 0, 0, kMost, 200, 500, 12, 50'000, Cipher::kNodesAndC0},
};
INSTANTIATE_TEST_SUITE_P(Shapes, TreeModel, testing::ValuesIn(kShapes),
                         testing::PrintToStringParamName());

// The states of a tree that is saved again and again. Each has its number under a key of its own.
class Generations {
 public:
  static constexpr Shape kShape = {"", 8, 32, 0, 5000, 0, 12, 3000, Cipher::kNone, true};

  const Model& model() const { return model_; }
  int number() const { return number_; }

  static int NumberIn(const Model& entries) {
    return entries.contains(kKey) ? std::stoi(entries.at(kKey)) : 0;
  }

  int Next(lsm* tree) {
    model_[kKey] = kiv_format("%032d", ++number_);
    int result = tree != nullptr ? lsm_add(*tree, lsm_kv(kKey, 8), lsm_kv(model_[kKey])) : 0;
    for (uint64_t count = 20 + changes_.Below(600); count > 0 && result == 0; --count) {
      result = changes_.Apply(model_, tree);
    }
    return result;
  }

  void SkipTo(int number) {
    while (number_ < number) Next(nullptr);
  }

 private:
  static constexpr char kKey[] = "a number";

  Changes changes_{kShape, 7};
  Model model_;
  int number_ = 0;
};

// Goes on from the folder's generation until it is killed, some time after its first save.
void SaveUntilKilled(const std::string& folder) {
  TreeOwner owner(folder, FactoryOf(Generations::kShape));
  Generations generations;
  generations.SkipTo(Generations::NumberIn(ReadAll(owner.tree())));
  for (bool doomed = false;; doomed = true) {
    ASSERT_EQ(generations.Next(owner.get()), 0);
    dprintf(STDOUT_FILENO, "saving %d\n", generations.number());
    ASSERT_EQ(owner.Save(), 0);
    dprintf(STDOUT_FILENO, "saved %d\n", generations.number());
    if (doomed) continue;
    std::thread([] {
      usleep(std::random_device()() % 40'000);
      kill(getpid(), SIGKILL);
    }).detach();
  }
}

int LastNumberAfter(const std::string& word, const std::string& output) {
  return std::stoi(output.substr(output.rfind(word) + word.size()));
}

CO_TEST(TreeFailure, AKilledProcessLeavesTheLastSavedStateOrTheNext) {
  if (const char* folder = std::getenv("TRELVIK_DOOMED_IN")) return SaveUntilKilled(folder);

  const TestSupport::TempDir folder;
  Generations generations;
  for (int life = 0; life < 12 && !testing::Test::HasFailure(); ++life) {
    const auto [status, output] = TestSupport::RunCommand(
        "TRELVIK_DOOMED_IN=" + TestSupport::ShellQuote(folder.Path()) + " exec " +
        TestSupport::ShellQuote(TestSupport::ProgramPath("vornik_test")) +
        " --gtest_filter=TreeFailure.AKilledProcess*");
    SCOPED_TRACE(output);
    ASSERT_EQ(status, 128 + SIGKILL);
    ASSERT_THAT(output, testing::Not(testing::HasSubstr(": Failure")));

    TreeOwner owner(folder.Path(), FactoryOf(Generations::kShape));
    const Model found = ReadAll(owner.tree());
    ASSERT_THAT(Generations::NumberIn(found), testing::AnyOf(LastNumberAfter("saved ", output),
                                                             LastNumberAfter("saving ", output)));
    generations.SkipTo(Generations::NumberIn(found));
    ASSERT_TRUE(found == generations.model());
  }
}

CO_TEST(TreeFailure, AFailedMergeStopsTheTreeAndSparesWhatWasSaved) {
  // Among the first writes are those of leaves, of directories and of filters.
  std::vector<std::pair<std::string_view, int>> cases = {
      {"free", 1}, {"free", 9}, {"persist", 1}, {"persist", 6}, {"write", 40}};
  for (int nth = 1; nth <= 8; ++nth) cases.emplace_back("write", nth);
  const TestSupport::TempDir folder;
  TreeOwner owner(folder.Path(), FactoryOf(Generations::kShape));
  Generations saved;
  for (const auto& failing : cases) {
    SCOPED_TRACE(testing::PrintToString(failing));
    ASSERT_EQ(saved.Next(owner.get()), 0);
    ASSERT_EQ(owner.Save(), 0);

    ASSERT_EQ(lsm_merge_wait_all(owner.tree()), 0);
    int calls = 0;
    owner.fault = [&](std::string_view hook) {
      return hook == failing.first && ++calls == failing.second ? AR_ERR_NO_SPACE : 0;
    };
    Generations lost = saved;
    int result = 0;
    while (result == 0 && calls < failing.second) result = lost.Next(owner.get());
    EXPECT_EQ(lsm_merge_wait_all(owner.tree()), AR_ERR_NO_SPACE);
    EXPECT_EQ(lsm_flush(owner.tree()), AR_ERR_NO_SPACE);
    EXPECT_EQ(lost.Next(owner.get()), AR_ERR_NO_SPACE);
    EXPECT_EQ(owner.Save(), AR_ERR_NO_SPACE);

    owner.fault = nullptr;
    owner.Reload();
    ASSERT_TRUE(ReadAll(owner.tree()) == saved.model());
  }
}

// A merge only queues its pages, so the storage's failure reaches whoever writes or syncs next.
CO_TEST(TreeFailure, AStorageThatFailsUnderAMergeStopsTheTreeAndSparesWhatWasSaved) {
  const TestSupport::TempDir folder;
  Shape shape = Generations::kShape;
  shape.filters = false;  // Else the filter's write would report what a node's has kept quiet.
  TreeOwner owner(folder.Path(), FactoryOf(shape), 0);
  Generations saved;
  for (int round = 0; round < 16; ++round) {
    SCOPED_TRACE(round);
    ASSERT_EQ(saved.Next(owner.get()), 0);
    ASSERT_EQ(owner.Save(), 0);
    ASSERT_EQ(lsm_merge_wait_all(owner.tree()), 0);

    // The write is lost, or torn; or a merge cannot read what it is to merge.
    const bool reading = round % 4 == 3;
    if (reading) owner.Reload();
    owner.tree().io->write.threshold = AR_PAGE_SIZE;
    // One write that fails is enough, and a merge asks twice for what it has to read.
    owner.storage.judge = [=, left = round / 2](const FaultyDir::Call& call) mutable {
      if (call.op != (reading ? "read" : "write") || --left >= 0) return FaultyDir::Fate{};
      if (!reading) left = INT_MAX;
      return FaultyDir::Fate{
          .error = KIV_ERR_NO_SPACE, .carried_out = round % 4 == 1, .count = 5000};
    };
    Generations lost = saved;
    int result = 0;
    while (result == 0 && lost.number() < saved.number() + 500) result = lost.Next(owner.get());
    EXPECT_EQ(result, AR_ERR_NO_SPACE);
    EXPECT_EQ(lsm_flush(owner.tree()), AR_ERR_NO_SPACE);
    EXPECT_EQ(lost.Next(owner.get()), AR_ERR_NO_SPACE);
    EXPECT_EQ(owner.Save(), AR_ERR_NO_SPACE);

    owner.storage.judge = nullptr;
    owner.Reload();
    ASSERT_TRUE(ReadAll(owner.tree()) == saved.model());
  }
}

}  // namespace
