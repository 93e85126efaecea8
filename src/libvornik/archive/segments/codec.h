// What the workers do to a segment's bytes: hashing, compression and encryption, and the way back.
// Any thread; nothing here waits.
#pragma once

#include <array>
#include <cstdint>
#include <span>

#include "libvornik/archive.h"
#include "libvornik/archive/format/segment_header.h"
#include "libvornik/archive/state/keys.h"

using ar_content_hash = std::array<uint8_t, 20>;

// SHA-1 over the archive's uuid and the payload. Files with equal plain SHA-1 sums have been
// published; behind a prefix that their makers could not know, they differ.
int ar_segment_hash(const ar_uuid& uuid, std::span<const uint8_t> payload, ar_content_hash* hash);

// Makes a segment's bytes, which are good until this thread next uses the codec. `header` brings
// the ids and the cache level. What does not shrink is stored plain. `key` may be null.
int ar_segment_pack(ar_segment_header header, std::span<const uint8_t> payload, uint8_t compr_lvl,
                    const ar_data_key* key, std::span<const uint8_t>* segment);

// Room for a body that is to be unpacked, good until this thread packs or asks again.
std::span<uint8_t> ar_segment_body_buffer(uint32_t size);

// Fills the header's plain size at `payload`, or gives AR_ERR_CORRUPTED. An encrypted body needs
// its key.
int ar_segment_unpack(const ar_segment_header& header, std::span<const uint8_t> body,
                      const ar_data_key* key, uint8_t* payload);
