// Page vectors: a stream of bytes in the payloads of pages that follow each other in the archive.
// The last payload is filled up with zeros. Only the two that read ever wait.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "libkiv_io/bufqueue.h"
#include "libvornik/engine/io.h"
#include "libvornik/engine/reads.h"
#include "libvornik/engine/writes.h"

// Holds a reference to each of its pages, until `pagevec_fini` or its end. Short runs need no
// allocation.
struct pagevec {
  explicit pagevec(ar_io* engine = nullptr) : io(engine) {}
  pagevec(pagevec&& other) noexcept { *this = std::move(other); }
  pagevec& operator=(pagevec&& other) noexcept;
  ~pagevec();

  uint32_t size() const { return count; }
  bool empty() const { return count == 0; }
  ar_page** begin() { return many.empty() ? few.data() : many.data(); }
  ar_page** end() { return begin() + count; }
  ar_page* const* begin() const { return many.empty() ? few.data() : many.data(); }
  ar_page* const* end() const { return begin() + count; }
  ar_page* operator[](size_t index) const { return begin()[index]; }

  ar_io* io = nullptr;

  // The rest is for the functions below.
  uint32_t count = 0;
  std::array<ar_page*, 129> few;
  std::vector<ar_page*> many;
};

// Drops the pages; the vector can be used again.
void pagevec_fini(pagevec* vec);
// The same, and binds it to an engine.
void pagevec_init(pagevec* vec, ar_io* io);
// Room for `count` pages. 0x7ffff or more (2 GiB) is a fatal report, here and wherever a vector
// grows: check lengths that come from a file first.
void pagevec_reserve(pagevec* vec, uint32_t count);
void pagevec_add(pagevec* vec, ar_page_ref page);

// Filling. These give 0 or AR_ERR_NO_MEMORY, and all but `pagevec_resize` need an empty vector.

// Drops pages from the end, or adds new ones.
int pagevec_resize(pagevec* vec, uint32_t count);
int pagevec_alloc_pages(pagevec* vec, uint32_t count);
// New pages that hold the bytes, stamped.
int pagevec_from_buf(pagevec* vec, uint8_t type, const void* data, uint32_t length);
// The same with the first `length` bytes of the queue, which it removes.
int pagevec_from_bufqueue(pagevec* vec, uint8_t type, bufqueue& queue, uint32_t length);
// New pages with the types and bytes of those of `source`, which have data and no error.
int pagevec_copy(pagevec* destination, const pagevec* source);
// The very pages of `source`, and its engine.
void pagevec_clone(pagevec* destination, const pagevec* source);

// Fill and stamp the new pages that the vector has, from the first on, and give how many that took.
// They touch nothing else, so a worker may do it.
uint32_t pagevec_copy_from_buf(pagevec* vec, uint8_t type, const void* data, uint32_t length);
uint32_t pagevec_copy_from_bufqueue(pagevec* vec, uint8_t type, bufqueue& queue, uint32_t length);

// `ar_page_write` for each page, from `offset` on.
int pagevec_write(pagevec* vec, uint64_t offset, uint8_t write_class);

// Reads and verifies, into an empty vector, the pages of a stream of `length` bytes. It gives the
// first page's error that has one; the pages are in the vector either way.
int pagevec_read(pagevec* vec, uint64_t offset, uint32_t length, uint8_t flags);
// The same, but every page has its data: those that kept only an attachment are read again.
int pagevec_read_raw(pagevec* vec, uint64_t offset, uint32_t length, uint8_t flags);

// Copies `length` bytes of the stream, from `skip` on. AR_ERR_CORRUPTED if it ends before, or if a
// page up to there is not of `type` (AR_PAGE_NONE: any) or has no data. A worker may do it too.
int pagevec_copy_to_buf(const pagevec* vec, uint8_t type, void* buffer, uint32_t skip,
                        uint32_t length);
// All payloads, whole; `bytes` is empty after a failure.
int pagevec_to_buf(const pagevec* vec, uint8_t type, std::vector<uint8_t>* bytes);
