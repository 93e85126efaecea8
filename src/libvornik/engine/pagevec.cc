#include "libvornik/engine/pagevec.h"

#include <algorithm>
#include <cinttypes>
#include <cstring>
#include <utility>

#include "libkiv_io/log.h"
#include "libkiv_io/process.h"
#include "libvornik/engine/volumes.h"

namespace {

constexpr uint32_t kTooManyPages = 0x7ffff;

size_t capacity(const pagevec* vec) {
  return vec->many.empty() ? vec->few.size() : vec->many.size();
}

void drop_pages_from(pagevec* vec, uint32_t first) {
  const uint32_t count = std::exchange(vec->count, first);
  for (uint32_t i = first; i < count; ++i) ar_page_put((*vec)[i]);
}

// `take(to, count)` delivers the next bytes of the stream.
template <class Take>
uint32_t fill_pages(pagevec* vec, uint8_t type, uint32_t length, Take take) {
  const uint32_t pages = get_nr_pages_for_data(length);
  KIV_ASSERT(pages <= vec->size());
  for (ar_page* page : std::span(vec->begin(), pages)) {
    const uint32_t count = std::min(length, AR_PAGE_PAYLOAD_SIZE);
    take(ar_page_data(page), count);
    std::memset(ar_page_data(page) + count, 0, AR_PAGE_PAYLOAD_SIZE - count);
    page->type = type;
    ar_page_fill_header(page);
    length -= count;
  }
  return pages;
}

int await_page(ar_io* io, ar_page* page) {
  ar_page_io_wait(page);
  return ar_page_parse_header(page, io);
}

}  // namespace

pagevec& pagevec::operator=(pagevec&& other) noexcept {
  if (this == &other) return *this;
  pagevec_init(this, other.io);
  many.swap(other.many);
  count = std::exchange(other.count, 0);
  if (many.empty()) std::copy_n(other.few.begin(), count, few.begin());
  return *this;
}

pagevec::~pagevec() { drop_pages_from(this, 0); }

void pagevec_fini(pagevec* vec) {
  drop_pages_from(vec, 0);
  vec->many.clear();
}

void pagevec_init(pagevec* vec, ar_io* io) {
  pagevec_fini(vec);
  vec->io = io;
}

void pagevec_reserve(pagevec* vec, uint32_t count) {
  KIV_ASSERT(count < kTooManyPages);
  if (count <= capacity(vec)) return;
  if (vec->many.empty()) vec->many.assign(vec->begin(), vec->end());
  vec->many.resize(count);
}

void pagevec_add(pagevec* vec, ar_page_ref page) {
  pagevec_reserve(vec, vec->count + 1);
  vec->begin()[vec->count++] = page.release();
}

int pagevec_resize(pagevec* vec, uint32_t count) {
  if (count <= vec->count) {
    drop_pages_from(vec, count);
    return 0;
  }
  pagevec_reserve(vec, count);
  if (int rc = ar_page_alloc(vec->io, {vec->end(), count - vec->count})) return rc;
  vec->count = count;
  return 0;
}

int pagevec_alloc_pages(pagevec* vec, uint32_t count) {
  KIV_ASSERT(vec->empty());
  return pagevec_resize(vec, count);
}

int pagevec_from_buf(pagevec* vec, uint8_t type, const void* data, uint32_t length) {
  if (int rc = pagevec_alloc_pages(vec, get_nr_pages_for_data(length))) return rc;
  pagevec_copy_from_buf(vec, type, data, length);
  return 0;
}

int pagevec_from_bufqueue(pagevec* vec, uint8_t type, bufqueue& queue, uint32_t length) {
  if (int rc = pagevec_alloc_pages(vec, get_nr_pages_for_data(length))) return rc;
  pagevec_copy_from_bufqueue(vec, type, queue, length);
  return 0;
}

int pagevec_copy(pagevec* destination, const pagevec* source) {
  if (int rc = pagevec_alloc_pages(destination, source->size())) return rc;
  for (uint32_t i = 0; i < source->size(); ++i) {
    const ar_page* original = (*source)[i];
    KIV_ASSERT(original->error == 0 && original->data != nullptr);
    (*destination)[i]->type = original->type;
    std::memcpy((*destination)[i]->data, original->data, AR_PAGE_SIZE);
  }
  return 0;
}

void pagevec_clone(pagevec* destination, const pagevec* source) {
  pagevec_init(destination, source->io);
  pagevec_reserve(destination, source->size());
  for (ar_page* page : *source) pagevec_add(destination, ar_page_ref(page));
}

uint32_t pagevec_copy_from_buf(pagevec* vec, uint8_t type, const void* data, uint32_t length) {
  const auto* from = static_cast<const uint8_t*>(data);
  return fill_pages(vec, type, length, [&from](uint8_t* to, uint32_t count) {
    std::memcpy(to, std::exchange(from, from + count), count);
  });
}

uint32_t pagevec_copy_from_bufqueue(pagevec* vec, uint8_t type, bufqueue& queue, uint32_t length) {
  KIV_ASSERT(length <= bufqueue_get_size(queue));
  return fill_pages(vec, type, length,
                    [&queue](uint8_t* to, uint32_t count) { bufqueue_get_copy(queue, to, count); });
}

int pagevec_write(pagevec* vec, uint64_t offset, uint8_t write_class) {
  for (ar_page* page : *vec) {
    page->offset = std::exchange(offset, offset + AR_PAGE_SIZE);
    if (int rc = ar_page_write(vec->io, write_class, page)) return rc;
  }
  return 0;
}

int pagevec_read(pagevec* vec, uint64_t offset, uint32_t length, uint8_t flags) {
  ar_io* io = vec->io;
  kiv_log(KIV_LOG_TRACE, "io#%u: pagevec_read offs=%" PRIu64 "%s, len=%u", io->id, offset,
          vol2str(io, offset).c_str(), length);
  KIV_ASSERT(vec->empty());
  const uint32_t count = get_nr_pages_for_data(length);
  pagevec_reserve(vec, count);
  for (uint64_t i = 0; i < count; ++i) {
    pagevec_add(vec, ar_page_read_async(io, offset + i * AR_PAGE_SIZE, flags));
  }
  for (ar_page* page : *vec) {
    if (int rc = await_page(io, page)) return rc;
  }
  return 0;
}

int pagevec_read_raw(pagevec* vec, uint64_t offset, uint32_t length, uint8_t flags) {
  if (int rc = pagevec_read(vec, offset, length, flags)) return rc;
  for (ar_page*& page : *vec) {
    while (page->data == nullptr) {
      ar_page_cache_invalidate_page(page);
      ar_page_put(std::exchange(page, ar_page_read_async(vec->io, page->offset, flags).release()));
      if (int rc = await_page(vec->io, page)) return rc;
    }
  }
  return 0;
}

int pagevec_copy_to_buf(const pagevec* vec, uint8_t type, void* buffer, uint32_t skip,
                        uint32_t length) {
  const ar_io* io = vec->io;
  // The volumes are the event loop's.
  const auto where = [io](uint64_t offset) {
    return kiv_in_evloop() ? vol2str(io, offset) : std::string();
  };
  uint32_t copied = 0;
  for (const ar_page* page : *vec) {
    if (copied == length) break;
    if (type != AR_PAGE_NONE && page->type != type) {
      kiv_log(KIV_LOG_ERROR,
              "io#%u: pagevec_copy_to_buf: wrong page type (type=%d, offs=%" PRIu64
              "%s), expected %d",
              io->id, page->type, page->offset, where(page->offset).c_str(), type);
      return AR_ERR_CORRUPTED;
    }
    if (skip >= AR_PAGE_PAYLOAD_SIZE) {
      skip -= AR_PAGE_PAYLOAD_SIZE;
      continue;
    }
    if (page->data == nullptr) break;
    const uint32_t count = std::min(AR_PAGE_PAYLOAD_SIZE - skip, length - copied);
    std::memcpy(static_cast<uint8_t*>(buffer) + copied, ar_page_data(page) + skip, count);
    copied += count;
    skip = 0;
  }
  if (copied == length) return 0;

  const uint64_t offset = vec->empty() ? 0 : (*vec)[0]->offset;
  kiv_log(KIV_LOG_ERROR,
          "io#%u: pagevec_copy_to_buf: read %u bytes from %u pages at offs=%" PRIu64
          "%s, but still need %u/%u",
          io->id, copied, vec->size(), offset, where(offset).c_str(), length - copied, length);
  return AR_ERR_CORRUPTED;
}

int pagevec_to_buf(const pagevec* vec, uint8_t type, std::vector<uint8_t>* bytes) {
  const uint32_t length = vec->size() * AR_PAGE_PAYLOAD_SIZE;
  bytes->resize(length);
  const int rc = pagevec_copy_to_buf(vec, type, bytes->data(), 0, length);
  if (rc != 0) bytes->clear();
  return rc;
}
