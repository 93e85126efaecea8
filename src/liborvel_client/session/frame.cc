#include "liborvel_client/session/frame.h"

#include "libkiv_io/format.h"
#include "libkiv_io/log.h"

namespace {

constexpr uint16_t kKnownFlags = 3;  // The second one means nothing.
constexpr uint32_t kMaxLseq = 0x80000000;

// What is wrong with a header; empty if nothing is.
std::string find_fault(const msr_frame_header& header, uint32_t next_ilseq, uint32_t max_frame) {
  const bool is_link_private = header.magic == kMsrLinkMagic;
  if (!is_link_private && header.magic != kMsrRequestMagic && header.magic != kMsrServiceMagic)
    return kiv_format("magic mismatched: %#x", header.magic);
  if (const unsigned unknown = header.flags & ~kKnownFlags)
    return kiv_format("unsupported flags %#02x in %s", unknown, header.describe().c_str());
  if (!is_link_private && header.lseq < next_ilseq) {
    return kiv_format("non-monotonic lseq in %s, next_ilseq = %#x", header.describe().c_str(),
                      next_ilseq);
  }
  if (header.lseq > kMaxLseq) return "overflow lseq in " + header.describe();
  if (is_link_private && header.seq != 0)
    return "link_private service request " + header.describe() + " has non-zero seq";
  if (header.size > max_frame)
    return kiv_format("request %s is too long: limit = %u", header.describe().c_str(), max_frame);
  if (header.align_offset > header.size) {
    return kiv_format("request %s is out-of-bounds align_offset %u", header.describe().c_str(),
                      header.align_offset);
  }
  return {};
}

}  // namespace

std::string msr_frame_header::describe() const {
  const unsigned kind = magic == kMsrRequestMagic ? 0 : magic == kMsrServiceMagic ? 1 : 2;
  return kiv_format("%u:%u:%u/%ju:%u", kind, lseq, fn_id, seq, size);
}

int msr_check_frame_header(const msr_frame_header& header, uint32_t next_ilseq,
                           uint32_t max_frame) {
  const std::string fault = find_fault(header, next_ilseq, max_frame);
  if (fault.empty()) return 0;
  kiv_co_log(KIV_LOG_ERROR, "%s", fault.c_str());
  return -KIV_ERR_PROTOCOL;
}
