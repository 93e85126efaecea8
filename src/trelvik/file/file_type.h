#pragma once

#include <cstdint>

// Kinds of entries, of drives and of special folders. The numbers are stored in backup streams.
enum class file_type : uint32_t {
  regular = 0,  // also whatever a directory does not tell apart
  character_device = 1,
  block_device = 2,
  fifo = 3,
  socket = 4,
  symbolic_link = 5,
  foreign_regular = 6,  // of other systems; backed up and restored as a regular file

  directory = 128,
  // Directories of other systems that stand for another place: removed without a look inside.
  directory_link = 150,
  directory_junction = 151,
  mount_point = 155,

  local_drive = 131,
  storage_drive = 132,
  unknown_drive = 137,

  application_support = 143,
  home = 144,
  profile = 145,  // the home folder, on this system
  temporary = 149,
  logs = 156,
};

constexpr bool IsDirectory(file_type type) { return type >= file_type::directory; }

constexpr bool IsRegularFile(file_type type) {
  return type == file_type::regular || type == file_type::foreign_regular;
}

constexpr bool IsDevice(file_type type) {
  return type == file_type::character_device || type == file_type::block_device;
}
