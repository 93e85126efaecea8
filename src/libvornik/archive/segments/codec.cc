#include "libvornik/archive/segments/codec.h"

#include <lz4.h>
#include <openssl/evp.h>
#include <zlib.h>
#include <zstd.h>

#include <algorithm>
#include <bit>
#include <memory>

#include "libkiv_io/checksum.h"
#include "libkiv_io/compression.h"

namespace {

using Bytes = std::span<const uint8_t>;

constexpr int kZstdNormal = 3;
constexpr int kZstdHigh = 6;

// Grows to the largest size that was asked for, and is never cleared.
class Scratch {
 public:
  std::span<uint8_t> room(std::size_t size) {
    if (size > size_) {
      size_ = std::bit_ceil(size);
      bytes_.reset(new uint8_t[size_]);
    }
    return {bytes_.get(), size};
  }

 private:
  std::unique_ptr<uint8_t[]> bytes_;
  std::size_t size_ = 0;
};

// Setting these up costs more than using them on a segment, so each worker keeps its own.
thread_local Scratch compressed_scratch;
thread_local Scratch stored_scratch;

ZSTD_CCtx* zstd_compressor() {
  thread_local const std::unique_ptr<ZSTD_CCtx, decltype(&ZSTD_freeCCtx)> context(ZSTD_createCCtx(),
                                                                                  ZSTD_freeCCtx);
  return context.get();
}

ZSTD_DCtx* zstd_decompressor() {
  thread_local const std::unique_ptr<ZSTD_DCtx, decltype(&ZSTD_freeDCtx)> context(ZSTD_createDCtx(),
                                                                                  ZSTD_freeDCtx);
  return context.get();
}

// The compressors give 0 where they have nothing to offer.

std::size_t compress_lz4(Bytes from, std::span<uint8_t> to) {
  if (!lz4_data_compressible(from.data(), from.size())) return 0;
  return LZ4_compress_default(reinterpret_cast<const char*>(from.data()),
                              reinterpret_cast<char*>(to.data()), static_cast<int>(from.size()),
                              static_cast<int>(to.size()));
}

std::size_t compress_zstd(Bytes from, std::span<uint8_t> to, int level) {
  ZSTD_CCtx* context = zstd_compressor();
  if (context == nullptr) return 0;
  const std::size_t size =
      ZSTD_compressCCtx(context, to.data(), to.size(), from.data(), from.size(), level);
  return ZSTD_isError(size) != 0 ? 0 : size;
}

// Gives the bytes at `room`, or the payload itself.
Bytes compress(Bytes payload, uint8_t level, std::span<uint8_t> room, ar_compression* method) {
  *method = ar_compression::none;
  if (level == AR_COMPR_NONE) return payload;
  const bool lz4 = level == AR_COMPR_LOW;
  const std::size_t size =
      lz4 ? compress_lz4(payload, room)
          : compress_zstd(payload, room, level == AR_COMPR_HIGH ? kZstdHigh : kZstdNormal);
  if (size == 0 || size >= payload.size()) return payload;
  *method = lz4 ? ar_compression::lz4 : ar_compression::zstd;
  return room.first(size);
}

// Gives the length at `room`, or an archive code.
int encrypt_seg(const ar_data_key* key, Bytes compressed, std::span<uint8_t> room) {
  if (key != nullptr) return key->encrypt(room.data(), compressed.data(), compressed.size());
  if (compressed.data() != room.data())
    std::copy(compressed.begin(), compressed.end(), room.begin());
  return static_cast<int>(compressed.size());
}

// Whether `from` gives exactly as many bytes as `to` has.
bool decompress(ar_compression method, Bytes from, std::span<uint8_t> to) {
  switch (method) {
    case ar_compression::none:
      if (from.size() != to.size()) return false;
      std::copy(from.begin(), from.end(), to.begin());
      return true;
    case ar_compression::lz4:
      return LZ4_decompress_safe(reinterpret_cast<const char*>(from.data()),
                                 reinterpret_cast<char*>(to.data()), static_cast<int>(from.size()),
                                 static_cast<int>(to.size())) == static_cast<int>(to.size());
    case ar_compression::zstd:
      return ZSTD_decompressDCtx(zstd_decompressor(), to.data(), to.size(), from.data(),
                                 from.size()) == to.size();
    case ar_compression::zlib: {
      uLongf size = to.size();
      return uncompress(to.data(), &size, from.data(), from.size()) == Z_OK && size == to.size();
    }
  }
  return false;
}

}  // namespace

int ar_segment_hash(const ar_uuid& uuid, Bytes payload, ar_content_hash* hash) {
  const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> context(EVP_MD_CTX_new(),
                                                                        EVP_MD_CTX_free);
  const bool done = context && EVP_DigestInit_ex(context.get(), EVP_sha1(), nullptr) == 1 &&
                    EVP_DigestUpdate(context.get(), uuid.data(), uuid.size()) == 1 &&
                    EVP_DigestUpdate(context.get(), payload.data(), payload.size()) == 1 &&
                    EVP_DigestFinal_ex(context.get(), hash->data(), nullptr) == 1;
  return done ? 0 : AR_ERR_INTERNAL;
}

int ar_segment_pack(ar_segment_header header, Bytes payload, uint8_t compr_lvl,
                    const ar_data_key* key, Bytes* segment) {
  const std::size_t bound = ZSTD_compressBound(payload.size());
  const auto whole =
      stored_scratch.room(AR_SEGMENT_HEADER_SIZE + bound + (key != nullptr ? key->overhead() : 0));
  const auto body = whole.subspan(AR_SEGMENT_HEADER_SIZE);
  const Bytes compressed =
      compress(payload, compr_lvl, key != nullptr ? compressed_scratch.room(bound) : body,
               &header.compression);
  const int body_size = encrypt_seg(key, compressed, body);
  if (body_size < 0) return body_size;

  header.encrypted = key != nullptr;
  header.plain_size = payload.size();
  header.body_size = body_size;
  header.body_crc = kiv_crc32(body.data(), body_size);
  ar_segment_write_hdr(header, whole.first<AR_SEGMENT_HEADER_SIZE>());
  *segment = whole.first(AR_SEGMENT_HEADER_SIZE + body_size);
  return 0;
}

std::span<uint8_t> ar_segment_body_buffer(uint32_t size) { return stored_scratch.room(size); }

int ar_segment_unpack(const ar_segment_header& header, Bytes body, const ar_data_key* key,
                      uint8_t* payload) {
  if (kiv_crc32(body.data(), body.size()) != header.body_crc) return AR_ERR_CORRUPTED;
  if (header.encrypted) {
    const auto room = compressed_scratch.room(body.size());
    const int size = key->decrypt(room.data(), body.data(), body.size());
    if (size < 0) return size;
    body = room.first(size);
  }
  if (header.compression == ar_compression::zstd && zstd_decompressor() == nullptr) {
    return AR_ERR_NO_MEMORY;
  }
  return decompress(header.compression, body, {payload, header.plain_size}) ? 0 : AR_ERR_CORRUPTED;
}
