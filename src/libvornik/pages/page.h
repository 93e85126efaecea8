// A page in memory. Pages belong to the cache (cache.h), which hands out counted references; they
// are read and written through an engine (engine/reads.h, engine/writes.h). Event loop only, but
// a worker may fill and stamp, or read, the bytes of a page that its coroutine holds.
#pragma once

#include <cstdint>
#include <memory>

#include "libkiv_io/bug.h"
#include "libkiv_io/list.h"
#include "libkiv_io/locks.h"
#include "libkiv_io/ref.h"
#include "libkiv_io/waits.h"
#include "libvornik/io_mode.h"
#include "libvornik/pages/format.h"

struct ar_file_page_index;
struct ar_io;
struct ar_page_cache;

enum class ar_attachment_kind : uint8_t { tree_node, filter, segment };

// The decoded form of a page. The page owns it and may outlive whoever made it, the whole archive
// included, so it points to nothing that it does not own. Its destructor must not wait.
struct ar_page_attachment {
  explicit ar_page_attachment(ar_attachment_kind its_kind) : kind(its_kind) {}
  virtual ~ar_page_attachment() = default;

  // The bytes that count against the cache's limit. Asked when the page's last reference goes.
  virtual uint64_t size() const = 0;

  const ar_attachment_kind kind;
};

enum ar_page_flag : uint8_t {
  PG_READING = 0x01,
  PG_WRITING = 0x02,
  PG_INDEXED = 0x04,  // A look-up of its offset finds it.
  PG_READ_AHEAD = 0x08,
  PG_RA_HIT = 0x10,
  PG_DAMAGED = 0x20,  // It has its type only because an engine ignores damage.
};

// The values are the letters in log lines.
enum ar_page_state : char {
  PG_NEW = 'n',       // Not in the cache yet.
  PG_LOCKED = 'L',    // Referenced, or under I/O.
  PG_ACTIVE = 'A',    // Unreferenced, and among the last to be evicted.
  PG_INACTIVE = 'I',  // Unreferenced, and among the first.
  PG_FREE = 'f',      // Only as `prev_state`: it came from the pool.
  PG_WAS_READ = 'R',  // Only as `prev_state`: its read was started.
};

struct ar_page {
  uint64_t offset = AR_NO_OFFSET;  // In the archive.
  // AR_PAGE_SIZE bytes. Null in a page that only carries an error or an attachment: pages of data
  // and of leaves that have an attachment give their bytes up with the last reference.
  uint8_t* data = nullptr;
  uint8_t type = AR_PAGE_NONE;  // Of a page that was read: none until its header is verified.
  uint8_t flags = 0;
  uint8_t io_class = 0;  // The read flags or the write class.
  ar_page_state state = PG_NEW;
  ar_page_state prev_state = PG_FREE;
  int32_t error = 0;  // An archive code; the first stays.
  uint32_t refcnt = 1;

  // Set by anybody who holds a reference; `mutex` is for those who wait while they make it.
  std::unique_ptr<ar_page_attachment> attachment;
  kiv_co_mutex mutex;

  // The rest is the cache's and the engine's.
  uint64_t priv_size = 0;  // What the attachment counts for while the page is unreferenced.
  ar_page_cache* cache = nullptr;
  ar_file_page_index* file_index = nullptr;  // While it is indexed.
  const ar_io* reader = nullptr;             // While it is being read.
  ar_page* next_in_bucket = nullptr;
  cd_list cache_link;
  cd_list write_link;
  kiv_co_waitqueue waiters;  // For the end of its read.
};

// Hands a page without references to the cache, which keeps or frees it.
void ar_page_cache_add_lru(ar_page* page);

inline ar_page* ar_page_get(ar_page* page) {
  KIV_ASSERT(page->refcnt < INT32_MAX);
  ++page->refcnt;
  return page;
}

// Accepts null. Never waits.
inline void ar_page_put(ar_page* page) {
  if (page == nullptr) return;
  KIV_ASSERT(page->refcnt != 0);
  if (--page->refcnt == 0) ar_page_cache_add_lru(page);
}

using ar_page_ref = kiv_ref<ar_page, ar_page_get, ar_page_put>;

// The payload: AR_PAGE_PAYLOAD_SIZE bytes.
inline uint8_t* ar_page_data(const ar_page* page) { return page->data + AR_PAGE_HEADER_SIZE; }

// The page's attachment if it is of this kind, whose class is `Attachment`; else null.
template <class Attachment>
Attachment* ar_page_attached(const ar_page* page, ar_attachment_kind kind) {
  ar_page_attachment* attachment = page->attachment.get();
  return attachment && attachment->kind == kind ? static_cast<Attachment*>(attachment) : nullptr;
}

// As in format.h, with the page's `type`.
inline void ar_page_prepare_header(ar_page* page) {
  ar_page_prepare_header(page->data, page->type);
}
inline uint32_t ar_page_fill_header(ar_page* page) {
  return ar_page_fill_header(page->data, page->type);
}

// Keeps the first error. A cached page keeps it until it is invalidated or its file is checked.
void ar_page_set_error(ar_page* page, int error);

// Waits, not cancellably, until a referenced page is no longer being read.
inline void ar_page_io_wait(ar_page* page) {
  while (page->flags & PG_READING) kiv_co_waitqueue_wait(page->waiters);
}
