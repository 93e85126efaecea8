#include "libvornik/archive/segments/reader.h"

#include <algorithm>
#include <cinttypes>
#include <mutex>

#include "libkiv_io/log.h"
#include "libkiv_io/process.h"
#include "libvornik/archive/segments/codec.h"
#include "libvornik/archive/state/statistics.h"
#include "libvornik/engine/pagevec.h"
#include "libvornik/engine/volumes.h"
#include "libvornik/maps/segment_map.h"

namespace {

// What a segment's first page keeps in the cache.
struct CachedPayload final : ar_page_attachment {
  explicit CachedPayload(ar_payload_ref its_payload)
      : ar_page_attachment(ar_attachment_kind::segment), payload(std::move(its_payload)) {}

  uint64_t size() const override { return sizeof(ar_page) + ar_buffer_capacity(payload->size); }

  const ar_payload_ref payload;
};

uint64_t offset_of(const ar_read_job& job) { return job.first_page * AR_PAGE_SIZE; }

// Null unless the page holds the payload of this very segment.
ar_payload_ref cached_payload(const ar_page* page, uint64_t segment_id) {
  if (page == nullptr) return nullptr;
  const auto* cached = ar_page_attached<CachedPayload>(page, ar_attachment_kind::segment);
  return cached != nullptr && cached->payload->segment_id == segment_id ? cached->payload : nullptr;
}

int report_damage(const ar_read_job& job, const char* what) {
  const ar_io* io = job.ar->io.get();
  kiv_log(KIV_LOG_ERROR, "ar#%u: segment %" PRIu64 " at %" PRIu64 "%s is corrupted: %s", io->id,
          job.range.segment_id, offset_of(job), vol2str(io, offset_of(job)).c_str(), what);
  return AR_ERR_CORRUPTED;
}

int read_header(const ar_read_job& job, const pagevec& pages, ar_segment_header* header) {
  std::array<uint8_t, AR_SEGMENT_HEADER_SIZE> bytes;
  if (pagevec_copy_to_buf(&pages, AR_PAGE_DATA, bytes.data(), 0, bytes.size()) < 0 ||
      !ar_segment_read_hdr(bytes, header)) {
    return report_damage(job, "no segment header");
  }
  if (header->segment_id != job.range.segment_id) return report_damage(job, "another segment's id");
  if (get_nr_pages_for_data(AR_SEGMENT_HEADER_SIZE + header->body_size) != pages.size()) {
    return report_damage(job, "wrong length");
  }
  return 0;
}

// On a worker.
int unpack(const pagevec& pages, const ar_segment_header& header, const ar_data_key* key,
           ar_payload_ref* unpacked) {
  const auto body = ar_segment_body_buffer(header.body_size);
  int result =
      pagevec_copy_to_buf(&pages, AR_PAGE_DATA, body.data(), AR_SEGMENT_HEADER_SIZE, body.size());
  if (result < 0) return result;
  ar_segment_payload payload{.segment_id = header.segment_id,
                             .key_id = header.encrypted ? header.key_id : 0,
                             .size = header.plain_size,
                             .buffer = ar_buffer_get(header.plain_size)};
  result = ar_segment_unpack(header, body, key, payload.buffer.get());
  if (result == 0) *unpacked = std::make_shared<const ar_segment_payload>(std::move(payload));
  return result;
}

// Gives the job its payload and its bytes, in one visit to a worker.
int ar_segment_from_pagevec(ar_read_job& job, const pagevec& pages) {
  ar_segment_header header;
  int result = read_header(job, pages, &header);
  if (result < 0) return result;
  ar_key_ref key;
  if (header.encrypted) {
    if (result = archive_encr_get_key(job.ar, header.key_id, &key); result < 0) return result;
  }

  const ar_timed_scope timed(job.ar->statistics->decompression);
  result = on_worker(kiv_pool::cpu, [&, id = job.ar->io->id] {
    const int unpacked = unpack(pages, header, key.get(), &job.payload);
    return unpacked < 0 ? unpacked : ar_segment_copy_data(id, job.payload->bytes(), job.range);
  });
  if (result == AR_ERR_CORRUPTED && !job.payload) return report_damage(job, "bad body");
  return result;
}

int read_and_decode(ar_read_job& job, pagevec& pages, uint8_t flags) {
  if (job.pages == 0 || job.first_page >= ar_io_get_archive_size(pages.io) / AR_PAGE_SIZE) {
    return report_damage(job, "no such pages");
  }
  const int result =
      pagevec_read_raw(&pages, offset_of(job), job.pages * AR_PAGE_PAYLOAD_SIZE, flags);
  return result < 0 ? result : ar_segment_from_pagevec(job, pages);
}

// Other archive objects on the same files share the cache. What one of them has decrypted is given
// only to those that have the key themselves.
bool needs_key(archive* ar, const ar_segment_payload& payload) {
  return payload.key_id != 0 && !ar->keys->find(payload.key_id);
}

int copy_from_cache(ar_read_job& job, ar_payload_ref payload) {
  if (needs_key(job.ar, *payload)) {
    ar_key_ref key;
    if (const int result = archive_encr_get_key(job.ar, payload->key_id, &key); result < 0) {
      return result;
    }
  }
  job.payload = std::move(payload);
  return ar_segment_copy_data(job.ar->io->id, job.payload->bytes(), job.range);
}

int read_through_cache(ar_read_job& job) {
  ar_io* io = job.ar->io.get();
  // Of a file that was stored by its changes, the neighbours belong to other versions.
  const uint8_t flags = job.cache_level | AR_READ_SEGMENT;
  ar_page_ref first = ar_page_cache_lookup(io->file_index, offset_of(job));
  if (!first) first = ar_page_read_async(io, offset_of(job), flags);
  const std::lock_guard decoding(first->mutex);
  if (auto payload = cached_payload(first.get(), job.range.segment_id)) {
    return copy_from_cache(job, std::move(payload));
  }

  pagevec pages(io);
  const int result = read_and_decode(job, pages, flags);
  if (result < 0) return result;
  pages[0]->attachment = std::make_unique<CachedPayload>(job.payload);
  ar_page_cache_drop_decoded({pages.begin() + 1, pages.end()});
  return 0;
}

}  // namespace

int ar_segment_copy_data(uint32_t ar_id, std::span<const uint8_t> payload,
                         const ar_segment_range& range) {
  const std::size_t length = range.destination.size();
  if (range.offset > payload.size() || length > payload.size() - range.offset) {
    kiv_log(KIV_LOG_ERROR,
            "ar#%u: segment header or extent map corrupted: tried to read %zu at %u, segment "
            "%" PRIu64 " size is %zu",
            ar_id, length, range.offset, range.segment_id, payload.size());
    return AR_ERR_CORRUPTED;
  }
  std::copy_n(payload.begin() + range.offset, length, range.destination.begin());
  return 0;
}

ar_read_job::ar_read_job(archive* its_archive, const segment_info& info,
                         const ar_segment_range& wanted)
    : ar(its_archive),
      first_page(info.first_page),
      pages(info.pages),
      cache_level(info.cache_level),
      range(wanted) {}

int ar_segment_read(ar_read_job* job) { return job->result = read_through_cache(*job); }

void ar_segment_read_async(ar_read_job* job) {
  const ar_page_ref first = ar_page_cache_lookup(job->ar->io->file_index, offset_of(*job));
  auto payload = cached_payload(first.get(), job->range.segment_id);
  if (payload && !needs_key(job->ar, *payload)) {
    job->result = copy_from_cache(*job, std::move(payload));
    return;
  }
  job->coroutine = kiv_co_create(kiv_co_ctx(), [job] { return ar_segment_read(job); });
  kiv_co_set_name(*job->coroutine, "read segment");
}

int ar_segment_read_raw(archive* ar, uint64_t segment_id, const segment_info& info,
                        ar_payload_ref* payload) {
  ar_read_job job(ar, info, {.segment_id = segment_id, .offset = 0, .destination = {}});
  pagevec pages(ar->io.get());
  const int result = read_and_decode(job, pages, job.cache_level);
  if (result < 0) return result;
  ar_page_cache_drop_decoded({pages.begin(), pages.end()});
  *payload = std::move(job.payload);
  return 0;
}
