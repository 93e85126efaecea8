// Allocation that keeps count for each place in the code that allocates. Any thread may use it; it
// never fails, because exhaustion is fatal. Call it through the macros, which supply the place.
#pragma once

#include <atomic>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>

#include "platform/export.h"

// The record of one place. It lives as long as the program, also if its code is unloaded.
struct TRELVIK_EXPORT kiv_malloc_item {
  explicit kiv_malloc_item(const char* its_location);

  const char* const location;  // "file:line"
  std::atomic<std::int64_t> bytes{0};
  std::atomic<std::uint64_t> allocations{0};
  std::atomic<std::uint64_t> frees{0};
  const kiv_malloc_item* next = nullptr;
};

TRELVIK_EXPORT void* __kiv_malloc(kiv_malloc_item& site, std::size_t size);
TRELVIK_EXPORT void* __kiv_zmalloc(kiv_malloc_item& site, std::size_t size);
// Accepts null. The block counts for `site` from now on.
TRELVIK_EXPORT void* __kiv_realloc(kiv_malloc_item& site, void* block, std::size_t size);
TRELVIK_EXPORT char* __kiv_strdup(kiv_malloc_item& site, const char* text);
TRELVIK_EXPORT char* __kiv_strndup(kiv_malloc_item& site, const char* text, std::size_t max_length);
[[gnu::format(printf, 2, 3)]] TRELVIK_EXPORT char* __kiv_asprintf(kiv_malloc_item& site,
                                                                  const char* format, ...);
// Accepts null.
TRELVIK_EXPORT void __kiv_free(void* block);
// Counts `change` more bytes (or fewer) for the place that allocated `block`: for memory that was
// got in another way, such as a mapping.
TRELVIK_EXPORT void __kiv_alloc_account(void* block, std::ptrdiff_t change);

#define KIV_TEXT_OF_(line) #line
#define KIV_TEXT_OF(line) KIV_TEXT_OF_(line)
#define KIV_MALLOC_SITE                                                           \
  ([]() -> kiv_malloc_item& {                                                     \
    static auto& site = *new kiv_malloc_item(__FILE__ ":" KIV_TEXT_OF(__LINE__)); \
    return site;                                                                  \
  }())

#define kiv_malloc(size) __kiv_malloc(KIV_MALLOC_SITE, size)
#define kiv_zmalloc(size) __kiv_zmalloc(KIV_MALLOC_SITE, size)
#define kiv_realloc(block, size) __kiv_realloc(KIV_MALLOC_SITE, block, size)
#define kiv_strdup(text) __kiv_strdup(KIV_MALLOC_SITE, text)
#define kiv_strndup(text, max_length) __kiv_strndup(KIV_MALLOC_SITE, text, max_length)
#define kiv_asprintf(...) __kiv_asprintf(KIV_MALLOC_SITE, __VA_ARGS__)
inline void kiv_free(void* block) { __kiv_free(block); }

struct kiv_deleter {
  void operator()(void* block) const { __kiv_free(block); }
};
// Owns a block from the functions above.
template <class T>
using kiv_malloc_ptr = std::unique_ptr<T, kiv_deleter>;

struct kiv_malloc_totals {
  std::int64_t bytes = 0;
  std::int64_t chunks = 0;
};
// What is allocated now, over all places.
TRELVIK_EXPORT kiv_malloc_totals kiv_malloc_stats();

// Visits the record of every place that has been reached so far. The visitor may allocate.
TRELVIK_EXPORT void kiv_malloc_for_each_item(
    const std::function<void(const kiv_malloc_item&)>& visit);
