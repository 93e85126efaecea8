// The index tree beside LevelDB and RocksDB: entries of 8 + 32 bytes, of whose values one half is
// random. First with a cache a tenth as large, then with one that holds everything. The last lines
// give, for the latter, our time over the better yardstick's: in wall or in processor time,
// whichever is worse for us.
//
//     trees_bench [entries [store [cache MiB]]]
//
// With the name of a store only that runs, by default with the large cache: for a profiler.

#include <algorithm>
#include <array>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <fstream>
#include <thread>

#include "libkiv_io/process.h"
#include "libvornik/base/big_endian.h"
#include "stores.h"
#include "tests/support/temp_dir.h"

namespace {

// Room for the stored and the decoded form of an entry, and for those that a merge is replacing.
constexpr uint64_t kCacheBytesPerEntry = 160;

enum Work { kAscending, kInsert, kPresent, kAbsent, kScan, kWorks };
constexpr const char* kWorkNames[kWorks] = {"ascending", "insert", "present", "absent", "scan"};

struct Contender {
  std::string_view name;
  decltype(&OpenTree) open;
};
constexpr Contender kContenders[] = {
    {"trelvik", OpenTree}, {"leveldb", OpenLevelDb}, {"rocksdb", OpenRocksDb}};

struct Cost {
  double wall = 0;
  double processor = 0;
  double written_mib = 0;
};
using Costs = std::array<Cost, kWorks>;

// Different numbers stay different.
uint64_t Scramble(uint64_t number) {
  number = (number ^ number >> 30) * 0xBF58476D1CE4E5B9;
  number = (number ^ number >> 27) * 0x94D049BB133111EB;
  return number ^ number >> 31;
}

struct Entry {
  explicit Entry(uint64_t key) {
    store_be64(bytes, key);
    store_be64(bytes + 8, Scramble(key + 1));
    store_be64(bytes + 16, Scramble(~key));
  }
  std::string_view Key() const { return {bytes, kKeySize}; }
  std::string_view Value() const { return {bytes + kKeySize, kValueSize}; }

  char bytes[kKeySize + kValueSize] = {};
};

double ProcessorSeconds() { return 1.0 * std::clock() / CLOCKS_PER_SEC; }

// Of the whole process so far. Bytes count when they are handed to the system.
Cost Now() {
  std::ifstream counters("/proc/self/io");
  std::string name;
  uint64_t bytes = 0;
  while (counters >> name >> bytes && name != "wchar:") {
  }
  const std::chrono::duration<double> wall = std::chrono::steady_clock::now().time_since_epoch();
  return {wall.count(), ProcessorSeconds(), bytes / 1048576.0};
}

template <class Function>
Cost Measure(Function work) {
  const Cost start = Now();
  work();
  const Cost end = Now();
  return {end.wall - start.wall, end.processor - start.processor,
          end.written_mib - start.written_mib};
}

// The yardsticks go on compacting after their flush. That counts neither for their insertions nor
// against their look-ups.
void WaitUntilIdle() {
  for (double before = -1; ProcessorSeconds() - before > 0.005;) {
    before = ProcessorSeconds();
    std::this_thread::sleep_for(std::chrono::milliseconds(300));
  }
}

// Gives what a scan must find.
uint64_t Fill(Store& store, uint64_t entries, bool ascending) {
  uint64_t sum = 0;
  for (uint64_t i = 0; i < entries; ++i) {
    const Entry entry(ascending ? i : Scramble(i));
    store.Put(entry.Key(), entry.Value());
    sum += static_cast<uint8_t>(entry.Value()[0]);
  }
  store.Flush();
  return sum;
}

void LookUp(Store& store, uint64_t entries, bool present) {
  for (uint64_t i = 0; i < entries / 5; ++i) {
    const Entry entry(Scramble(present ? Scramble(i) % entries : entries + i));
    Require(store.Get(entry.Key()) == (present ? entry.Value() : ""), "the right value");
  }
}

Costs Run(const Contender& contender, uint64_t entries, uint64_t cache_size) {
  Costs costs;
  {
    const TestSupport::TempDir folder;
    const auto store = contender.open(folder.Path(), cache_size);
    costs[kAscending] = Measure([&] { Fill(*store, entries, true); });
  }
  {
    const TestSupport::TempDir folder;
    const auto store = contender.open(folder.Path(), cache_size);
    costs[kInsert] = Measure([&] { Fill(*store, entries, false); });
  }
  // What is read has the same levels in each run.
  const TestSupport::TempDir folder;
  const auto store = contender.open(folder.Path(), cache_size);
  store->WaitForMerges();
  const uint64_t sum = Fill(*store, entries, false);
  WaitUntilIdle();
  // All begin with their caches filled.
  store->Scan();
  costs[kScan] = Measure([&] { Require(store->Scan() == sum, "the right entries"); });
  costs[kPresent] = Measure([&] { LookUp(*store, entries, true); });
  costs[kAbsent] = Measure([&] { LookUp(*store, entries, false); });

  for (int work = 0; work < kWorks; ++work) {
    std::printf("%-8s %-10s %8.2f %12.2f %12.0f\n", contender.name.data(), kWorkNames[work],
                costs[work].wall, costs[work].processor, costs[work].written_mib);
  }
  std::fflush(stdout);
  return costs;
}

// Gives the worse of our two ratios for each work.
std::array<double, kWorks> Compare(uint64_t entries, uint64_t cache_size) {
  std::printf("%lu entries, %lu look-ups, a cache of %lu MiB\n", entries, entries / 5,
              cache_size >> 20);
  std::printf("store    work         wall s  processor s  written MiB\n");
  std::array<Costs, 3> costs;
  for (size_t i = 0; i < costs.size(); ++i) costs[i] = Run(kContenders[i], entries, cache_size);

  std::array<double, kWorks> ratios;
  for (int work = 0; work < kWorks; ++work) {
    const auto ratio = [&](double Cost::*time) {
      return costs[0][work].*time / std::min(costs[1][work].*time, costs[2][work].*time);
    };
    std::printf("ratio    %-10s %8.2f %12.2f\n", kWorkNames[work], ratio(&Cost::wall),
                ratio(&Cost::processor));
    ratios[work] = std::max(ratio(&Cost::wall), ratio(&Cost::processor));
  }
  std::printf("\n");
  return ratios;
}

}  // namespace

int main(int argc, char** argv) {
  const uint64_t entries = argc > 1 ? std::stoull(argv[1]) : 5'000'000;
  const uint64_t cache_size = entries * kCacheBytesPerEntry;
  kiv_process process;
  Require(kiv_process_start(process, "bench") == 0, "start");
  run_in(process, [&] {
    if (argc > 2) {
      const auto* alone = std::ranges::find(kContenders, argv[2], &Contender::name);
      Require(alone != std::end(kContenders), "the name of a store");
      Run(*alone, entries, argc > 3 ? std::stoull(argv[3]) << 20 : cache_size);
      return;
    }
    Compare(entries, cache_size / 10);
    const auto ratios = Compare(entries, cache_size);
    for (int work = kInsert; work < kWorks; ++work) {
      std::printf("%s %.2f\n", kWorkNames[work], ratios[work]);
    }
  });
}
