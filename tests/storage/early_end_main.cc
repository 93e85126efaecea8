// early_end HOST:PORT CERTIFICATE AUTHORITIES VERSION WORK END: a program that ends, with status 7,
// in the middle of its work on the storage service, and has closed nothing.
//
// WORK  idle, reading, writing, unsynced, calling (from plain threads that never stop), timing (the
//       main thread makes the smallest calls); or through the functions for plain threads: file,
//       archive
// END   return, exit, signal, atexit, coroutine: what leaves `main`, or calls `exit`

#include <libkiv_io/clock.h>
#include <libkiv_io/coroutine.h>
#include <libkiv_io/job.h>
#include <libkiv_io/log.h>
#include <libkiv_io/process.h>
#include <libkiv_io/timer.h>
#include <liborvel_client/auth.h>
#include <liborvel_client/client.h>
#include <liborvel_client/file.h>
#include <libvornik/orvel.h>
#include <libvornik/remote_api.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <string_view>
#include <thread>
#include <vector>

constexpr int kStatus = 7;
constexpr uint32_t kPiece = 256 << 10;
constexpr uint32_t kWorkUs = 300'000;

// Coroutines use it that outlive the program's own functions.
std::vector<char> data(kPiece, 'x');
bool ends_by_signal = false;

// Sends the signal in a while, if there is to be one. Else gives the time when the main thread
// stops working.
uint64_t StartClock() {
  if (!ends_by_signal) return get_abs_time_us() + kWorkUs;
  // From another process, as from a terminal: then it reaches the main thread.
  if (fork() == 0) {
    usleep(kWorkUs);
    kill(getppid(), SIGTERM);
    _exit(0);
  }
  return UINT64_MAX;
}

bool IsTimeLeft() {
  static const uint64_t end_us = StartClock();
  return get_abs_time_us() < end_us;
}

void Require(int result) {
  if (result >= 0) return;
  std::fprintf(stderr, "failed: %s\n", kiv_strerror(result));
  std::_Exit(1);
}

orvel_client* MakeClient(char** arguments) {
  orvel_client* client = orvel_client_alloc();
  orvel_client_set_host(client, arguments[0]);
  orvel_client_set_ca_file(client, arguments[2]);
  orvel_client_set_ident(client, "early end", 1, 0, 0);
  orvel_client_set_allowed_protos(client, std::atoi(arguments[3]));
  Require(orvel_client_load_auth_from_pem_file(client, arguments[1]));
  return client;
}

orvel_file* Open(orvel_client* client, const char* path, int mode) {
  orvel_file* file = nullptr;
  Require(orvel_file_open(client, &file, path, mode));
  return file;
}

int Append(orvel_file* file) {
  const iovec piece = {data.data(), data.size()};
  return orvel_file_append(file, &piece, 1);
}

// Goes on in coroutines when this returns.
int Begin(orvel_client* client, std::string_view work) {
  orvel_file* source = Open(client, "/1/source", kOrvelOpenRead);
  orvel_file* target = Open(client, "/1/target", kOrvelOpenWrite | kOrvelOpenCreate);
  Require(Append(target));
  if (work != "unsynced") Require(orvel_file_sync(target, 0));
  for (int reader = 0; work == "reading" && reader < 8; ++reader) {
    kiv_co_create(nullptr, [source] {
      std::vector<char> buffer(kPiece);
      while (orvel_file_pread(source, 0, kPiece, buffer.data()) >= 0) {
      }
      return 0;
    });
  }
  if (work == "writing") {
    kiv_co_create(nullptr, [target] {
      while (Append(target) >= 0) {
      }
      return 0;
    });
  }
  return 0;
}

void WriteFile(ar_io_dir* dir) {
  ar_io_file* file = nullptr;
  Require(remote_dir_open_file(dir, "target", KIV_O_RDWR | KIV_O_CREAT, &file, nullptr));
  for (uint64_t offset = 0; IsTimeLeft(); offset += kPiece)
    Require(remote_file_pwrite(file, 0, data.data(), kPiece, offset, nullptr));
}

void WriteArchive(kiv_process& process, ar_io_dir* dir) {
  archive* ar = remote_archive_alloc(&process);
  Require(remote_archive_open(ar, dir, "a.qmrf", AR_MODE_APPEND | AR_OPEN_CREATE, nullptr));
  Require(remote_archive_slice_create(ar, AR_SLICE_FULL));
  ar_item* item = nullptr;
  Require(remote_archive_item_add(ar, "item", 0, &item));
  ar_stream* stream = nullptr;
  Require(remote_archive_item_get_write_stream(item, 0, &stream));
  for (uint64_t offset = 0; IsTimeLeft(); offset += kPiece) {
    std::ranges::generate(data, std::rand);  // An archive stores nothing twice.
    Require(remote_archive_stream_write(stream, offset, data.data(), kPiece, 0));
  }
}

// Most of this time the thread holds a lock that the loop needs, or waits for the loop.
void MakeSmallCalls(kiv_process& process) {
  kiv_timer timer;
  init_timer(&process, timer, [] {});
  mod_timer(timer, 1000);
  for (int i = 0; i < 1000; ++i) {
    kiv_job job;
    kiv_job_init(&process, job, [] {});
  }
}

void Work(kiv_process& process, char** arguments) {
  Require(kiv_process_start(process, "early end"));
  orvel_client* client = run_in(process, [&] { return MakeClient(arguments); });
  const std::string_view work = arguments[4];
  while (work == "timing" && IsTimeLeft()) MakeSmallCalls(process);
  if (work != "file" && work != "archive") {
    run_in(process, [&] { return Begin(client, work); });
    for (int caller = 0; work == "calling" && caller < 4; ++caller) {
      std::thread([&process] {
        for (;;) run_in(process, [] {});
      }).detach();
    }
    while (IsTimeLeft()) usleep(1000);
    return;
  }
  ar_io_dir* dir = nullptr;
  Require(remote_ar_io_open_orvel_dir(&process, client, "/1", &dir, nullptr));
  work == "file" ? WriteFile(dir) : WriteArchive(process, dir);
}

int main(int argc, char** argv) {
  if (argc != 7) return 2;
  kiv_set_log_handler([](int level, std::string_view line) {
    if (level <= KIV_LOG_WARNING) std::printf("%.*s\n", int(line.size()), line.data());
  });
  const std::string_view end = argv[6];
  if (end == "return") {
    kiv_process process;
    Work(process, argv + 1);
    return kStatus;
  }
  static kiv_process process;
  if (end == "signal") {
    ends_by_signal = true;
    std::signal(SIGTERM, [](int) { std::exit(kStatus); });
  }
  Work(process, argv + 1);
  if (end == "atexit") std::atexit([] { std::exit(kStatus); });
  if (end == "coroutine") run_in(process, [] { std::exit(kStatus); });
  std::exit(end == "atexit" ? 0 : kStatus);
}
