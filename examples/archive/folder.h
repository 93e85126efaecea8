// Open folders, and what they hold. What is opened from there is found whatever happens meanwhile
// to the folder's name or its disk, and no link leads elsewhere.
#pragma once

#include <sys/stat.h>

#include <map>
#include <string>

#include "jobs.h"

// A path that leads to this open folder. It ends with a slash.
std::string PathOf(const kiv_co_file& folder);

struct Opened {
  kiv_co_file_ptr file;
  struct stat status;
  std::string target;  // Of a link.
};

struct Folder {
  std::string name;  // In the archive; it ends with a slash.
  Opened opened;
  kiv_stat status;
  std::map<std::string, kiv_stat> entries;  // The names of folders end with a slash.
  bool is_listed = false;                   // Completely.
};

// Both run on a worker. If something of another kind has the name now, it is ENOENT.
kiv_sys_result Open(const kiv_co_file& folder, const std::string& name, Kind kind, Opened* opened);
// Opens the folder of this name, with its slash, and lists it.
kiv_sys_result Enter(const kiv_co_file& above, std::string name, Folder* folder);
