// What an archive's pages hold, but for its trees: any bytes as a header, a commit-information
// page, a segment and a notary node. What was read must survive being written. Run it with
// -close_fd_mask=1.

#include <algorithm>
#include <cstdlib>
#include <span>
#include <vector>

#include "libkiv_io/checksum.h"
#include "libvornik/archive/format/commit_page.h"
#include "libvornik/archive/inspect/header_dump.h"
#include "libvornik/archive/inspect/printers.h"
#include "libvornik/archive/segments/codec.h"
#include "libvornik/maps/notary_node.h"

namespace {

using Bytes = std::span<const uint8_t>;

void Require(bool sound) {
  if (!sound) std::abort();
}

void TryHeader(Bytes bytes) {
  std::vector<uint8_t> stream(bytes.begin(), bytes.end());
  stream.resize(std::max<size_t>(stream.size(), AR_HDR_FIXED_SIZE));
  std::ranges::copy(AR_HDR_MAGIC, stream.begin());
  archive_hdr_print(0, "", 0, stream);

  ar_hdr_items items, again;
  if (hdr_verify(0, stream, 0) != 0 || hdr_split_var_part(0, items, stream) != 0) return;
  const std::vector<uint8_t> written = hdr_join(hdr_fixed_from_disk(stream), items);
  Require(hdr_verify(0, written, 0) == 0 && hdr_split_var_part(0, again, written) == 0);
  Require(
      std::ranges::equal(items, again, [](Bytes a, Bytes b) { return std::ranges::equal(a, b); }));
}

void TryCommitPage(Bytes bytes) {
  std::vector<uint8_t> payload = ar_ci_to_disk({});
  // The marks at both ends stay.
  const size_t size = std::min(bytes.size(), payload.size() - 8);
  std::copy_n(bytes.begin(), size, payload.begin() + 4);
  ar_ci_dump("", 0, payload);
  const std::optional<ar_ci> page = ar_ci_from_disk(payload);
  if (!page) return;
  ar_ci_is_sane(*page);
  ar_ci_lies_at(*page, 1, AR_PAGE_SIZE);
  Require(ar_ci_from_disk(ar_ci_to_disk(*page)) == page);
}

void TrySegment(Bytes bytes) {
  if (bytes.size() < AR_SEGMENT_HEADER_SIZE) return;
  std::vector<uint8_t> page(bytes.begin(), bytes.end());
  page.resize(AR_PAGE_PAYLOAD_SIZE);
  ar_segment_print("", 0, page);

  ar_segment_header header;
  if (!ar_segment_read_hdr(bytes.first<AR_SEGMENT_HEADER_SIZE>(), &header)) return;
  const Bytes body = bytes.subspan(AR_SEGMENT_HEADER_SIZE);
  header.encrypted = false;
  header.body_crc = kiv_crc32(body.data(), body.size());
  std::vector<uint8_t> payload(header.plain_size);
  ar_segment_unpack(header, body, nullptr, payload.data());
}

void TryNotaryNode(Bytes bytes) {
  for (const size_t width : {2, 16}) {
    lsm_notary_node node;
    if (!notary_node_decode(bytes, width, node).empty()) continue;
    const std::vector<uint8_t> written = notary_node_encode(node);
    Require(notary_node_decode(written, width, node).empty());
    Require(notary_node_encode(node) == written);
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const Bytes bytes(data, size);
  TryHeader(bytes);
  TryCommitPage(bytes);
  TrySegment(bytes);
  TryNotaryNode(bytes);
  return 0;
}
