// `archive_dump_all_pages`. It reads the files themselves, so it also shows what no commit names.
#include "libvornik/archive/inspect/page_dump.h"

#include <algorithm>
#include <cinttypes>
#include <cstdio>

#include "libkiv_io/log.h"
#include "libvornik/archive/inspect/header_dump.h"
#include "libvornik/archive/inspect/printers.h"
#include "libvornik/engine/page_dump.h"
#include "libvornik/engine/volumes.h"
#include "libvornik/packing/filter_record.h"
#include "libvornik/packing/node.h"

namespace {

using Bytes = std::span<const uint8_t>;

constexpr uint32_t kChunkSize = 2 << 20;

// The list of one volume's pages.
class PageList {
 public:
  PageList(const ar_io& io, uint32_t flags) : io_(io), flags_(flags) {}

  // The first page of `pages`; a header may go on in the others.
  void print(Bytes pages, uint64_t offset) {
    const bool with_header = (flags_ & AR_DUMP_PAGE_HEADERS) != 0;
    const char* before = empty_ ? "" : ",\n";
    if (with_header) {
      // The offset is the file's, so the engine must not name a volume for it.
      std::printf("%s%s", before,
                  ar_page_header_dump_ex(nullptr, pages.data(), offset, false).c_str());
    }
    const bool printed =
        print_content(with_header ? ", " : std::string(before) + '{', pages, offset);
    if (!with_header && !printed) return;
    std::printf("}");
    empty_ = false;
  }

 private:
  bool print_content(const std::string& separator, Bytes pages, uint64_t offset) const {
    const Bytes payload = pages.subspan(AR_PAGE_HEADER_SIZE, AR_PAGE_PAYLOAD_SIZE);
    const char* text = separator.c_str();
    switch (pages[1]) {
      case AR_PAGE_HDR:
        return print_header(separator + "\"header\": ", pages, offset);
      case AR_PAGE_CI:
        return wants(AR_DUMP_COMMIT_INFO) && ar_ci_dump(text, offset, payload) == 0;
      case AR_PAGE_LSM_LEAF:
      case AR_PAGE_LSM_DIR:
        if (wants(AR_DUMP_TREES)) lsm_print(text, offset, payload.data());
        return wants(AR_DUMP_TREES);
      case AR_PAGE_GOLOMB:
        return wants(AR_DUMP_FILTERS) && lsm_golomb_print(text, offset, payload.data()) == 0;
      case AR_PAGE_DATA:
        return wants(AR_DUMP_SEGMENTS) && ar_segment_print(text, offset, payload) == 0;
      default:
        return false;
    }
  }

  bool print_header(const std::string& prefix, Bytes pages, uint64_t offset) const {
    if (wants(AR_DUMP_WHOLE_HEADERS)) {
      if (const std::vector<uint8_t> stream = archive_hdr_from_buf(pages); !stream.empty()) {
        archive_hdr_print(io_.id, prefix.c_str(), offset, stream);  // Damage shows in the output.
        return true;
      }
    }
    if (!wants(AR_DUMP_WHOLE_HEADERS | AR_DUMP_FIXED_HEADERS)) return false;
    const Bytes payload = pages.subspan(AR_PAGE_HEADER_SIZE, AR_PAGE_PAYLOAD_SIZE);
    if (archive_hdr_print_fixed(prefix.c_str(), offset, payload.size(), payload) < 0) return false;
    std::printf("}");
    return true;
  }

  bool wants(uint32_t flags) const { return (flags_ & flags) != 0; }

  const ar_io& io_;
  const uint32_t flags_;
  bool empty_ = true;
};

int print_pages(ar_io* io, ar_io_file* file, uint64_t offset, uint64_t end,
                const ar_dump_request& request, ar_error* error) {
  PageList list(*io, request.flags);
  std::vector<uint8_t> chunk(std::min<uint64_t>(kChunkSize, end - offset));
  while (end - offset >= AR_PAGE_SIZE) {
    const uint32_t wanted =
        std::min<uint64_t>(kChunkSize, (end - offset) / AR_PAGE_SIZE * AR_PAGE_SIZE);
    const int got = file->ops.pread(file, chunk.data(), wanted, offset, error);
    if (got < 0) {
      const int code = ar_kiv_error(-got);
      kiv_log(KIV_LOG_ERROR,
              "failed to read %u bytes at %" PRIu64 "/%" PRIu64 " from '%s': %d (%s)", wanted,
              offset, end, file->path.c_str(), code, ar_strerror(code));
      return code;
    }
    if (const int canceled = ar_io_is_canceled(io)) return canceled;
    const uint32_t size = got / AR_PAGE_SIZE * AR_PAGE_SIZE;
    if (size == 0) {
      kiv_log(KIV_LOG_WARNING,
              "incomplete read %u/%u bytes at %" PRIu64 "/%" PRIu64 " from '%s': %d (%s)", got,
              wanted, offset, end, file->path.c_str(), 0, ar_strerror(0));
      return 0;
    }
    for (uint32_t at = 0; at < size; at += AR_PAGE_SIZE) {
      list.print(Bytes(chunk).subspan(at, size - at), offset + at);
    }
    offset += size;
    ar_progress_add_read(request.progress, size);
    ar_progress_advance(request.progress, size);
  }
  return 0;
}

int dump_file(ar_io* io, const ar_vol& volume, const ar_dump_request& request, ar_error* error) {
  ar_io_file* file = volume.file;
  uint64_t size = 0;
  if (const int result = file->ops.get_file_size(file, &size, error); result < 0) {
    const int code = ar_kiv_error(-result);
    kiv_log(KIV_LOG_ERROR, "failed to get size of '%s': %d (%s)", file->path.c_str(), code,
            ar_strerror(code));
    return code;
  }
  const uint64_t start = std::min(request.offset, size);
  const uint64_t end =
      request.length == 0 || request.length > size - start ? size : start + request.length;
  kiv_log(KIV_LOG_INFO, "file size %" PRIu64 " offs=%" PRIu64 " len=%" PRIu64 " end=%" PRIu64, size,
          request.offset, request.length, end);
  ar_progress_reset(request.progress, end - start);

  std::printf("{\"volume\": %u, \"pages\": [", volume.index);
  int result = print_pages(io, file, start, end, request, error);
  std::printf("]}\n");
  result = ar_dump_finish(result);
  if (result == 0) ar_progress_complete(request.progress);
  return result;
}

int dump_volume(ar_io* io, uint32_t index, const ar_dump_request& request) {
  ar_vol volume(index);
  ar_error error;
  int result = vol_open(io, &volume, false, &error);
  if (result == 0) result = dump_file(io, volume, request, &error);
  const int closed = vol_close(&volume, result == 0 ? &error : nullptr);
  if (result == 0) result = closed;
  if (result < 0) ar_error_test_and_set(&io->error, &error);
  return result;
}

bool is_valid(uint32_t id, const ar_dump_request& request) {
  if (request.last_volume < request.first_volume) {
    kiv_log(KIV_LOG_ERROR, "ar#%u: archive_dump_all_pages: vol_end=%d < vol_start=%d", id,
            request.last_volume, request.first_volume);
    return false;
  }
  if (request.last_volume != request.first_volume && (request.offset != 0 || request.length != 0)) {
    kiv_log(KIV_LOG_ERROR,
            "ar#%u: archive_dump_all_pages: offset and length options are valid only for single "
            "volume",
            id);
    return false;
  }
  if (request.flags == 0) kiv_log(KIV_LOG_ERROR, "archive_dump_pages: flags=0 nothing to do");
  return request.flags != 0;
}

}  // namespace

int archive_dump_all_pages(ar_io* io, const ar_dump_request* request) {
  if (!is_valid(io->id, *request)) return AR_ERR_INVALID_PARAMS;
  if (!ar_io_is_multivolume(io) || ar_io_is_object_storage(io)) return dump_volume(io, 0, *request);

  std::map<uint32_t, uint32_t> volumes;
  int result = vol_enum_to_tree(io, &volumes, UINT32_MAX, &io->error);
  if (result < 0) {
    kiv_log(KIV_LOG_ERROR, "ar#%u: failed to enumerate '%s%c%s' volumes: err=%d", io->id,
            io->dir->path.c_str(), ar_io_path_sep(io), io->name.c_str(), result);
    return result;
  }
  result = 0;
  for (const auto& [index, kind] : volumes) {
    if (index < request->first_volume || index > request->last_volume) continue;
    const int made = index == 0 ? 1 : vol_is_made(io, index, &io->error);
    if (made == 0) continue;
    const int dumped = made < 0 ? made : dump_volume(io, index, *request);
    if (result == 0) result = dumped;
    if (dumped == AR_ERR_CANCELED) break;
  }
  return result;
}

int archive_dump_all_pages(ar_io_dir* dir, const std::string& name, const ar_dump_request* request,
                           ar_error* error) {
  ar_io io;
  ar_io_set_dir(&io, dir, name, AR_MODE_READONLY);
  int result = vol_check_name(&io, name, &io.error);
  if (result == 0) result = archive_dump_all_pages(&io, request);
  const int closed = ar_io_fini(&io, error);
  return result < 0 ? result : closed;
}
