#include "liborvel_client/session/faulty_socket.h"

#include <string>
#include <utility>

namespace {

class kiv_co_file_fault_inj final : public kiv_co_file {
 public:
  kiv_co_file_fault_inj(kiv_co_file_ptr file, const kiv_co_file_fault_inj_settings& settings)
      : kiv_co_file(file->descriptor()), file_(std::move(file)), settings_(settings) {}

  kiv_sys_result read(void* buffer, size_t size, uint64_t offset, unsigned flags) override {
    if (read_failure_.ok() && !peer_shut_down_) {
      read_failure_ = draw_failure("read");
      peer_shut_down_ =
          read_failure_.ok() && inject_fault("read", "peer shutdown", settings_.econnreset);
    }
    if (read_failure_.failed() || peer_shut_down_) return read_failure_;
    const kiv_sys_result result =
        file_->read(buffer, draw_size("read", size, flags), offset, flags);
    if (result.count() > 0 && inject_fault("read", "corruption", settings_.corruption))
      corrupt(static_cast<char*>(buffer), result.count());
    return result;
  }

  kiv_sys_result write(const void* data, size_t size, uint64_t offset, unsigned flags) override {
    if (write_failure_.ok()) write_failure_ = draw_failure("write");
    if (write_failure_.failed()) return write_failure_;
    size = draw_size("write", size, flags);
    if (size == 0 || !inject_fault("write", "corruption", settings_.corruption))
      return file_->write(data, size, offset, flags);
    std::string copy(static_cast<const char*>(data), size);
    corrupt(copy.data(), size);
    return file_->write(copy.data(), size, offset, flags);
  }

  kiv_sys_result sync(unsigned flags) override {
    const kiv_sys_result failure = write_failure_.ok() ? draw_failure("sync") : write_failure_;
    return failure.failed() ? failure : file_->sync(flags);
  }

  kiv_sys_result close() override { return file_->close(); }

 private:
  uint64_t draw(uint64_t low, uint64_t high) const {
    return kiv_rand_range(*settings_.generator, low, high);
  }

  bool inject_fault(const char* operation, const char* fault, uint32_t probability) const {
    if (draw(1, 1'000'000'000) > probability) return false;
    kiv_co_log(settings_.log_level, "injected '%s' at %s", fault, operation);
    return true;
  }

  kiv_sys_result draw_failure(const char* operation) const {
    if (inject_fault(operation, "EIO", settings_.eio)) return kiv_sys_result::failure(EIO);
    if (inject_fault(operation, "EBUSY", settings_.ebusy)) return kiv_sys_result::failure(EBUSY);
    if (inject_fault(operation, "EPIPE", settings_.epipe)) return kiv_sys_result::failure(EPIPE);
    return inject_fault(operation, "ECONNRESET", settings_.econnreset) ? KIV_CONNECTION_RESET
                                                                       : KIV_OK;
  }

  size_t draw_size(const char* operation, size_t size, unsigned flags) const {
    const bool falls_short = size > 1 && flags & KIV_IO_PARTIAL &&
                             inject_fault(operation, "partial io", settings_.partial_io);
    return falls_short ? draw(1, size - 1) : size;
  }

  void corrupt(char* bytes, size_t size) const { bytes[draw(0, size - 1)] ^= ~0; }

  const kiv_co_file_ptr file_;
  const kiv_co_file_fault_inj_settings settings_;
  kiv_sys_result read_failure_;
  kiv_sys_result write_failure_;
  bool peer_shut_down_ = false;
};

}  // namespace

kiv_co_file_fault_inj_settings kiv_co_file_fault_inj_init_sock(kiv_rng* generator,
                                                               uint32_t probability) {
  return {.epipe = probability,
          .econnreset = probability,
          .partial_io = probability / 8 + 1,
          .generator = generator};
}

kiv_co_file_ptr kiv_co_file_add_fault_inj(kiv_co_file_ptr file,
                                          const kiv_co_file_fault_inj_settings& settings) {
  return std::make_unique<kiv_co_file_fault_inj>(std::move(file), settings);
}
