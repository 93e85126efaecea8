#include "libvornik/archive/state/position.h"

#include <cinttypes>

#include "libkiv_io/log.h"
#include "libkiv_io/random.h"
#include "libvornik/base/big_endian.h"
#include "libvornik/base/hex.h"

namespace {

int mismatch(uint32_t id, const char* what, const std::string& stored, const std::string& known) {
  kiv_log(KIV_LOG_ERROR, "ar#%u: %s: actual header has one %s, but last known one is %s", id, what,
          stored.c_str(), known.c_str());
  return AR_ERR_CORRUPTED;
}

int mismatch(uint32_t id, const char* what, uint64_t stored, uint64_t known) {
  return mismatch(id, what, std::to_string(stored), std::to_string(known));
}

int check_against(uint32_t id, const ar_hdr_fixed& header, const ar_ci& ci) {
  const ar_hdr_position& stored = header.position;
  if (stored.uuid != ci.uuid) {
    return mismatch(id, "archive UUID does not match", hex_encode(stored.uuid),
                    hex_encode(ci.uuid));
  }
  if (header.version != ci.version) {
    return mismatch(id, "archive version is unknown", header.version, ci.version);
  }
  if (stored.commit_seq > ci.commit_seq) {
    return mismatch(id, "commit sequence is broken", stored.commit_seq, ci.commit_seq);
  }
  if (stored.first_ci_offs != ci.first_offs) {
    return mismatch(id, "first CI offset is unknown", stored.first_ci_offs, ci.first_offs);
  }
  if (stored.ci_seq > ci.ci_seq) {
    return mismatch(id, "CI sequence is broken", stored.ci_seq, ci.ci_seq);
  }
  if (stored.ci_offs != ci.offs) return mismatch(id, "CI offset is wrong", stored.ci_offs, ci.offs);
  return 0;
}

bool is_sane(const ar_hdr_position& stored) {
  return stored.reuse_seq <= stored.commit_seq && stored.next_reuse_seq <= stored.commit_seq &&
         stored.last_item_id < AR_MAX_STORED_NUMBER && ar_is_page_offset(stored.first_hdr_offs) &&
         stored.first_hdr_offs < stored.first_ci_offs;
}

}  // namespace

ar_position::ar_position() {
  kiv_rng generator;
  kiv_srandomdev(generator);
  store_be64(session.data(), kiv_random(generator));
}

ar_hdr_position ar_position::save(ar_mode mode) const {
  ar_hdr_position stored{.uuid = uuid,
                         .ctime = ctime,
                         .mtime = mtime,
                         .last_item_id = last_item_id,
                         .commit_seq = commit_seq,
                         .reuse_seq = reuse_seq,
                         .ci_seq = ci_seq,
                         .next_reuse_seq = next_reuse_seq,
                         .next_reuse_time = next_reuse_time,
                         .first_ci_offs = first_ci_offs,
                         .first_hdr_offs = first_hdr_offs,
                         .prev_hdr_offs = committed.hdr_offs};
  ar_flags_set_write_mode(stored.flags, mode);
  return stored;
}

int ar_position::load(uint32_t id, const ar_hdr_fixed& header) {
  if (const int result = check_against(id, header, committed)) return result;
  const ar_hdr_position& stored = header.position;
  if (!is_sane(stored)) {
    kiv_log(KIV_LOG_ERROR,
            "ar#%u: header is inconsistent: commit_seq=%" PRIu64 " reuse_seq=%" PRIu64 "/%" PRIu64
            " last_item_id=%" PRIu64 " first_hdr_offs=%" PRIu64,
            id, stored.commit_seq, stored.reuse_seq, stored.next_reuse_seq, stored.last_item_id,
            stored.first_hdr_offs);
    return AR_ERR_CORRUPTED;
  }
  const ar_mode mode = ar_flags_get_write_mode(stored.flags);
  if (const ar_mode of_page = ar_flags_get_write_mode(committed.flags); mode != of_page) {
    kiv_log(KIV_LOG_WARNING, "ar#%u: archive writing mode has changed: header is %s, but CI is %s",
            id, ar_mode_to_string(mode), ar_mode_to_string(of_page));
  }

  ctime = stored.ctime;
  mtime = stored.mtime;
  last_item_id = stored.last_item_id;
  reuse_seq = stored.reuse_seq;
  next_reuse_seq = stored.next_reuse_seq;
  next_reuse_time = stored.next_reuse_time;
  first_hdr_offs = stored.first_hdr_offs;
  return 0;
}

uint64_t archive_get_ctime(const archive* ar) { return ar->position->ctime; }
uint64_t archive_get_mtime(const archive* ar) { return ar->position->mtime; }
const ar_uuid& archive_get_uuid(const archive* ar) { return ar->position->uuid; }
uint64_t archive_get_commit_seq(const archive* ar) { return ar->position->committed.commit_seq; }
uint64_t archive_get_last_item_id(const archive* ar) { return ar->position->last_item_id; }
