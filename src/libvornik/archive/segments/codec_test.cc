#include "libvornik/archive/segments/codec.h"

#include <gtest/gtest.h>
#include <zlib.h>

#include <algorithm>
#include <vector>

#include "libkiv_io/checksum.h"
#include "libvornik/base/hex.h"
#include "libvornik/testing/content.h"

namespace {

using Bytes = std::vector<uint8_t>;

Bytes Of(std::string_view text) { return {text.begin(), text.end()}; }

std::unique_ptr<ar_data_key> Key(uint8_t alg) {
  if (alg == AR_ENCR_NONE) return nullptr;
  ar_encr_key* key = nullptr;
  EXPECT_EQ(get_openssl_engine()->generate_key(0, &key, alg), 0);
  return std::make_unique<ar_data_key>(0, *get_openssl_engine(), key);
}

struct Packed {
  Packed(const Bytes& payload, uint8_t level, const ar_data_key* key) {
    std::span<const uint8_t> bytes;
    EXPECT_EQ(ar_segment_pack({.segment_id = 9}, payload, level, key, &bytes), 0);
    EXPECT_TRUE(ar_segment_read_hdr(bytes.first<AR_SEGMENT_HEADER_SIZE>(), &header));
    body.assign(bytes.begin() + AR_SEGMENT_HEADER_SIZE, bytes.end());
  }

  int Unpack(const ar_data_key* key, Bytes* payload) const {
    payload->resize(header.plain_size);
    return ar_segment_unpack(header, body, key, payload->data());
  }

  void Reseal() {
    header.body_size = body.size();
    header.body_crc = kiv_crc32(body.data(), body.size());
  }

  ar_segment_header header;
  Bytes body;
};

constexpr std::array kMethods = {ar_compression::none, ar_compression::lz4, ar_compression::zstd,
                                 ar_compression::zstd};

TEST(SegmentCodec, EveryLevelAndCipherGivesThePayloadBack) {
  for (const uint8_t alg : {AR_ENCR_NONE, AR_ENCR_AES_128_CBC, AR_ENCR_AES_256_GCM}) {
    const auto key = Key(alg);
    for (uint8_t level = 0; level < kMethods.size(); ++level) {
      const std::pair<Bytes, ar_compression> cases[] = {
          {Of(Text(1)), ar_compression::none},
          {Of(Text(512 << 10)), kMethods[level]},
          {Of(Noise(512 << 10)), ar_compression::none}};
      for (const auto& [payload, method] : cases) {
        SCOPED_TRACE(testing::Message() << +alg << " " << +level << " " << payload.size());
        const Packed packed(payload, level, key.get());
        EXPECT_EQ(packed.header.compression, method);
        EXPECT_EQ(packed.header.encrypted, key != nullptr);
        EXPECT_LE(packed.body.size(), payload.size() + (key ? key->overhead() : 0));
        Bytes back;
        EXPECT_EQ(packed.Unpack(key.get(), &back), 0);
        EXPECT_TRUE(back == payload);
      }
    }
  }
}

TEST(SegmentCodec, ReadsZlib) {
  const Bytes payload = Of(Text(5000));
  Packed packed(payload, AR_COMPR_NONE, nullptr);
  uLongf size = packed.body.size();
  ASSERT_EQ(compress(packed.body.data(), &size, payload.data(), payload.size()), Z_OK);
  packed.body.resize(size);
  packed.header.compression = ar_compression::zlib;
  packed.Reseal();
  Bytes back;
  EXPECT_EQ(packed.Unpack(nullptr, &back), 0);
  EXPECT_TRUE(back == payload);
}

TEST(SegmentCodec, ABodyThatIsNotWhatItsHeaderSaysIsCorrupted) {
  void (*const damages[])(Packed&) = {
      [](Packed& packed) { packed.body[100] ^= 1; },
      [](Packed& packed) { ++packed.header.plain_size; },
      [](Packed& packed) { --packed.header.plain_size; },
      [](Packed& packed) {
        packed.body.pop_back();
        packed.Reseal();
      },
  };
  for (uint8_t level = 0; level < kMethods.size(); ++level) {
    for (const auto& damage : damages) {
      Packed packed(Of(Text(20'000)), level, nullptr);
      damage(packed);
      Bytes back;
      EXPECT_EQ(packed.Unpack(nullptr, &back), AR_ERR_CORRUPTED)
          << +level << " " << &damage - damages;
    }
  }
}

TEST(SegmentCodec, TheHashCoversTheUuidAndThenThePayload) {
  const std::string_view sentence = "The quick brown fox jumps over the lazy dog";
  ar_uuid uuid;
  std::copy_n(sentence.begin(), uuid.size(), uuid.begin());
  ar_content_hash hash;
  ASSERT_EQ(ar_segment_hash(uuid, Of(sentence.substr(uuid.size())), &hash), 0);
  EXPECT_EQ(hex_encode(hash), "2fd4e1c67a2d28fced849ee1bb76e7391b93eb12");
}

}  // namespace
