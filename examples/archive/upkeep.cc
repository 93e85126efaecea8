#include <libkiv_io/log.h>
#include <libvornik/upkeep.h>

#include <ctime>
#include <iomanip>
#include <iostream>

#include "jobs.h"

int ListBackups(archive* ar) {
  ar_slice_list list;
  int more = ar_slice_list_start(ar, &list);
  for (; more > 0; more = ar_slice_list_next(&list)) {
    const std::time_t time = list.slice.ctime / 1000;
    std::cout << list.slice.id << std::put_time(std::localtime(&time), "  %F %R")
              << (list.slice.unfinished ? "  unfinished\n" : "\n");
  }
  return more;
}

int Verify(archive* ar) {
  kiv_set_log_handler([](int level, std::string_view line) {  // It names the damaged files.
    if (level == KIV_LOG_ERROR) std::cerr << line << '\n';
  });
  const int trees = archive_validate_trees(KIV_LOG_ERROR, ar, nullptr);
  return First(trees, archive_validate_segments(KIV_LOG_ERROR, ar, /*slice_id=*/0, nullptr));
}

int Prune(archive* ar, uint32_t kept) {
  if (archive_slice_unfinished(ar)) {  // It is in the way, but must not begin anew for nothing.
    if (archive_get_slice_cnt(ar) <= kept + 1) return 0;
    ar_slice open;
    int result = ar_slice_last(ar, &open, /*also_open=*/true, /*full_only=*/false);
    if (result == 0) result = archive_slice_rm(ar, open.id, nullptr);
    if (result < 0) return result;
  }
  ar_slice_list list;
  int more = ar_slice_list_start(ar, &list);
  while (more > 0 && archive_get_slice_cnt(ar) > kept) {
    more = archive_slice_rm(ar, list.slice.id, nullptr);
    if (more == 0) more = ar_slice_list_next(&list);
  }
  ar_slice_list_release(&list);
  return more < 0 ? more : 0;
}
