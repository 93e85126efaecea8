#pragma once

// The requests that files and directories of the file layer answer through IOCTL. Fields marked
// "out" are filled when the request succeeds. Times are milliseconds since 1970 UTC.

#include <cstdint>

#include "trelvik/core/text/string.h"
#include "trelvik/file/file_object.h"

// The base of the request with the code `code`.
template <uint64_t code>
struct ioctl_request : ioctl_argument {
  static constexpr uint64_t kCode = code;
  ioctl_request() : ioctl_argument(code) {}
};

// --- To an open file ---

// The disk sector under the current position.
struct get_sector_request : ioctl_request<RequestCode("GSEC")> {
  int64_t Sector = 0;  // out: -1 when the position has no place on the disk
  int64_t Count = 0;   // out: sectors from there to the end of the file system's block
  bool Flag = false;   // out: false for local files
};

// Any `ioctl` of the host. The file's last error stays untouched.
struct host_ioctl_request : ioctl_request<RequestCode("UIOC")> {
  int32_t Request = 0;
  void* Argument = nullptr;
  int32_t Result = 0;       // out
  int32_t ErrorNumber = 0;  // out: errno, when the result is not 0
};

// The BSD file flags.
struct get_mac_flags_request : ioctl_request<RequestCode("GMUF")> {
  uint32_t Flags = 0;  // out
};

struct set_mac_flags_request : ioctl_request<RequestCode("SMUF")> {
  uint32_t Flags = 0;
};

// The inode flags in the style of ext2. No file of this layer knows them.
struct get_ext2_flags_request : ioctl_request<RequestCode("GUFL")> {
  uint32_t Flags = 0;  // out
};

// From now on every write goes to the end of the file.
struct set_append_mode_request : ioctl_request<RequestCode("SAMI")> {};

// Gives the space of a range back; it reads as zeros afterwards.
struct deallocate_request : ioctl_request<RequestCode("SDAT")> {
  int64_t Offset = 0;
  int64_t Length = 0;
};

struct file_times {
  int64_t Modification = 0;
  int64_t Creation = 0;  // not kept by local files
  int64_t Access = 0;
};

struct set_file_times_request : ioctl_request<RequestCode("SFTM")> {
  file_times Times;
};

// --- To a directory (backup/chunk_stream.h holds two more) ---

// Unsupported for a symbolic link.
struct set_entry_times_request : ioctl_request<RequestCode("STME")> {
  Common::StringView Name;
  file_times Times;
};

struct get_entry_mac_flags_request : ioctl_request<RequestCode("GMFN")> {
  Common::StringView Name;
  uint32_t Flags = 0;  // out
};

struct set_entry_mac_flags_request : ioctl_request<RequestCode("SMFN")> {
  Common::StringView Name;
  uint32_t Flags = 0;
};

// Leaves the directory's last error as it is when it succeeds.
struct get_file_system_request : ioctl_request<RequestCode("GFST")> {
  Common::String Name;  // out: in upper case; empty for a file system that we do not know
};

// The device that holds the directory or, while that does not exist, its nearest ancestor.
struct get_volume_request : ioctl_request<RequestCode("GSYP")> {
  Common::String Path;       // out: the directory's FullPath
  uint32_t DeviceMajor = 0;  // out
  uint32_t DeviceMinor = 0;  // out
};
