// The administrative messages of protocol version 2, in the manner of ../messages.h.
#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "liborvel_client/admin.h"
#include "liborvel_client/proxy_session.h"
#include "liborvel_client/replication.h"
#include "liborvel_client/report.h"
#include "liborvel_client/utils.h"
#include "liborvel_client/v2/messages.h"

// Accounts.

struct orvel_req_account_auth_set {
  static constexpr uint16_t kFnId = 40;
  static constexpr uint16_t kHasDigest = 1;
  std::string account;
  secret_text auth_text;
  std::array<unsigned char, kOrvelDigestSize> cert_digest{};
  uint32_t trust_type = 0;
  uint16_t flags = 0;
  static void fields(auto& io, auto& m) {
    io(m.trust_type, m.flags);
    io.texts(m.account, m.auth_text);
    if (!(m.flags & kHasDigest)) return;
    uint16_t size = kOrvelDigestSize;
    io(size);
    io.require(size == kOrvelDigestSize);
    io.bytes(m.cert_digest.data(), m.cert_digest.size());
  }
  std::string describe() const {
    std::string digest = "(no digest)";
    if (flags & kHasDigest)
      orvel_cert_digest_bin2hex(cert_digest.data(), cert_digest.size(), &digest);
    return kiv_format(".account = '%s', .flags = %#x , .trust_type = %u, .cert_digest = '%s'",
                      account.c_str(), flags, trust_type, digest.c_str());
  }
};

struct orvel_req_get_trust_secret {
  static constexpr uint16_t kFnId = 41;
  std::string account_name;
  uint32_t trust_type = 0;
  static void fields(auto& io, auto& m) {
    io(m.trust_type);
    io.texts(m.account_name);
  }
  std::string describe() const {
    return kiv_format(".account_name = '%s', .trust_type = %#x", account_name.c_str(), trust_type);
  }
};
struct orvel_resp_get_trust_secret {
  secret_text secret;
  static void fields(auto& io, auto& m) { io.texts(m.secret); }
  std::string describe() const { return ""; }
};

// A request that names an account and nothing else.
template <uint16_t kId>
struct v2_account_request {
  static constexpr uint16_t kFnId = kId;
  std::string account_name;
  uint16_t flags = 0;
  static void fields(auto& io, auto& m) {
    io.length(m.account_name);
    io.flags(m.flags, 0);
    io.characters(m.account_name);
  }
  std::string describe() const {
    return kiv_format(".account_name = '%s', .flags = %#x", account_name.c_str(), flags);
  }
};

using orvel_req_account_delete = v2_account_request<48>;

using orvel_req_account_get_immutability = v2_account_request<46>;
struct orvel_resp_account_get_immutability {
  uint32_t snapshot_lifetime_hr = 0;
  static void fields(auto& io, auto& m) { io(m.snapshot_lifetime_hr); }
  std::string describe() const {
    return kiv_format(".snapshot_lifetime_hr = %u", snapshot_lifetime_hr);
  }
};

struct orvel_req_account_set_immutability : v2_account_request<47> {
  uint32_t snapshot_lifetime_hr = 0;
  static void fields(auto& io, auto& m) {
    io.length(m.account_name);
    io.flags(m.flags, 0);
    io(m.snapshot_lifetime_hr);
    io.characters(m.account_name);
  }
  std::string describe() const {
    return v2_account_request::describe() +
           kiv_format(", .snapshot_lifetime_hr = %u", snapshot_lifetime_hr);
  }
};

// Pulling.

struct orvel_req_account_pull_configure_src {
  static constexpr uint16_t kFnId = 42;
  std::string account_name;
  std::string dst_dc_uid;
  uint16_t flags = 0;
  static void fields(auto& io, auto& m) {
    io(m.flags);
    io.texts(m.account_name, m.dst_dc_uid);
  }
  std::string describe() const {
    return kiv_format(".account_name = '%s', .dst_dc_uid = '%s', .flags = %#x",
                      account_name.c_str(), dst_dc_uid.c_str(), flags);
  }
};

struct orvel_req_account_pull_configure_dst {
  static constexpr uint16_t kFnId = 43;
  std::string account_name;
  std::string src_dc_uid;
  std::string src_host;
  std::string src_account_name;
  std::string unknown;
  uint16_t flags = 0;
  static void fields(auto& io, auto& m) {
    io(m.flags);
    io.texts(m.account_name, m.src_dc_uid, m.src_host, m.src_account_name, m.unknown);
  }
  std::string describe() const {
    return kiv_format(
        ".account_name = '%s', .src_dc_uid = '%s', .src_host = '%s', .src_account_name = '%s', "
        ".flags = %#x",
        account_name.c_str(), src_dc_uid.c_str(), src_host.c_str(), src_account_name.c_str(),
        flags);
  }
};

struct orvel_req_account_pull_configure_dst_multisource : v2_account_request<49> {
  std::vector<orvel_pull_source_pair> pairs;
  std::vector<orvel_pull_source_triple> triples;
  static void fields(auto& io, auto& m) {
    io.length(m.account_name);
    io(m.flags);
    const uint16_t pair_count = io.count(m.pairs);
    const uint16_t triple_count = io.count(m.triples);
    io.characters(m.account_name);
    io.elements(m.pairs, pair_count, [&](auto& each) { io.texts(each.first, each.second); });
    io.elements(m.triples, triple_count,
                [&](auto& each) { io.texts(each.first, each.second, each.third); });
  }
};

struct orvel_req_file_pull_start : orvel_req_open_read {
  static constexpr uint16_t kFnId = 45;
};
struct orvel_resp_file_pull_start {
  std::string file_state;
  v2_trailer trailer;
  static void fields(auto& io, auto& m) {
    io.texts(m.file_state);
    v2_trailer::fields(io, m.trailer);
  }
  std::string describe() const {
    return kiv_format(".file_state = (len = %zu)", file_state.size());
  }
};

// Replicas.

struct orvel_req_enable_replication {
  static constexpr uint16_t kFnId = 50;
  std::string path;
  std::string slave_addr;
  std::string slave_id;
  uint16_t flags = 0;
  static void fields(auto& io, auto& m) {
    io.flags(m.flags, 0);
    io.texts(m.path, m.slave_addr, m.slave_id);
  }
  std::string describe() const {
    return kiv_format(".slave_id = '%s', .slave_addr = '%s', .flags = %#x, .path = '%s'",
                      slave_id.c_str(), slave_addr.c_str(), flags, path.c_str());
  }
};

struct orvel_req_join_to_slave : orvel_req_enable_replication {
  static constexpr uint16_t kFnId = 56;
  std::string describe() const {
    return kiv_format(".flags = %#x, .slave_addr = '%s', .slave_id, = '%s', .path = '%s'", flags,
                      slave_addr.c_str(), slave_id.c_str(), path.c_str());
  }
};

struct orvel_req_disable_replication : orvel_req_open_read {
  static constexpr uint16_t kFnId = 51;
  static void fields(auto& io, auto& m) {
    io.flags(m.flags, 1);
    io.texts(m.path);
  }
};

struct orvel_req_detach_replica : orvel_req_open_read {
  static constexpr uint16_t kFnId = 52;
  static void fields(auto& io, auto& m) {
    io.flags(m.flags, 0);
    io.texts(m.path);
  }
  std::string describe() const { return kiv_format(".path = '%s'", path.c_str()); }
};

struct orvel_req_switch_to_slave {
  static constexpr uint16_t kFnId = 55;
  std::string path;
  std::string master_id;
  uint16_t flags = 0;
  static void fields(auto& io, auto& m) {
    io.flags(m.flags, 0);
    io.texts(m.path, m.master_id);
  }
  std::string describe() const {
    return kiv_format(".master_id = '%s', .flags = %#x, .path = '%s'", master_id.c_str(), flags,
                      path.c_str());
  }
};

struct orvel_req_pread_hash {
  static constexpr uint16_t kFnId = 54;
  uint64_t h = 0;
  uint64_t offset = 0;
  uint32_t size = 0;
  uint16_t flags = 0;
  static void fields(auto& io, auto& m) { io(m.offset, m.h, m.size, m.flags); }
  std::string describe() const {
    return kiv_format(".h = %#jx, .offset = %ju, .size = %u, .flags = %#x", h, offset, size, flags);
  }
};
struct orvel_resp_pread_hash {
  orvel_hash hash{};
  static void fields(auto& io, auto& m) { io.bytes(m.hash.data(), m.hash.size()); }
  std::string describe() const {
    return kiv_format(".hash = %02x%02x%02x%02x...", hash[0], hash[1], hash[2], hash[3]);
  }
};

struct orvel_req_replica_advance_offset {
  static constexpr uint16_t kFnId = 57;
  uint64_t handle = 0;
  uint64_t offset = 0;
  uint16_t flags = 0;
  static void fields(auto& io, auto& m) { io(m.handle, m.offset, m.flags); }
  std::string describe() const {
    return kiv_format(".handle = %#jx, .offset = %#jx, .flags = %#x", handle, offset, flags);
  }
};

// Reports.

struct orvel_req_report_metrics {
  static constexpr uint16_t kFnId = 60;
  orvel_metric_op op = 0;
  std::vector<orvel_metrics_entry> entries;
  static void fields(auto& io, auto& m) {
    io(m.op);
    io.elements(m.entries, io.count(m.entries), [&](auto& entry) {
      io(entry.id);
      io.elements(entry.values, io.count(entry.values), [&](auto& value) { io(value); });
    });
  }
  std::string describe() const { return kiv_format(".count = %zu", entries.size()); }
};

struct orvel_req_sysinfo {
  static constexpr uint16_t kFnId = 61;
  std::string text;
  static void fields(auto& io, auto& m) { io.long_text(m.text); }
  std::string describe() const { return ""; }
};

// Proxy sessions.

struct orvel_req_proxy_session_open {
  static constexpr uint16_t kFnId = 100;
  orvel_proxy_session_id id{};
  std::vector<orvel_proxy_session_entry> entries;
  uint64_t features = 0;
  static void fields(auto& io, auto& m) {
    io(m.id[0], m.id[1], m.features);
    io.filler(8);
    io.last_elements(m.entries, [&](auto& entry) {
      io(entry.kind);
      io.length(entry.name);
      io(entry.value);
      io.characters(entry.name);
    });
  }
  std::string describe() const {
    return kiv_format(".id = %016jx%016jx, .features = %#jx", id[0], id[1], features);
  }
};

struct orvel_req_proxy_session_close {
  static constexpr uint16_t kFnId = 101;
  orvel_proxy_session_id id{};
  uint16_t flags = 0;
  static void fields(auto& io, auto& m) {
    io(m.id[0], m.id[1]);
    io.flags(m.flags, 0);
  }
  std::string describe() const { return kiv_format(".id = %016jx%016jx", id[0], id[1]); }
};

// The inner request's aligned part follows as the frame's, and the response is the inner one.
struct orvel_req_proxy_pass {
  static constexpr uint16_t kFnId = 102;
  orvel_proxy_session_id sid{};
  uint16_t flags = 0;
  uint16_t fn_id = 0;
  std::string hdr;
  size_t aligned_size = 0;  // For the log only.
  static void fields(auto& io, auto& m) {
    io(m.sid[0], m.sid[1], m.flags, m.fn_id);
    io.rest(m.hdr);
  }
  std::string describe() const {
    return kiv_format(".fn_id = %u, .sid = %016jx%016jx, .size = %zu:%zu", fn_id, sid[0], sid[1],
                      hdr.size(), aligned_size);
  }
};

// The accounts of a replication peer.

struct orvel_req_rp_account_prepare {
  static constexpr uint16_t kFnId = 110;
  std::string name;
  std::string rp_dc_uid;
  uint16_t flags = 0;
  static void fields(auto& io, auto& m) {
    io(m.flags);
    io.texts(m.name, m.rp_dc_uid);
  }
  std::string describe() const {
    return kiv_format(".name = '%s', .flags = %#x, .rp_dc_uid = '%s'", name.c_str(), flags,
                      rp_dc_uid.c_str());
  }
};

struct orvel_req_rp_account_import {
  static constexpr uint16_t kFnId = 111;
  std::string name;
  std::string upstream_dc_uid;
  uint16_t flags = 0;
  static void fields(auto& io, auto& m) {
    io(m.flags);
    io.texts(m.name, m.upstream_dc_uid);
  }
  std::string describe() const {
    return kiv_format(".name = '%s', .flags = %#x, .upstream_dc_uid = '%s'", name.c_str(), flags,
                      upstream_dc_uid.c_str());
  }
};

struct orvel_req_rp_account_move {
  static constexpr uint16_t kFnId = 112;
  std::string name;
  std::string src_dc_uid;
  std::string dst_dc_uid;
  uint16_t flags = 0;
  static void fields(auto& io, auto& m) {
    io(m.flags);
    io.texts(m.name, m.src_dc_uid, m.dst_dc_uid);
  }
  std::string describe() const {
    return kiv_format(".name = '%s', .flags = %#x, .src_dc_uid = '%s', .dst_dc_uid = '%s'",
                      name.c_str(), flags, src_dc_uid.c_str(), dst_dc_uid.c_str());
  }
};

struct orvel_req_rp_cluster_space_usage {
  static constexpr uint16_t kFnId = 113;
  static void fields(auto& /*io*/, auto& /*m*/) {}
  std::string describe() const { return ""; }
};
struct orvel_resp_rp_cluster_space_usage {
  uint64_t used_space = 0;
  uint64_t free_space = 0;
  static void fields(auto& io, auto& m) { io(m.used_space, m.free_space); }
  std::string describe() const {
    return kiv_format(".used_space = %ju, .free_space = %ju", used_space, free_space);
  }
};
