// The messages of protocol version 2 about files and directories: each one's function number, its
// fields in the order of the wire (session/fields.h), and its line in the log. Both the client's
// operations and the exported codecs (admin/codec.h) go by these records.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "libkiv_io/format.h"
#include "liborvel_client/dirlist.h"
#include "liborvel_client/file.h"
#include "liborvel_client/session/fields.h"

// Lets a handle be claimed in another session. A secret: no line of the log has it.
using orvel_wtoken = std::array<uint64_t, 2>;

// The block that may end some responses. A reader must know beforehand; the client never asks.
struct v2_trailer {
  bool long_form = false;
  std::array<char, 24> bytes{};
  static void fields(auto& io, auto& m) {
    if (m.long_form) io.bytes(m.bytes.data(), m.bytes.size());
  }
};

// A response that says nothing.
struct v2_empty_response {
  v2_trailer trailer;
  static void fields(auto& io, auto& m) { v2_trailer::fields(io, m.trailer); }
  std::string describe() const { return ""; }
};

// Handles.

struct orvel_req_open_read {
  static constexpr uint16_t kFnId = 10;
  uint16_t flags = 0;
  std::string path;
  static void fields(auto& io, auto& m) {
    io(m.flags);
    io.texts(m.path);
  }
  std::string describe() const {
    return kiv_format(".flags = %#x, .path = '%s'", flags, path.c_str());
  }
};
struct orvel_resp_open_read {
  uint64_t h = 0;
  uint64_t rgen = 0;
  uint64_t size = 0;
  uint64_t ondisk_size = 0;
  uint64_t mtime_ns = 0;
  v2_trailer trailer;
  static void fields(auto& io, auto& m) {
    io(m.h, m.rgen, m.size, m.ondisk_size, m.mtime_ns);
    v2_trailer::fields(io, m.trailer);
  }
  std::string describe() const {
    return kiv_format(".h = %#jx, .rgen = %ju, .size = %#jx, .ondisk_size = %#jx, .mtime_ns = %ju",
                      h, rgen, size, ondisk_size, mtime_ns);
  }
};

struct orvel_req_open_write : orvel_req_open_read {
  static constexpr uint16_t kFnId = 11;
  static constexpr uint16_t kCreate = 1;
  static constexpr uint16_t kTruncate = 2;
  static constexpr uint16_t kOptionalFeature = 4;
};
struct orvel_resp_open_write {
  uint64_t h = 0;
  uint64_t rgen = 0;
  uint64_t wgen = 0;
  orvel_wtoken wtoken{};
  uint64_t size = 0;
  uint64_t ondisk_size = 0;
  uint64_t mtime_ns = 0;
  v2_trailer trailer;
  static void fields(auto& io, auto& m) {
    io(m.h, m.rgen, m.wgen, m.wtoken[0], m.wtoken[1], m.size, m.ondisk_size, m.mtime_ns);
    v2_trailer::fields(io, m.trailer);
  }
  std::string describe() const {
    return kiv_format(
        ".h = %#jx, .rgen = %ju, .wgen = %ju, .size = %#jx, .ondisk_size = %#jx, .mtime_ns = %ju",
        h, rgen, wgen, size, ondisk_size, mtime_ns);
  }
};

struct orvel_req_open_replica {
  static constexpr uint16_t kFnId = 53;
  std::string path;
  std::string master_id;
  std::string file_uid;
  uint64_t master_fsize = 0;
  uint16_t flags = 0;
  static void fields(auto& io, auto& m) {
    io(m.master_fsize);
    io.flags(m.flags, 3);
    io.texts(m.path, m.master_id, m.file_uid);
  }
  std::string describe() const {
    return kiv_format(
        ".path = '%s', .master_id = '%s', .file_uid = '%s', .flags = %#x, master_fsize = %ju",
        path.c_str(), master_id.c_str(), file_uid.c_str(), flags, master_fsize);
  }
};
using orvel_resp_open_replica = orvel_resp_open_write;

struct orvel_req_claim_write_opened {
  static constexpr uint16_t kFnId = 12;
  uint16_t flags = 0;
  uint64_t last_sync_offset = 0;
  orvel_wtoken wtoken{};
  std::string path;
  static void fields(auto& io, auto& m) {
    io(m.flags, m.last_sync_offset, m.wtoken[0], m.wtoken[1]);
    io.texts(m.path);
  }
  std::string describe() const {
    return kiv_format(".flags = %#x, .last_sync_offset = %#jx, .path = '%s'", flags,
                      last_sync_offset, path.c_str());
  }
};
struct orvel_resp_claim_write_opened {
  uint64_t h = 0;
  uint64_t rgen = 0;
  uint64_t wgen = 0;
  uint64_t last_sync_offset = 0;
  uint64_t ondisk_size = 0;
  uint64_t mtime_ns = 0;
  v2_trailer trailer;
  static void fields(auto& io, auto& m) {
    io(m.h, m.rgen, m.wgen, m.last_sync_offset, m.ondisk_size, m.mtime_ns);
    v2_trailer::fields(io, m.trailer);
  }
  std::string describe() const {
    return kiv_format(
        ".h = %#jx, .rgen = %ju, .wgen = %ju, .last_sync_offset = %#jx, .ondisk_size = %#jx, "
        ".mtime_ns = %ju",
        h, rgen, wgen, last_sync_offset, ondisk_size, mtime_ns);
  }
};

struct orvel_req_close {
  static constexpr uint16_t kFnId = 13;
  uint64_t h = 0;
  static void fields(auto& io, auto& m) { io(m.h); }
  std::string describe() const { return kiv_format(".h = %#jx", h); }
};

struct orvel_req_advance_rgen {
  static constexpr uint16_t kFnId = 26;
  uint64_t h = 0;
  uint64_t wgen = 0;
  static void fields(auto& io, auto& m) { io(m.h, m.wgen); }
  std::string describe() const { return kiv_format(".h = %#jx, .wgen = %ju", h, wgen); }
};
struct orvel_resp_advance_rgen {
  uint64_t rgen = 0;
  static void fields(auto& io, auto& m) { io(m.rgen); }
  std::string describe() const { return kiv_format(".rgen = %ju", rgen); }
};

// A file's data.

// The response is the bytes.
struct orvel_req_pread {
  static constexpr uint16_t kFnId = 20;
  uint64_t h = 0;
  uint64_t offset = 0;
  uint32_t size = 0;
  uint16_t flags = 0;
  static void fields(auto& io, auto& m) {
    io(m.h, m.offset, m.size);
    io.flags(m.flags, 0);
  }
  std::string describe() const {
    return kiv_format(".h = %#jx, .offset = %#jx, .size = %u", h, offset, size);
  }
};

// The bytes follow as the frame's aligned part.
struct orvel_req_pwrite {
  static constexpr uint16_t kFnId = 21;
  uint64_t h = 0;
  uint64_t wgen = 0;
  uint64_t offset = 0;
  uint32_t size = 0;
  uint16_t flags = 0;
  uint8_t clvl = 0;
  static void fields(auto& io, auto& m) {
    io(m.h, m.wgen, m.offset, m.size);
    io.flags(m.flags, 0);
    io(m.clvl);
  }
  std::string describe() const {
    return kiv_format(".h = %#jx, .wgen = %ju, .offset = %#jx, .size = %u, .clvl = %u", h, wgen,
                      offset, size, clvl);
  }
};
struct orvel_resp_pwrite {
  uint64_t last_sync_offset = 0;  // The file is on the gateway's disk up to here.
  static void fields(auto& io, auto& m) { io(m.last_sync_offset); }
  std::string describe() const { return kiv_format(".last_sync_offset = %#jx", last_sync_offset); }
};

struct orvel_req_pwrite_zeroes : orvel_req_pwrite {
  static constexpr uint16_t kFnId = 22;
};
using orvel_resp_pwrite_zeroes = orvel_resp_pwrite;

struct orvel_req_sync {
  static constexpr uint16_t kFnId = 25;
  uint64_t h = 0;
  uint64_t wgen = 0;
  uint64_t offset = 0;
  uint16_t flags = 0;
  static void fields(auto& io, auto& m) {
    io(m.h, m.wgen, m.offset);
    io.flags(m.flags, kOrvelSyncSnapshot);
  }
  std::string describe() const {
    return kiv_format(".h = %#jx, .wgen = %ju, .offset = %#jx, .flags = %#x", h, wgen, offset,
                      flags);
  }
};
using orvel_resp_sync = orvel_resp_pwrite;

struct orvel_req_punch_holes {
  static constexpr uint16_t kFnId = 24;
  uint64_t h = 0;
  uint64_t wgen = 0;
  std::vector<orvel_punch_range> ranges;
  static void fields(auto& io, auto& m) {
    io(m.h, m.wgen);
    io.elements(m.ranges, io.count(m.ranges), [&](auto& range) { io(range.offset, range.length); });
  }
  std::string describe() const {
    return kiv_format(".h = %#jx, .wgen = %ju, .count = %zu", h, wgen, ranges.size());
  }
};

// The response is the journal's bytes.
struct orvel_req_read_punch_holes_jrnl {
  static constexpr uint16_t kFnId = 28;
  uint64_t h = 0;
  uint64_t pos = 0;
  uint16_t flags = 0;
  static void fields(auto& io, auto& m) {
    io(m.h, m.pos);
    io.filler(4);
    io.flags(m.flags, 0);
  }
  std::string describe() const {
    return kiv_format(".h = %#jx, .pos = %#jx, .flags = %#x", h, pos, flags);
  }
};

struct orvel_req_get_snapshots {
  static constexpr uint16_t kFnId = 27;
  uint64_t h = 0;
  uint16_t flags = 0;
  static void fields(auto& io, auto& m) {
    io(m.h);
    io.flags(m.flags, 0);
  }
  std::string describe() const { return kiv_format(".h = %#jx, .flags = %#x", h, flags); }
};
struct orvel_resp_get_snapshots : orvel_snapshots {
  static void fields(auto& io, auto& m) {
    io(m.lifetime_hr);
    io.elements(m.entries, io.count(m.entries),
                [&](auto& entry) { io(entry.first, entry.second); });
  }
  std::string describe() const {
    return kiv_format(".lifetime_hr = %u, .nr_entries = %zu", lifetime_hr, entries.size());
  }
};

// Paths.

struct orvel_req_dirlist {
  static constexpr uint16_t kFnId = 30;
  static constexpr uint16_t kWithInfo = 1;
  static constexpr uint16_t kWithDeleted = 2;  // Only with the first.
  uint16_t flags = 0;
  std::string prefix;
  std::string cont;
  static void fields(auto& io, auto& m) {
    io(m.flags);
    io.texts(m.prefix, m.cont);
  }
  std::string describe() const {
    return kiv_format(".prefix = '%s', .cont = '%s', .flags = %#x", prefix.c_str(), cont.c_str(),
                      flags);
  }
};
struct orvel_resp_dirlist {
  static constexpr uint8_t kContinues = 1;
  struct entry {
    uint8_t type = 0;
    std::string name;
    uint64_t mtime_ns = 0;
    uint64_t size = 0;
    uint64_t ondisk_size = 0;
    uint32_t deleted = 0;
  };

  uint16_t request_flags = 0;  // Not on the wire, but they decide what an entry holds.
  uint8_t flags = 0;
  std::vector<entry> entries;
  std::string cont;
  static void fields(auto& io, auto& m) {
    io(m.flags);
    io.elements(m.entries, io.count(m.entries), [&](auto& each) {
      io(each.type);
      io.texts(each.name);
      if (!(m.request_flags & orvel_req_dirlist::kWithInfo)) return;
      io(each.mtime_ns, each.size, each.ondisk_size);
      if (m.request_flags & orvel_req_dirlist::kWithDeleted) io(each.deleted);
    });
    if (m.flags & kContinues) io.texts(m.cont);
  }
  std::string describe() const {
    return kiv_format(".flags = 0x%x, .nr_entries = %zu, .cont = '%s'", flags, entries.size(),
                      cont.c_str());
  }
};

struct orvel_req_get_info_file {
  static constexpr uint16_t kFnId = 31;
  static constexpr const char* kLogName = "info_file";
  std::string path;
  static void fields(auto& io, auto& m) { io.texts(m.path); }
  std::string describe() const { return kiv_format(".path = '%s'", path.c_str()); }
};
struct orvel_resp_get_info_file {
  std::string val;
  v2_trailer trailer;
  static void fields(auto& io, auto& m) {
    io.texts(m.val);
    v2_trailer::fields(io, m.trailer);
  }
  std::string describe() const {
    return kiv_format(".val = (len = %zu)\n%.4096s", val.size(), val.c_str());
  }
};

struct orvel_req_get_file_stat : orvel_req_open_read {
  static constexpr uint16_t kFnId = 32;
  static constexpr uint16_t kAlsoDeleted = 2;
  std::string describe() const {
    return kiv_format(".path = '%s', .flags = %#x", path.c_str(), flags);
  }
};
struct orvel_resp_get_file_stat : orvel_file_stat {
  v2_trailer trailer;
  static void fields(auto& io, auto& m) {
    io(m.flags, m.lso, m.mtime_ns, m.l[0], m.l[1], m.pull[0], m.pull[1], m.pull[2]);
    io(m.op[0], m.op[1], m.op[2], m.rp[0], m.rp[1]);
    for (auto& value : m.unknown) io(value);
    v2_trailer::fields(io, m.trailer);
  }
  std::string describe() const {
    return kiv_format(
        ".lso = %ju, .mtime_ns = %ju, .l = %ju:%ju .pull = %ju:%ju:%ju, .op = %ju:%ju:%ju, .rp = "
        "%ju:%ju",
        lso, mtime_ns, l[0], l[1], pull[0], pull[1], pull[2], op[0], op[1], op[2], rp[0], rp[1]);
  }
};

struct orvel_req_delete : orvel_req_get_file_stat {
  static constexpr uint16_t kFnId = 33;
};
using orvel_resp_delete = v2_empty_response;

struct orvel_req_rename {
  static constexpr uint16_t kFnId = 34;
  uint16_t flags = 0;
  std::string old_path;
  std::string new_path;
  static void fields(auto& io, auto& m) {
    io.flags(m.flags, 0);
    io.texts(m.old_path, m.new_path);
  }
  std::string describe() const {
    return kiv_format(".flags = %#x, .old_path = '%s', .new_path = '%s'", flags, old_path.c_str(),
                      new_path.c_str());
  }
};
using orvel_resp_rename = v2_empty_response;

struct orvel_req_get_space_usage : orvel_req_open_read {
  static constexpr uint16_t kFnId = 35;
};
struct orvel_resp_get_space_usage {
  uint64_t space_usage = 0;
  static void fields(auto& io, auto& m) { io(m.space_usage); }
  std::string describe() const { return kiv_format(".space_usage = %ju", space_usage); }
};
