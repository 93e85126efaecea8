// How fast pages are stamped, written and synced, and read and verified, beside `dd` on the same
// file system. Each figure is the best of several rounds, in which the two take turns.
//
//     pages_bench [MiB [rounds]]      in $TMPDIR, which has to be on the disk to be measured

#include <sys/resource.h>

#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <deque>
#include <filesystem>
#include <vector>

#include "libkiv_io/process.h"
#include "libkiv_io/random.h"
#include "libvornik/engine/pagevec.h"
#include "libvornik/local.h"
#include "tests/support/command.h"
#include "tests/support/temp_dir.h"

namespace {

constexpr uint32_t kRunBytes = 4 << 20;
constexpr uint32_t kRunPayload = kRunBytes / AR_PAGE_SIZE * AR_PAGE_PAYLOAD_SIZE;
constexpr uint64_t kRunsUnderWay = 3;

// In seconds.
struct Cost {
  double wall = 1e9;
  double processor = 0;
  double loop = 0;
};

double seconds_of(clockid_t clock) {
  timespec time;
  clock_gettime(clock, &time);
  return static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_nsec) / 1e9;
}

// Called on the event loop. The processor time includes that of `dd`.
Cost so_far() {
  rusage children;
  getrusage(RUSAGE_CHILDREN, &children);
  double processor = seconds_of(CLOCK_PROCESS_CPUTIME_ID);
  for (const timeval& time : {children.ru_utime, children.ru_stime}) {
    processor += static_cast<double>(time.tv_sec) + static_cast<double>(time.tv_usec) / 1e6;
  }
  return {seconds_of(CLOCK_MONOTONIC), processor, seconds_of(CLOCK_THREAD_CPUTIME_ID)};
}

void measure(Cost& best, const std::function<void()>& work) {
  const Cost before = so_far();
  work();
  const Cost after = so_far();
  if (after.wall - before.wall >= best.wall) return;
  best = {after.wall - before.wall, after.processor - before.processor, after.loop - before.loop};
}

void dd(const std::string& arguments) {
  KIV_ASSERT(TestSupport::RunCommand("dd status=none bs=4M " + arguments).status == 0);
}

void with_engine(const std::string& folder, ar_mode mode, const std::function<void(ar_io&)>& work) {
  ar_io_dir* dir = nullptr;
  KIV_ASSERT(ar_io_open_local_dir(folder, nullptr, &dir, nullptr) == 0);
  ar_io io;
  ar_io_set_dir(&io, dir, "pages", mode);
  ar_io_dir_put(dir);
  ar_io_forget_pages(&io);
  work(io);
  KIV_ASSERT(ar_io_fini(&io, nullptr) == 0);
}

void write_pages(ar_io& io, uint64_t runs, const std::vector<uint64_t>& bytes) {
  kiv_co_waitqueue written;
  io.write.done = [&] { kiv_co_waitqueue_wakeup_all(written); };
  for (uint64_t run = 0; run < runs; ++run) {
    while (ar_io_write_queue_sz() >= kRunsUnderWay * kRunBytes) kiv_co_waitqueue_wait(written);
    pagevec pages(&io);
    KIV_ASSERT(pagevec_from_buf(&pages, AR_PAGE_DATA, bytes.data(), kRunPayload) == 0);
    KIV_ASSERT(pagevec_write(&pages, run * kRunBytes, 0) == 0);
    kiv_co_schedule();
  }
  KIV_ASSERT(ar_io_write_sync(&io) == 0);
}

// As a restore does it: the next runs are asked for while one is verified.
void read_pages(ar_io& io, uint64_t runs) {
  io.file_size = runs * kRunBytes;
  std::deque<kiv_co_ref> readers;
  for (uint64_t run = 0; run < runs || !readers.empty(); readers.pop_front()) {
    for (; run < runs && readers.size() < kRunsUnderWay; ++run) {
      readers.push_back(kiv_co_create(nullptr, [&io, run] {
        pagevec pages(&io);
        return pagevec_read(&pages, run * kRunBytes, kRunPayload, 0);
      }));
    }
    KIV_ASSERT(kiv_co_join(readers.front()) == 0);
  }
}

struct Row {
  const char* name;
  Cost engine = {};
  Cost yardstick = {};
};

void print(const Row& row, double mib) {
  std::printf("%-16s %8.0f %8.0f %6.2f %9.2f %9.2f %9.2f\n", row.name, mib / row.engine.wall,
              mib / row.yardstick.wall, row.yardstick.wall / row.engine.wall, row.engine.processor,
              row.engine.loop, row.yardstick.processor);
}

void compare(uint64_t runs, int rounds) {
  const TestSupport::TempDir folder;
  const std::string file = folder / "pages";
  const std::string quoted = TestSupport::ShellQuote(file);
  std::vector<uint64_t> bytes(kRunBytes / sizeof(uint64_t));
  kiv_rng random;
  for (uint64_t& word : bytes) word = kiv_random(random);

  const auto write = [&](ar_mode mode) {
    with_engine(folder.Path(), mode, [&](ar_io& io) { write_pages(io, runs, bytes); });
  };
  const auto read = [&] {
    with_engine(folder.Path(), AR_MODE_READONLY, [&](ar_io& io) { read_pages(io, runs); });
  };
  const auto dd_read = [&] { dd("of=/dev/null if=" + quoted); };
  const auto drop_from_host_cache = [&] { dd("iflag=nocache count=0 if=" + quoted); };

  Row append{"write, append"}, rewrite{"write, rewrite"}, cached{"read, host cache"},
      cold{"read, disk"};
  for (int round = 0; round < rounds; ++round) {
    std::filesystem::remove(file);
    measure(append.yardstick,
            [&] { dd("if=/dev/zero conv=fsync count=" + std::to_string(runs) + " of=" + quoted); });
    std::filesystem::remove(file);
    measure(rewrite.engine, [&] { write(AR_MODE_REWRITE); });
    std::filesystem::remove(file);
    measure(append.engine, [&] { write(AR_MODE_APPEND); });

    measure(cached.yardstick, dd_read);
    measure(cached.engine, read);
    drop_from_host_cache();
    measure(cold.yardstick, dd_read);
    drop_from_host_cache();
    measure(cold.engine, read);
  }
  rewrite.yardstick = append.yardstick;

  std::printf("%-16s %8s %8s %6s %9s %9s %9s\n", "", "MiB/s", "dd", "ratio", "cpu s", "loop s",
              "dd cpu s");
  for (const Row& row : {append, rewrite, cached, cold}) print(row, static_cast<double>(runs) * 4);
}

}  // namespace

int main(int argc, char** argv) {
  const int mib = argc > 1 ? std::atoi(argv[1]) : 2048;
  const int rounds = argc > 2 ? std::atoi(argv[2]) : 3;
  if (mib < 4 || rounds < 1) {
    std::fputs("usage: pages_bench [MiB [rounds]]\n", stderr);
    return 2;
  }
  kiv_process process;
  KIV_ASSERT(kiv_process_start(process, "bench") == 0);
  run_in(process, [&] { compare(static_cast<uint64_t>(mib) / 4, rounds); });
}
