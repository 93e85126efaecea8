// The nine maps of an archive.
#pragma once

#include <array>
#include <functional>

#include "libvornik/archive/record.h"

struct lsm;
struct lsm_umap;
struct lsm_notary_map;
struct lsm_space_hooks;

// The pointers are null until the open has made the maps, and then live until `archive_free`.
class ar_maps {
 public:
  ar_maps() = default;
  ar_maps(const ar_maps&) = delete;
  ar_maps& operator=(const ar_maps&) = delete;
  ~ar_maps();

  // Makes them, empty. `on_write_error` is the notary map's.
  void create(ar_io* io, const lsm_space_hooks& space, bool plain_order, bool with_filters,
              std::function<void(int)> on_write_error);

  lsm* items = nullptr;
  lsm* data = nullptr;
  lsm* segments = nullptr;
  lsm* dedup = nullptr;
  lsm* links = nullptr;
  lsm* slices = nullptr;
  lsm_umap* unused = nullptr;
  lsm* keys = nullptr;
  lsm_notary_map* notary = nullptr;

  bool exist() const { return items != nullptr; }

  // In the order above, which is that of the header's items.
  std::array<lsm*, 9> all() const;
};

inline lsm* archive_get_data_map(const archive* ar) { return ar->maps->data; }
inline lsm* archive_get_segment_map(const archive* ar) { return ar->maps->segments; }
