// A writer that logs into the current folder for pretended days, each of which takes a fraction of
// a second, and then exits, or kills itself:
//
//   logging_weeks KIND NAME START SECONDS LAG DAYS SEED
//
// START is the real time, in seconds, at which the pretended time began; SECONDS is how long a day
// takes. Times of files lag behind by LAG pretended hours, as on a share whose server's clock is
// slow; a negative lag is a fast one. Every line is "NAME number day;", the day with a fraction.
// journal/NAME has the number of each line before it is logged, and "kept" once it must be in the
// files; "begun" stands before the lines of each process.
//
// The functions of the host that tell the time are replaced by this program's own.

#include <dlfcn.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/time.h>
#include <unistd.h>

#include <chrono>
#include <cmath>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <random>
#include <string>
#include <thread>

#include "trelvik/logging/initialize.h"
#include "trelvik/logging/log.h"

namespace {

constexpr double kDay = 86400;
constexpr double kPretendedStart = 1'700'006'400;  // Midnight of some day in UTC.

double real_start = 0;
double speed = 0;  // No pretended time yet.
double lag = 0;

timespec Pretend(const timespec& real, double behind) {
  if (speed == 0) return real;
  const double passed = (real.tv_sec - real_start) + real.tv_nsec / 1e9;
  const double time = kPretendedStart + passed * speed - behind;
  const double seconds = std::floor(time);
  return {static_cast<time_t>(seconds), static_cast<long>((time - seconds) * 1e9)};
}

int Pretend(int result, struct stat* status) {
  if (result == 0) status->st_mtim = Pretend(status->st_mtim, lag);
  return result;
}

template <class Function>
Function* HostsOwn(const char* name) {
  return reinterpret_cast<Function*>(dlsym(RTLD_NEXT, name));
}

}  // namespace

extern "C" {

int clock_gettime(clockid_t clock, timespec* time) noexcept {
  const int result = syscall(SYS_clock_gettime, clock, time);
  if (clock == CLOCK_REALTIME || clock == CLOCK_REALTIME_COARSE) *time = Pretend(*time, 0);
  return result;
}

time_t time(time_t* result) noexcept {
  timespec now;
  clock_gettime(CLOCK_REALTIME_COARSE, &now);
  if (result) *result = now.tv_sec;
  return now.tv_sec;
}

int fstat(int fd, struct stat* status) noexcept {
  static auto* const own = HostsOwn<int(int, struct stat*)>("fstat");
  return Pretend(own(fd, status), status);
}

int stat(const char* path, struct stat* status) noexcept {
  static auto* const own = HostsOwn<int(const char*, struct stat*)>("stat");
  return Pretend(own(path, status), status);
}

int lstat(const char* path, struct stat* status) noexcept {
  static auto* const own = HostsOwn<int(const char*, struct stat*)>("lstat");
  return Pretend(own(path, status), status);
}

int fstatat(int folder, const char* path, struct stat* status, int flags) noexcept {
  static auto* const own = HostsOwn<int(int, const char*, struct stat*, int)>("fstatat");
  return Pretend(own(folder, path, status, flags), status);
}

int statx(int folder, const char* path, int flags, unsigned mask, struct statx* status) noexcept {
  static auto* const own = HostsOwn<int(int, const char*, int, unsigned, struct statx*)>("statx");
  const int result = own(folder, path, flags, mask, status);
  if (result != 0) return result;
  const timespec time = Pretend({status->stx_mtime.tv_sec, status->stx_mtime.tv_nsec}, lag);
  status->stx_mtime.tv_sec = time.tv_sec;
  status->stx_mtime.tv_nsec = time.tv_nsec;
  return result;
}

}  // extern "C"

namespace {

void Tune(const std::string& kind) {
  using namespace Logging;
  const auto tune = [](auto config) {
    config.Flags = 0;
    TuneChannel(nullptr, config);
  };
  const bool by_size = kind.ends_with("-size");
  const uint32_t max_size = by_size ? 3000 : kNoLimit;
  const std::string base = kind.substr(0, kind.find('-'));
  if (base == "file" || base == "dated") {
    const char* file = base == "file" ? "log" : "log-{date}";
    tune(FileConfig(file, /*append=*/true, max_size, /*one_day=*/!by_size));
  } else if (base == "shared") {
    SharedFileConfig config;
    config.File = "log";
    config.MaxSize = max_size;
    config.OneDay = !by_size;
    config.Timeout = 120'000;
    tune(config);
  } else {
    const auto compression = base == "plain"  ? LogScopeConfig::kPlain
                             : base == "gzip" ? LogScopeConfig::kChunkedGzip
                                              : LogScopeConfig::kCompressRotated;
    tune(LogScopeConfig("log", max_size, 100'000, compression, /*one_day=*/!by_size));
  }
}

double Today() {
  timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  return (now.tv_sec - kPretendedStart) / kDay + now.tv_nsec / 1e9 / kDay;
}

int LastNumber(const std::string& journal) {
  int number = 0;
  std::ifstream lines(journal);
  for (std::string line; std::getline(lines, line);) {
    if (std::isdigit(line[0])) number = std::stoi(line);
  }
  return number;
}

}  // namespace

int main(int, char** argv) {
  const std::string kind = argv[1];
  const std::string name = argv[2];
  real_start = std::atof(argv[3]);
  lag = std::atof(argv[5]) * 3600;
  speed = kDay / std::atof(argv[4]);
  const double last_day = Today() + std::atof(argv[6]);
  std::minstd_rand random(std::atoi(argv[7]));
  const auto one_in = [&](int count) { return random() % count == 0; };

  Logging::InitConfig start;
  start.LogFolder = std::filesystem::current_path();
  const Logging::Initialize logging(start);
  Tune(kind);

  const std::string journal_path = "journal/" + name;
  int number = LastNumber(journal_path);
  std::ofstream journal(journal_path, std::ios::app);
  journal << "begun" << std::endl;
  while (Today() < last_day) {
    journal << ++number << std::endl;
    Log(LOG_TAG, Logging::kInformation, "%s %i %.3f;", name.c_str(), number, Today());
    if (one_in(20)) {
      Logging_FlushBuffers();
      journal << "kept" << std::endl;
    }
    // Now and then a few quiet days.
    const double days = one_in(100) ? random() % 4 : random() % 100 / 10'000.0;
    std::this_thread::sleep_for(std::chrono::duration<double>(days * kDay / speed));
  }
  if (one_in(2)) std::raise(SIGKILL);
  Logging_FlushBuffers();
  journal << "kept" << std::endl;
  return 0;
}
