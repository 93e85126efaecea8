// Every message of protocol version 1 but the handshake: its function ids, and the fields of its
// request and of its answer in the order of the wire (connect/fields.h). Both the client's
// operations and the exported codec (codec.h) go by these records.
//
// A field called `unknown` is one whose meaning only the gateway knows.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "liborvel_client/connect/fields.h"
#include "liborvel_client/file_info.h"
#include "liborvel_client/v1/names.h"

// The ids of messages that have several forms.
inline constexpr uint64_t kV1Append = 0xb39be649352837a0;
inline constexpr uint64_t kV1AppendTruncate = 0x3f77f91a127042a4;
inline constexpr uint64_t kV1AppendUnlocked = 0x102240c4e493da33;
inline constexpr uint64_t kV1PunchHolesSparse = 0x9829a4998973610a;
inline constexpr uint64_t kV1PunchHolesPlain = 0xbb5d9c373c4cee9c;
inline constexpr uint64_t kV1Dirlist = 0x47fa157df7d1ccb7;
inline constexpr uint64_t kV1Dirlistex = 0x7b88c836046c5142;
inline constexpr uint64_t kV1DirlistSizesOnly = 0xecc20f6b19aa0135;
inline constexpr uint64_t kV1FileInfo = 0x03c0619be3f3c540;
inline constexpr uint64_t kV1FileInfoTyped = 0xd0127dd63c02f3b7;
inline constexpr uint64_t kV1FileInfoShort = 0x937954ec2fc6df5d;
inline constexpr uint64_t kV1FileSizeExtended = 0xac7b685ec32afb63;
inline constexpr uint64_t kV1UnlinkWithLock = 0xa164c38b156b6f33;

// The flags of an open request.
inline constexpr uint8_t kV1OpenCreate = 0x01;
inline constexpr uint8_t kV1OpenTruncate = 0x02;
inline constexpr uint8_t kV1OpenReplaceLocks = 0x08;
inline constexpr uint8_t kV1OpenOptionalFeature = 0x10;

// The envelopes. A stream request has the connection to itself, and so needs no invoke id.

template <uint64_t kDefaultId>
struct v1_stream_request {
  uint64_t fn_id = kDefaultId;
};

template <uint64_t kDefaultId>
struct v1_short_request : v1_stream_request<kDefaultId> {
  uint64_t invoke_id = 0;
};

struct v1_stream_answer {
  uint32_t err = 0;  // A gateway code; unless it is 0 there is no body.
  static void fields(auto& /*io*/, auto& /*m*/) {}
};

struct v1_short_answer : v1_stream_answer {
  uint64_t invoke_id = 0;  // For a reader: the one it expects.
};

// An answer that tells where to go instead, when its code is a redirection.
using orvel_v1_redirect = std::array<uint8_t, 24>;
struct v1_redirectable {
  orvel_v1_redirect redirect{};
};

struct v1_file_answer : v1_short_answer, v1_redirectable {};

// A request that names a file and nothing else.
template <uint64_t kDefaultId>
struct v1_file_request : v1_short_request<kDefaultId> {
  v1_file_name file;
  static void fields(auto& io, auto& m) { io.file(m.file); }
};

// A request that names a file and its lock.
template <uint64_t kDefaultId>
struct v1_locked_file_request : v1_short_request<kDefaultId> {
  v1_file_name file;
  uint64_t lock_id = 0;
  static void fields(auto& io, auto& m) {
    io.file(m.file);
    io(m.lock_id);
  }
};

// Opening and locking.

struct orvel_onwire_v1req_open : v1_short_request<0x56525704dd904e10> {
  v1_file_name file;
  uint8_t flags = 0;
  uint64_t lock_id = 0;
  uint8_t lock_level = 0;
  static void fields(auto& io, auto& m) {
    io.file(m.file);
    io(m.flags, m.lock_id, m.lock_level);
  }
};
struct orvel_onwire_v1resp_open : v1_file_answer {
  uint64_t lock_id = 0;
  uint64_t mtime_us = 0;
  uint64_t size = 0;
  uint64_t ondisk_size = 0;
  static void fields(auto& io, auto& m) { io(m.lock_id, m.mtime_us, m.size, m.ondisk_size); }
};

struct orvel_onwire_v1req_lock : v1_short_request<0x75197f49275c44b9> {
  v1_file_name file;
  uint64_t lock_id = 0;
  uint8_t lock_level = 0;
  static void fields(auto& io, auto& m) {
    io.file(m.file);
    io(m.lock_id, m.lock_level);
  }
};
struct orvel_onwire_v1resp_lock : v1_file_answer {
  uint64_t lock_id = 0;
  static void fields(auto& io, auto& m) { io(m.lock_id); }
};

using orvel_onwire_v1req_unlock = v1_locked_file_request<0xae9dd83cb44e4aca>;
using orvel_onwire_v1resp_unlock = v1_file_answer;

using orvel_onwire_v1req_renounce_ownership = v1_file_request<0xa1bd0d7c1d60923f>;

// A file's data. Samples follow the answers of read and append (samples.h).

struct orvel_onwire_v1req_read : v1_stream_request<0xcd4348aa14506957> {
  v1_file_name file;
  uint64_t offset = 0;
  uint64_t length = 0;
  static void fields(auto& io, auto& m) {
    io.file(m.file);
    io(m.offset, m.length);
  }
};
struct orvel_onwire_v1resp_read : v1_stream_answer, v1_redirectable {
  uint32_t sample_size = 0;
  static void fields(auto& io, auto& m) { io(m.sample_size); }
};

struct orvel_onwire_v1req_append : v1_stream_request<kV1Append> {
  static constexpr uint64_t kForms[] = {kV1Append, kV1AppendTruncate, kV1AppendUnlocked};
  v1_file_name file;
  uint64_t lock_id = 0;
  static void fields(auto& io, auto& m) {
    if (m.fn_id == kV1AppendUnlocked) return io.text(m.file.name, kV1NameCapacity);
    io.file(m.file);
    io(m.lock_id);
  }
};
struct orvel_onwire_v1resp_append : v1_stream_answer, v1_redirectable {
  static constexpr auto& kForms = orvel_onwire_v1req_append::kForms;
  uint64_t fn_id = kV1Append;
  uint32_t typical_sample_size = 0;
  uint32_t first_sample_size = 0;
  uint64_t offset = 0;  // Where the first sample will land.
  uint64_t upload_limit = 0;
  static void fields(auto& io, auto& m) {
    io(m.typical_sample_size);
    if (m.fn_id != kV1AppendTruncate) io(m.first_sample_size, m.offset);
    io(m.upload_limit);
  }
};

// The caller sends, and reads, `count` 64-bit values after it: the start and end of each range.
struct orvel_onwire_v1req_punch_holes : v1_short_request<kV1PunchHolesSparse> {
  static constexpr uint64_t kForms[] = {kV1PunchHolesSparse, kV1PunchHolesPlain};
  v1_file_name file;
  uint64_t lock_id = 0;
  uint32_t count = 0;
  static void fields(auto& io, auto& m) {
    if (m.fn_id == kV1PunchHolesPlain) {
      io.text(m.file.name, kV1NameCapacity);
    } else {
      io.file(m.file);
      io(m.lock_id);
    }
    io(m.count);
  }
};
using orvel_onwire_v1resp_punch_holes = v1_file_answer;

struct orvel_onwire_v1req_punch_onehole : v1_short_request<0x83e93bb00a249b34> {
  std::string name;
  std::array<uint64_t, 2> unknown{};
  static void fields(auto& io, auto& m) {
    io.text(m.name, kV1NameCapacity);
    io(m.unknown[0], m.unknown[1]);
  }
};
using orvel_onwire_v1resp_punch_onehole = v1_file_answer;

// Listing.

struct orvel_onwire_v1req_dirlist : v1_short_request<kV1Dirlist> {
  static constexpr uint64_t kForms[] = {kV1Dirlist, kV1Dirlistex, kV1DirlistSizesOnly};
  std::string prefix;
  static void fields(auto& io, auto& m) { io.text(m.prefix, kV1SuffixCapacity); }
};
// `count` entries follow it, and in the form with sizes only the tail.
struct orvel_onwire_v1resp_dirlist : v1_short_answer {
  static constexpr auto& kForms = orvel_onwire_v1req_dirlist::kForms;
  uint64_t fn_id = kV1Dirlist;
  uint32_t count = 0;
  uint64_t tail = 0;
  static void fields(auto& io, auto& m) { io(m.count); }
};
struct orvel_onwire_v1resp_dirlist_entry {
  static constexpr auto& kForms = orvel_onwire_v1req_dirlist::kForms;
  uint64_t fn_id = kV1Dirlist;
  std::string name;
  uint8_t type = 0;
  uint64_t mtime_us = 0;
  uint64_t size = 0;
  uint64_t ondisk_size = 0;
  static void fields(auto& io, auto& m) {
    io.text(m.name, kV1SuffixCapacity);
    if (m.fn_id == kV1DirlistSizesOnly) return io(m.size);
    if (m.fn_id == kV1Dirlistex) io(m.type);
    io(m.mtime_us, m.size, m.ondisk_size);
  }
};

// Information about a file.

using orvel_onwire_v1req_getfilesize = v1_file_request<kV1FileSizeExtended>;
struct orvel_onwire_v1resp_getfilesize : v1_file_answer {
  uint64_t fn_id = kV1FileSizeExtended;
  uint64_t size = 0;
  std::array<uint64_t, 2> unknown{};
  static void fields(auto& io, auto& m) {
    io(m.size);
    if (m.fn_id == kV1FileSizeExtended) io(m.unknown[0], m.unknown[1]);
  }
};

using orvel_onwire_v1req_getfilestat = v1_file_request<kV1FileInfo>;
struct orvel_onwire_v1resp_getfilestat : v1_file_answer {
  uint64_t fn_id = kV1FileInfo;
  uint64_t mtime_us = 0;
  uint64_t size = 0;
  uint64_t ondisk_size = 0;
  uint8_t type = 0;
  static void fields(auto& io, auto& m) {
    io(m.mtime_us, m.size);
    if (m.fn_id != kV1FileInfoShort) io(m.ondisk_size);
    if (m.fn_id == kV1FileInfoTyped) io(m.type);
  }
};

using orvel_onwire_v1req_get_file_state = v1_file_request<0x9f73956602fb78d1>;
struct orvel_onwire_v1resp_get_file_state : v1_file_answer {
  std::string state;
  static void fields(auto& io, auto& m) { io.text(m.state, 4096); }
};

struct orvel_onwire_v1req_get_alloc_info : v1_short_request<0xcb18ef28539e65b6> {
  v1_file_name file;
  uint64_t unknown = 0;
  static void fields(auto& io, auto& m) {
    io.file(m.file);
    io(m.unknown);
  }
};
struct orvel_onwire_v1resp_get_alloc_info : v1_short_answer {
  std::array<uint32_t, 2> unknown{};
  std::vector<uint32_t> values;
  static void fields(auto& io, auto& m) {
    io(m.unknown[0], m.unknown[1]);
    io.list(m.values, uint32_t{256}, [&](auto& value) { io(value); });
  }
};

// Snapshots.

struct orvel_onwire_v1req_create_snapshot : v1_short_request<0x0a1d10feff9cb4b6> {
  v1_file_name file;
  uint64_t lock_id = 0;
  uint64_t offset = 0;
  static void fields(auto& io, auto& m) {
    io.file(m.file);
    io(m.lock_id, m.offset);
  }
};
using orvel_onwire_v1resp_create_snapshot = v1_file_answer;

using orvel_onwire_v1req_get_snapshots = v1_locked_file_request<0x1638f513da1ae77e>;
struct orvel_onwire_v1resp_get_snapshots : v1_file_answer {
  orvel_snapshots snapshots;
  static void fields(auto& io, auto& m) {
    io(m.snapshots.lifetime_hr);
    io.list(m.snapshots.entries, uint16_t{UINT16_MAX},
            [&](auto& entry) { io(entry.first, entry.second); });
  }
};

// Space.

struct orvel_onwire_v1req_get_space_usage : v1_short_request<0xf498eaf781fde6ec> {
  std::string prefix;
  static void fields(auto& io, auto& m) { io.text(m.prefix, 8); }
};
struct orvel_onwire_v1resp_get_space_usage : v1_short_answer {
  uint64_t data_hard_limit = 0;
  uint64_t data_soft_limit = 0;
  uint64_t data_current = 0;
  std::array<uint64_t, 3> unknown{};
  static void fields(auto& io, auto& m) {
    io(m.data_hard_limit, m.data_soft_limit, m.data_current);
    io(m.unknown[0], m.unknown[1], m.unknown[2]);
  }
};

struct orvel_onwire_v1req_getstoragesize : v1_short_request<0xb592bab6bf379040> {
  v1_file_name file;
  uint8_t unknown = 0;
  static void fields(auto& io, auto& m) {
    io.file(m.file);
    io(m.unknown);
  }
};
struct orvel_onwire_v1resp_getstoragesize : v1_file_answer {
  std::array<uint64_t, 3> unknown{};
  static void fields(auto& io, auto& m) { io(m.unknown[0], m.unknown[1], m.unknown[2]); }
};

// Deleting and renaming.

struct orvel_onwire_v1req_unlinkfile : v1_short_request<kV1UnlinkWithLock> {
  v1_file_name file;
  uint64_t lock_id = 0;
  static void fields(auto& io, auto& m) {
    io.file(m.file);
    if (m.fn_id == kV1UnlinkWithLock) io(m.lock_id);
  }
};
using orvel_onwire_v1resp_unlinkfile = v1_file_answer;

// Two files travel as both names and then both suffixes.
void v1_file_pair_fields(auto& io, auto& first, auto& second) {
  io.text(first.name, kV1NameCapacity);
  io.text(second.name, kV1NameCapacity);
  io.text(first.suffix, kV1SuffixCapacity);
  io.text(second.suffix, kV1SuffixCapacity);
}

struct orvel_onwire_v1req_renamefile : v1_short_request<0x06e3bc0c13fb4d1a> {
  v1_file_name from;
  v1_file_name to;
  uint64_t lock_id = 0;
  static void fields(auto& io, auto& m) {
    v1_file_pair_fields(io, m.from, m.to);
    io(m.lock_id);
  }
};
using orvel_onwire_v1resp_renamefile = v1_file_answer;

struct orvel_onwire_v1req_swapfiles : v1_short_request<0xa6332ff2ac61efd6> {
  v1_file_name first;
  v1_file_name second;
  std::array<uint64_t, 2> unknown{};
  static void fields(auto& io, auto& m) {
    v1_file_pair_fields(io, m.first, m.second);
    io(m.unknown[0], m.unknown[1]);
  }
};
using orvel_onwire_v1resp_swapfiles = v1_short_answer;

template <uint64_t kId>
struct v1_renameacc_request : v1_short_request<kId> {
  std::array<std::string, 4> unknown;
  static void fields(auto& io, auto& m) {
    for (auto& text : m.unknown) io.text(text, kV1SuffixCapacity);
  }
};
using orvel_onwire_v1req_renameacc_grant = v1_renameacc_request<0xac91faee3daa0b84>;
using orvel_onwire_v1resp_renameacc_grant = v1_short_answer;
using orvel_onwire_v1req_renameacc_confirm = v1_renameacc_request<0xbf691bd9aae84c71>;
using orvel_onwire_v1resp_renameacc_confirm = v1_short_answer;
