// Directory listings.
//
//   orvel_dirlist list;
//   int more = orvel_dirlist_start(client, "/1", 0, &list);
//   for (; more > 0; more = orvel_dirlist_next(&list)) use(list.name, list.info);
//   orvel_dirlist_release(&list);
//
// Every start and step returns a positive number when the record holds an entry, 0 at the end, or a
// failure. A listing of more than 256 MiB is -KIV_ERR_PROTOCOL. Under version 2 a step may fetch a
// page, and so fail. Entries whose names would lead out of a folder ("..", "a/b") are left out, but
// for those of orvel_dirlist_ll_start and, under version 1, of a client with a token.
#pragma once

#include <cstdint>
#include <deque>
#include <functional>
#include <string>

#include "liborvel_client/file_info.h"
#include "platform/export.h"

struct orvel_client;

// Asks for each entry's information; protocol version 1 always sends it.
inline constexpr uint32_t kOrvelDirlistWithInfo = 1;

struct orvel_dirlist_entry {
  std::string name;
  orvel_file_info info;
};

struct orvel_dirlist {
  orvel_client* client = nullptr;  // Not counted.

  // The current entry.
  std::string name;
  orvel_file_info info;

  // The library's: what has been fetched and, if the gateway lists page by page, how to get more.
  std::deque<orvel_dirlist_entry> entries_left;
  std::function<int(std::deque<orvel_dirlist_entry>&)> next_page;
};

// Lists `path`, as fits the kind of account (paths.h). -KIV_ERR_INVALID_PARAMS if it does not begin
// with '/'. Only "/" has one at its end: version 1 finds "/1/" empty. A directory that does not
// exist is empty; for the starts below, version 2 says -KIV_ERR_NOT_FOUND.
TRELVIK_EXPORT int orvel_dirlist_start(orvel_client* client, const std::string& path,
                                       uint32_t flags, orvel_dirlist* list);

TRELVIK_EXPORT int orvel_dirlist_next(orvel_dirlist* list);

// Frees what the listing holds. Harmless after a start that failed.
TRELVIK_EXPORT void orvel_dirlist_release(orvel_dirlist* list);

// The gateway's own names that begin with `prefix`.
TRELVIK_EXPORT int orvel_dirlist_ll_start(orvel_client* client, const std::string& prefix,
                                          uint32_t flags, orvel_dirlist* list);

// The directories of an ordinary account, and the files in one of them ("/dir" or "dir").
TRELVIK_EXPORT int orvel_dirlist_1stlevel_start(orvel_client* client, uint32_t flags,
                                                orvel_dirlist* list);
TRELVIK_EXPORT int orvel_dirlist_2ndlevel_start(orvel_client* client, const std::string& dir,
                                                uint32_t flags, orvel_dirlist* list);

// "/", "/account" or "/account/subaccount" of a web client; any other path is -KIV_ERR_INVALID.
TRELVIK_EXPORT int orvel_dirlist_web_start(orvel_client* client, const std::string& path,
                                           uint32_t flags, orvel_dirlist* list);
