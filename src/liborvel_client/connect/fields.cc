#include "liborvel_client/connect/fields.h"

void bq_put_string(bufqueue& queue, std::string_view text) {
  bq_put_int(queue, static_cast<uint32_t>(text.size()));
  if (!text.empty()) bufqueue_put_copy(queue, text.data(), text.size());
}

int bq_get_string(bufqueue& queue, std::string& text) {
  uint32_t size = 0;
  if (const int error = bq_get_int(queue, size)) return error;
  if (bufqueue_get_size(queue) < size) return -KIV_ERR_PROTOCOL;
  text.resize(size);
  bufqueue_get_copy(queue, text.data(), size);
  return 0;
}

void v1_reader::bytes(void* buffer, size_t size) {
  if (!error_) error_ = msr_conn_recv_data(conn_, buffer, size);
}

void v1_reader::text(std::string& value, uint32_t capacity) {
  if (error_) return;
  error_ = limit_ == text_limit::kCapacity ? msr_conn_recv_string_imm(conn_, value, capacity)
                                           : msr_conn_recv_string(conn_, value, kV1MaxStringSize);
}

void v1_reader::filler(size_t size) {
  std::string ignored(size, '\0');
  bytes(ignored.data(), size);
}
