// Backs a tree of files up into an archive and brings it back, on the library's public headers
// alone. `compare`, in this folder, measures it beside other programs.

#include <charconv>
#include <cstdio>
#include <functional>
#include <string>
#include <vector>

#include "backup.h"
#include "calls.h"
#include "libkiv_io/log.h"
#include "restore.h"
#include "session.h"
#include "work.h"

namespace {

constexpr const char* kUsage =
    R"(usage: archive_bench [--plain-thread] COMMAND

  backup FOLDER TREE           stores TREE as a new slice of the archive "bench" in FOLDER
  restore FOLDER OUT [SLICE]   writes a slice into OUT; by default the last finished one
  validate FOLDER              checks the archive's trees and reads all of its data
  remove FOLDER SLICE          removes a slice and gives its space back

With ARCHIVE_PASSWORD set the archive is encrypted. The work is done by several coroutines in the
event loop; with --plain-thread, by the main thread, one file at a time.
)";

uint32_t SliceId(const std::string& text) {
  uint32_t id = 0;
  const char* end = text.data() + text.size();
  const auto [stop, failure] = std::from_chars(text.data(), end, id);
  if (failure != std::errc() || stop != end) Fail("find slice", text, "that is no number");
  return id;
}

void PrintSlice(uint32_t id) {
  if (std::printf("slice %u\n", id) < 0 || std::fflush(stdout) != 0) {
    Fail("print", "the slice's id", "the output is not writable");
  }
}

void Validate(archive* ar) {
  Check(Library().validate_trees(KIV_LOG_ERROR, ar, nullptr), "validate", "the trees");
  Check(Library().validate_segments(KIV_LOG_ERROR, ar, 0, nullptr), "validate", "the data");
}

void Remove(archive* ar, uint32_t slice_id) {
  Check(Library().slice_rm(ar, slice_id, nullptr), "remove slice", std::to_string(slice_id));
  Check(Library().punch_holes(ar), "punch", "holes");
}

// Gives the program's status.
int Run(const std::vector<std::string>& words, bool plain_thread) {
  const auto with_archive = [&](uint32_t mode, const std::function<void(archive*)>& work) {
    kiv_process process;
    Check(kiv_process_start(process, "archive_bench"), "start", "the event loop");
    const Session session(process, words[1], mode);
    if (plain_thread) return work(session.Archive());
    run_in(process, [&] { work(session.Archive()); });
  };
  const auto is = [&](const char* command, std::size_t operands) {
    return words.size() == operands + 1 && words[0] == command;
  };

  bool is_whole = true;
  if (is("backup", 2)) {
    const Tree tree(words[2]);
    MakeFolder(words[1]);
    with_archive(AR_MODE_APPEND | AR_OPEN_CREATE, [&](archive* ar) {
      const BackupResult result = BackUp(ar, tree);
      PrintSlice(result.SliceId);
      is_whole = result.IsWhole;
    });
  } else if (is("restore", 2)) {
    with_archive(AR_MODE_READONLY, [&](archive* ar) { Restore(ar, std::nullopt, words[2]); });
  } else if (is("restore", 3)) {
    with_archive(AR_MODE_READONLY, [&](archive* ar) { Restore(ar, SliceId(words[3]), words[2]); });
  } else if (is("validate", 1)) {
    with_archive(AR_MODE_READONLY, Validate);
  } else if (is("remove", 2)) {
    with_archive(AR_MODE_APPEND, [&](archive* ar) { Remove(ar, SliceId(words[2])); });
  } else {
    std::fputs(kUsage, stderr);
    return 2;
  }
  return is_whole ? 0 : 1;
}

}  // namespace

int main(int argc, char** argv) {
  kiv_set_log_level(KIV_LOG_ERROR);
  kiv_set_log_handler([](int, std::string_view line) {
    std::fprintf(stderr, "%.*s\n", static_cast<int>(line.size()), line.data());
  });
  const bool plain_thread = argc > 1 && argv[1] == std::string_view("--plain-thread");
  return Run({argv + (plain_thread ? 2 : 1), argv + argc}, plain_thread);
}
