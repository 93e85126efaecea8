// Events per second into a rotating file, beside spdlog writing the same lines with a flush after
// each. The two take turns, and the median round counts.

#include <spdlog/sinks/rotating_file_sink.h>
#include <spdlog/spdlog.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <functional>
#include <thread>
#include <vector>

#include "tests/support/temp_dir.h"
#include "trelvik/logging/initialize.h"
#include "trelvik/logging/log.h"

namespace {

constexpr uint32_t kFileSize = 1 << 20;
constexpr int kEventsPerRound = 200'000;
constexpr int kRounds = 9;
constexpr char kHost[] = "storage-17.example.net";

double EventsPerSecond(int thread_count, const std::function<void(int)>& log) {
  const auto start = std::chrono::steady_clock::now();
  std::vector<std::thread> threads;
  for (int i = 0; i < thread_count; ++i) {
    threads.emplace_back([&] {
      for (int event = 0; event < kEventsPerRound / thread_count; ++event) log(event);
    });
  }
  for (std::thread& thread : threads) thread.join();
  const std::chrono::duration<double> took = std::chrono::steady_clock::now() - start;
  return kEventsPerRound / took.count();
}

double Median(std::vector<double> values) {
  std::ranges::sort(values);
  return values[values.size() / 2];
}

}  // namespace

int main() {
  const TestSupport::TempDir folder;
  const Logging::Initialize logging({.LogFolder = folder.Path()});
  Logging::TuneChannel("bench", Logging::FileConfig("ours.log", true, kFileSize, false));
  const auto ours = [](int event) {
    Log(LOG_TAG, Logging::kInformation, Logging::Channel("bench"), "Wrote block %d to %s", event,
        kHost);
  };

  const auto yardstick = spdlog::rotating_logger_mt("bench", folder / "spdlog.log", kFileSize, 1);
  // Its thread ids are shorter, so they are padded to the width of ours.
  yardstick->set_pattern("%Y-%m-%dT%H:%M:%S:%e%z %15t I00000000: %v");
  yardstick->flush_on(spdlog::level::info);
  const auto theirs = [&](int event) { yardstick->info("Wrote block {} to {}", event, kHost); };

  std::printf("threads  trelvik events/s  spdlog events/s  ratio\n");
  for (const int threads : {1, 8}) {
    std::vector<double> our_rates;
    std::vector<double> their_rates;
    for (int round = 0; round < kRounds; ++round) {
      our_rates.push_back(EventsPerSecond(threads, ours));
      their_rates.push_back(EventsPerSecond(threads, theirs));
    }
    const double our_rate = Median(our_rates);
    const double their_rate = Median(their_rates);
    std::printf("%7d  %16.0f  %15.0f  %5.2f\n", threads, our_rate, their_rate,
                our_rate / their_rate);
  }
}
