#include "libkiv_io/memory.h"

#include <cstdlib>
#include <cstring>

#include "libkiv_io/bug.h"
#include "libkiv_io/format.h"

namespace {

// Lies in front of every block.
struct alignas(std::max_align_t) Header {
  kiv_malloc_item* site;
  std::size_t size;
};

// Records are only ever added, at the front, so walking them needs no lock.
constinit std::atomic<const kiv_malloc_item*> newest_site = nullptr;

Header* header_of(void* block) { return static_cast<Header*>(block) - 1; }

void count_free(const Header& header) {
  header.site->bytes -= header.size;
  ++header.site->frees;
}

}  // namespace

// A plugin's text would go with it.
kiv_malloc_item::kiv_malloc_item(const char* its_location)
    : location(strdup(its_location)), next(newest_site) {
  while (!newest_site.compare_exchange_weak(next, this)) {
  }
}

void* __kiv_malloc(kiv_malloc_item& site, std::size_t size) {
  return __kiv_realloc(site, nullptr, size);
}

void* __kiv_zmalloc(kiv_malloc_item& site, std::size_t size) {
  return std::memset(__kiv_malloc(site, size), 0, size);
}

void* __kiv_realloc(kiv_malloc_item& site, void* block, std::size_t size) {
  Header* old = block ? header_of(block) : nullptr;
  if (old) count_free(*old);
  const bool possible = size <= PTRDIFF_MAX - sizeof(Header);
  auto* header =
      static_cast<Header*>(possible ? std::realloc(old, sizeof(Header) + size) : nullptr);
  if (!header) kiv_fatal("no memory for %zu bytes at %s", size, site.location);
  *header = {&site, size};
  site.bytes += size;
  ++site.allocations;
  return header + 1;
}

char* __kiv_strdup(kiv_malloc_item& site, const char* text) {
  return __kiv_strndup(site, text, std::strlen(text));
}

char* __kiv_strndup(kiv_malloc_item& site, const char* text, std::size_t max_length) {
  const std::size_t length = strnlen(text, max_length);
  auto* copy = static_cast<char*>(__kiv_malloc(site, length + 1));
  std::memcpy(copy, text, length);
  copy[length] = '\0';
  return copy;
}

char* __kiv_asprintf(kiv_malloc_item& site, const char* format, ...) {
  const std::string text = KIV_FORMAT_ARGUMENTS(format);
  return __kiv_strdup(site, text.c_str());
}

void __kiv_free(void* block) {
  if (!block) return;
  count_free(*header_of(block));
  std::free(header_of(block));
}

void __kiv_alloc_account(void* block, std::ptrdiff_t change) {
  Header& header = *header_of(block);
  header.size += change;
  header.site->bytes += change;
}

kiv_malloc_totals kiv_malloc_stats() {
  kiv_malloc_totals totals;
  kiv_malloc_for_each_item([&totals](const kiv_malloc_item& site) {
    totals.bytes += site.bytes;
    totals.chunks += static_cast<std::int64_t>(site.allocations - site.frees);
  });
  return totals;
}

void kiv_malloc_for_each_item(const std::function<void(const kiv_malloc_item&)>& visit) {
  for (const kiv_malloc_item* site = newest_site; site; site = site->next) visit(*site);
}
