// Payloads through the cipher engine, beside `openssl speed -evp` on blocks of the same size. The
// two take turns, both count processor time, and the best round of each counts.

#include <algorithm>
#include <cstdio>
#include <ctime>
#include <functional>
#include <string>
#include <vector>

#include "libkiv_io/bug.h"
#include "libkiv_io/format.h"
#include "libvornik/cipher_engine.h"
#include "tests/support/command.h"

namespace {

constexpr int kRounds = 3;

double ProcessorSeconds() { return static_cast<double>(std::clock()) / CLOCKS_PER_SEC; }

// Bytes a second.
double OurSpeed(uint32_t size, const std::function<int()>& work) {
  const uint32_t batch = (16 << 20) / size;
  const double start = ProcessorSeconds();
  double bytes = 0;
  while (ProcessorSeconds() - start < 1) {
    for (uint32_t i = 0; i < batch; ++i) KIV_ASSERT(work() > 0);
    bytes += batch * size;
  }
  return bytes / (ProcessorSeconds() - start);
}

double TheirSpeed(const char* cipher, uint32_t size, bool decrypt) {
  const auto [status, output] = TestSupport::RunCommand(
      kiv_format("openssl speed -mr -seconds 1 -bytes %u %s -evp %s 2>/dev/null", size,
                 decrypt ? "-decrypt" : "", cipher));
  KIV_ASSERT(status == 0);
  return std::stod(output.substr(output.rfind(':') + 1));  // "+F:25:AES-256-GCM:4160000000.00"
}

void Measure(uint8_t alg, uint32_t size, bool decrypt) {
  const ar_encr_engine& engine = *get_openssl_engine();
  ar_encr_key* key = nullptr;
  KIV_ASSERT(engine.generate_key(0, &key, alg) == 0);
  std::vector<uint8_t> text(size + engine.get_overhead(key), 'x');
  std::vector<uint8_t> payload(text.size());
  const auto to_payload = [&] { return engine.encrypt(0, key, payload.data(), text.data(), size); };
  const int length = to_payload();
  const auto to_text = [&] { return engine.decrypt(0, key, text.data(), payload.data(), length); };

  const char* cipher = archive_encr_alg_get_str(alg);
  double ours = 0;
  double theirs = 0;
  for (int round = 0; round < kRounds; ++round) {
    ours = std::max(ours, decrypt ? OurSpeed(size, to_text) : OurSpeed(size, to_payload));
    theirs = std::max(theirs, TheirSpeed(cipher, size, decrypt));
  }
  std::printf("%s %s %3u KiB: %6.0f MB/s, openssl speed %6.0f MB/s, ratio %.2f\n", cipher,
              decrypt ? "decrypt" : "encrypt", size >> 10, ours / 1e6, theirs / 1e6, ours / theirs);
  engine.free_key(key);
}

}  // namespace

int main() {
  for (const uint32_t size : {4 << 10, 512 << 10}) {
    for (const uint8_t alg : {AR_ENCR_AES_256_GCM, AR_ENCR_AES_256_CBC}) {
      for (const bool decrypt : {false, true}) Measure(alg, size, decrypt);
    }
  }
}
