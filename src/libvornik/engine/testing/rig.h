// What the engine's own tests share. All of it runs in a coroutine.
#pragma once

#include <optional>
#include <string>

#include "libkiv_io/testing/co_test.h"
#include "libvornik/engine/pagevec.h"
#include "libvornik/engine/volumes.h"
#include "libvornik/io/testing/owned_handles.h"
#include "libvornik/testing/faulty_dir.h"
#include "tests/support/temp_dir.h"

inline constexpr uint64_t kPage = AR_PAGE_SIZE;
inline constexpr uint32_t kShareFeatures = 0x605;

OwnedDir OpenFolder(const std::string& path);
OwnedDir OpenObjectStore(const std::string& path);

// An engine that is bound to a directory while it lives.
struct Engine : ar_io {
  Engine(ar_io_dir* directory, ar_mode open_mode, const std::string& archive = "a.qmrf") {
    ar_io_set_dir(this, directory, archive, open_mode);
  }
  ~Engine() { EXPECT_EQ(ar_io_fini(this, nullptr), 0); }
};

// Queues DATA pages whose bytes follow from their numbers and `version`.
int WritePages(ar_io& io, uint64_t first, uint32_t count, uint32_t version = 0,
               uint8_t write_class = 0);
// Reads such pages: the first error, else 0 if they have those bytes and 1 if not.
int CheckPages(ar_io& io, uint64_t first, uint32_t count, uint32_t version = 0);

// An engine for "a.qmrf" in a new folder, behind a FaultyDir. No page may be held at its end.
struct Rig {
  explicit Rig(ar_mode mode = AR_MODE_APPEND, std::optional<uint32_t> features = {},
               OwnedDir (*open)(const std::string&) = OpenFolder);
  ~Rig();

  // Writes and syncs pages from 0 on, and forgets them and the calls.
  void Fill(uint32_t count);
  // The reads or writes so far, each as "first page+count" within its file.
  std::vector<std::string> Requests(const std::string& op) const;
  // Changes the archive's first file behind the engine's back.
  void Flip(uint64_t offset, uint8_t bits) const;

  TestSupport::TempDir folder;
  std::string path = folder / "a.qmrf";
  FaultyDir dir;
  ar_io io;
};

// Lets time pass until it holds, at most half a minute.
void AwaitThat(const std::function<bool()>& condition);

// Runs the current test once more in another process, where `FirstProcessSays` gives `message`
// rather than nothing, and expects it to pass.
void RunInSecondProcess(const std::string& message);
std::optional<std::string> FirstProcessSays();
