#include "libvornik/maps/name_map.h"

#include <optional>

#include "libkiv_io/bug.h"
#include "libvornik/base/big_endian.h"
#include "libvornik/error.h"
#include "libvornik/maps/key_order.h"

namespace {

constexpr size_t FLAGS_AT = 4;
constexpr size_t TYPE_AT = 6;
constexpr size_t NAME_AT = 7;
constexpr uint16_t COMPLETED = 0x0001;
constexpr uint16_t LINKED = 0x0002;
constexpr uint16_t DELETED = 0x0100;

constexpr size_t STREAM_SIZE = 18;
constexpr uint8_t STREAM_MODIFIED = 1;
constexpr uint8_t STREAM_ALWAYS_SET = 2;

ar_name name_of(lsm_kv key) { return {key.text().data() + NAME_AT, key.len - NAME_AT}; }

template <int compare_names(ar_name, ar_name)>
int compare_keys(lsm_kv a, lsm_kv b) {
  if (a.len == 0) return -1;
  if (b.len == 0) return 1;
  const int order = compare_names(name_of(a), name_of(b));
  return order != 0 ? order : compare_numbers(load_be32(b.data), load_be32(a.data));
}

struct value_parts {
  std::string_view streams;
  std::string_view user_value;
  uint64_t notary_id = 0;
};

// Nothing if the parts do not fill the value exactly.
std::optional<value_parts> split_value(lsm_kv value) {
  if (value.len == 0) return {};
  std::string_view rest = value.text().substr(1);
  const size_t streams_size = (value.data[0] + 1) * STREAM_SIZE;
  if (rest.size() < streams_size) return {};
  value_parts parts{.streams = rest.substr(0, streams_size)};
  rest.remove_prefix(streams_size);
  if (rest.empty()) return parts;

  if (rest.size() < 4 || rest.size() - 4 < load_be32(rest.data())) return {};
  parts.user_value = rest.substr(4, load_be32(rest.data()));
  rest.remove_prefix(4 + parts.user_value.size());
  if (rest.empty()) return parts;

  if (rest.size() != 8) return {};
  parts.notary_id = load_be64(rest.data());
  return parts;
}

bool stream_ids_ascend_from_zero(std::string_view streams) {
  for (size_t at = STREAM_SIZE; at < streams.size(); at += STREAM_SIZE) {
    if (static_cast<uint8_t>(streams[at]) <= static_cast<uint8_t>(streams[at - STREAM_SIZE])) {
      return false;
    }
  }
  return streams[0] == 0;
}

// With a longer name or user value, the item's link or its next stream would fit no entry.
bool check_plain_entry(lsm_kv key, lsm_kv value, uint32_t /*max_ext_len*/) {
  if (key.len < NAME_AT || key.len > NAME_AT + AR_MAX_NAME_LENGTH) return false;
  if (key.deleted) return true;
  const std::optional<value_parts> parts = split_value(value);
  return parts && parts->user_value.size() <= AR_MAX_USER_VALUE_SIZE &&
         stream_ids_ascend_from_zero(parts->streams);
}

bool check_path_entry(lsm_kv key, lsm_kv value, uint32_t max_ext_len) {
  return check_plain_entry(key, value, max_ext_len) && !ar_ends_in_lone_backslash(name_of(key));
}

int check_name(const lsm& map, ar_name name) {
  if (map.format.check != check_path_entry || !ar_ends_in_lone_backslash(name)) return 0;
  lsm_log(map, KIV_LOG_ERROR, "invalid name '%.*s': it ends in a lone backslash",
          static_cast<int>(name.size()), name.data());
  return AR_ERR_INVALID_PARAMS;
}

void append_be(std::string& bytes, size_t width, uint64_t value) {
  char field[8];
  store_be(field, width, value);
  bytes.append(field, width);
}

}  // namespace

std::unique_ptr<lsm> lsm_name_map_create(ar_io* io, const lsm_params& params, bool plain_order) {
  std::unique_ptr<lsm> map = lsm_create(io, params);
  lsm_name_map_set_order(map.get(), plain_order);
  return map;
}

void lsm_name_map_set_order(lsm* map, bool plain_order) {
  lsm_set_order(*map, plain_order ? ar_item_name_memcmp_fn : ar_item_name_path_cmp_fn,
                plain_order ? check_plain_entry : check_path_entry);
}

int ar_item_name_path_cmp_fn(lsm_kv a, lsm_kv b) { return compare_keys<ar_paths_cmp>(a, b); }
int ar_item_name_memcmp_fn(lsm_kv a, lsm_kv b) { return compare_keys<ar_memcmp_cmp>(a, b); }

std::string lsm_alloc_item_name_key_ex(const ar_item_key& key) {
  std::string bytes;
  bytes.reserve(NAME_AT + key.name.size());
  append_be(bytes, 4, key.slice_id);
  append_be(bytes, 2, key.deleted * DELETED | key.completed * COMPLETED | key.linked * LINKED);
  append_be(bytes, 1, key.type);
  bytes += key.name;
  return bytes;
}

std::string lsm_alloc_item_meta_val(const ar_streams_info& streams, const ar_user_value& user_value,
                                    uint64_t notary_id) {
  KIV_ASSERT(!streams.empty());
  std::string bytes;
  bytes.reserve(1 + streams.size() * STREAM_SIZE + 4 + user_value.size() + 8);
  append_be(bytes, 1, streams.size() - 1);
  for (const auto& [id, stream] : streams) {
    append_be(bytes, 1, id);
    append_be(bytes, 1, stream.modified * STREAM_MODIFIED | STREAM_ALWAYS_SET);
    append_be(bytes, 8, stream.data_id);
    append_be(bytes, 8, stream.size);
  }
  if (!user_value.empty() || notary_id != 0) {
    append_be(bytes, 4, user_value.size());
    bytes += user_value;
  }
  if (notary_id != 0) append_be(bytes, 8, notary_id);
  return bytes;
}

ar_item_key lsm_key2item_info_nocopy(lsm_kv key) {
  KIV_ASSERT(key.len >= NAME_AT);
  const uint16_t flags = load_be16(key.data + FLAGS_AT);
  return {.name = name_of(key),
          .slice_id = load_be32(key.data),
          .type = key.data[TYPE_AT],
          .deleted = (flags & DELETED) != 0,
          .completed = (flags & COMPLETED) != 0,
          .linked = (flags & LINKED) != 0};
}

void lsm_key2item_info(lsm_kv key, ar_item_info* info) {
  const ar_item_key decoded = lsm_key2item_info_nocopy(key);
  info->name = decoded.name;
  info->slice_id = decoded.slice_id;
  info->type = decoded.type;
  info->deleted = decoded.deleted;
  info->completed = decoded.completed;
  info->linked = decoded.linked;
}

void lsm_val2item_info(lsm_kv value, ar_item_info* info) {
  const std::optional<value_parts> parts = split_value(value);
  KIV_ASSERT(parts.has_value());
  info->streams.clear();
  for (size_t at = 0; at < parts->streams.size(); at += STREAM_SIZE) {
    const char* record = &parts->streams[at];
    const ar_stream_info* stream =
        create_stream(&info->streams, record[0], load_be64(record + 2), load_be64(record + 10),
                      (record[1] & STREAM_MODIFIED) != 0);
    if (stream->id != 0) continue;
    info->data_id = stream->data_id;
    info->size = stream->size;
  }
  info->user_value = parts->user_value;
  info->notary_id = parts->notary_id;
}

int lsm_item_name_add_ex(lsm* map, const ar_item_key& key, const ar_streams_info& streams,
                         const ar_user_value& user_value, uint64_t notary_id) {
  if (const int result = check_name(*map, key.name)) return result;
  return lsm_add(*map, lsm_kv(lsm_alloc_item_name_key_ex(key)),
                 lsm_kv(lsm_alloc_item_meta_val(streams, user_value, notary_id)));
}

int lsm_item_name_add_deleted(lsm* map, ar_name name, uint32_t slice_id) {
  const ar_item_key key{.name = name, .slice_id = slice_id, .deleted = true, .completed = true};
  return lsm_item_name_add_ex(map, key, {{0, ar_stream_info{}}}, {}, 0);
}

int lsm_item_name_del(lsm* map, ar_name name, uint32_t slice_id) {
  if (const int result = check_name(*map, name)) return result;
  return lsm_del(*map, lsm_kv(lsm_alloc_item_name_key(slice_id, name)));
}

int lsm_name_map_lookup(lsm_iter* iter, ar_name name, uint32_t lower_slice_id,
                        uint32_t upper_slice_id) {
  if (const int result = check_name(*iter->tree, name)) {
    lsm_iter_reset(*iter);
    return result;
  }
  const std::string oldest = lsm_alloc_item_name_key(lower_slice_id, name);
  const lsm_kv limit(oldest);
  return lsm_lookup_ge(*iter, lsm_kv(lsm_alloc_item_name_key(upper_slice_id, name)), &limit);
}
