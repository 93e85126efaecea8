#include "libkiv_stats/internal/export.h"

#include "libkiv_io/bug.h"
#include "libkiv_stats/text.h"

namespace kiv::stats {

void launch(kiv_prometheus& exporter, const char* name, std::function<void()> body) {
  KIV_ASSERT(!exporter.context);
  exporter.context = kiv_context_alloc(nullptr);
  exporter.coroutine = kiv_co_create(exporter.context.get(), [body = std::move(body)] {
    body();
    return 0;
  });
  kiv_co_set_name(*exporter.coroutine.get(), "%s", name);
}

kiv_sys_result write_out(bufqueue& text, kiv_co_file& file, uint64_t& offset) {
  while (!bufqueue_empty(text)) {
    bufqueue_iovecs chunks;
    const kiv_sys_result written =
        kiv_co_file_writev(file, bufqueue_peek_segments(text, 0, chunks), offset);
    if (written.failed()) return written;
    if (written.count() == 0) return kiv_sys_result::failure(EIO);
    offset += bufqueue_drain(text, written.count());
  }
  return KIV_OK;
}

kiv_sys_result send_text(kiv_co_file& socket, const std::string& first_lines,
                         kiv_stats_registry& registry) {
  TextQueue message;
  kiv_stats_serialize_all(&registry, message);
  bufqueue head;
  bufqueue_printf(
      head,
      "%sContent-Length: %u\r\n"
      "Content-Type: application/openmetrics-text; version=1.0.0; charset=utf-8\r\n\r\n",
      first_lines.c_str(), bufqueue_get_size(message));
  bufqueue_splice_head(message, head);
  uint64_t sent = 0;
  return write_out(message, socket, sent);
}

}  // namespace kiv::stats
