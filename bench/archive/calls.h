// The library's functions that the program uses, once for coroutines and once for a plain thread.
#pragma once

#include "libvornik/remote_api.h"
#include "libvornik/upkeep.h"

struct Calls {
  decltype(&archive_slice_create) slice_create;
  decltype(&archive_slice_finish) slice_finish;
  decltype(&ar_slice_last) slice_last;
  decltype(&archive_slice_query) slice_query;
  decltype(&archive_slice_rm) slice_rm;
  decltype(&archive_commit) commit;
  decltype(&archive_punch_holes) punch_holes;
  decltype(&archive_validate_trees) validate_trees;
  decltype(&archive_validate_segments) validate_segments;

  decltype(&ar_item_list_start) list_start;
  decltype(&ar_item_list_next) list_next;

  decltype(&archive_item_add) item_add;
  decltype(&archive_item_open_by_info) item_open_by_info;
  decltype(&archive_item_set_user_value) item_set_user_value;
  decltype(&archive_item_complete) item_complete;
  decltype(&archive_item_close) item_close;
  decltype(&archive_item_del) item_del;
  decltype(&archive_item_read_simple) item_read;

  decltype(&archive_item_get_write_stream) get_write_stream;
  decltype(&archive_stream_write_shbuf) stream_write;
  decltype(&archive_stream_truncate) stream_truncate;
  decltype(&archive_stream_close) stream_close;
};

// Those that the calling thread may use.
const Calls& Library();
