#include "trelvik/config/serialization/obscurer.h"

// Stored texts need Blowfish, which OpenSSL 3 offers otherwise only through its legacy provider.
#define OPENSSL_SUPPRESS_DEPRECATED
#include <openssl/blowfish.h>

#include <array>
#include <string>

#include "platform/trusted_variable.h"
#include "trelvik/core/secret.h"
#include "trelvik/core/text/base64.h"

namespace BlowfishObscuring {
namespace {

constexpr char kKeyVariable[] = "TARVION_OBSCURE_KEY";
constexpr char kDefaultEncryptionKey[] = "2718153E7A1D3fec";

// Stands in front of every text.
constexpr Common::StringView EncryptionPoison = u"5A3C96E1B07";

const char* EncryptionKey() {
  const char* key = Platform::TrustedVariable(kKeyVariable);
  return key != nullptr && *key != '\0' ? key : kDefaultEncryptionKey;
}

}  // namespace
}  // namespace BlowfishObscuring

namespace Serialization {
namespace {

using BlowfishObscuring::EncryptionPoison;

void AppendUnits(std::vector<uint8_t>& bytes, Common::StringView text) {
  for (const char16_t unit : text) {
    bytes.push_back(static_cast<uint8_t>(unit));
    bytes.push_back(static_cast<uint8_t>(unit >> 8));
  }
}

Common::String ReadUnits(std::span<const uint8_t> bytes) {
  Common::String text(bytes.size() / 2, u'\0');
  for (size_t i = 0; i < text.size(); ++i) text[i] = bytes[2 * i] | bytes[2 * i + 1] << 8;
  return text;
}

class BlowfishObscurer final : public Obscurer {
 public:
  explicit BlowfishObscurer(const char* key) : key_(key) {}
  ~BlowfishObscurer() override { Common::Wipe(key_); }

  Common::String ObscureString(Common::StringView text) const override {
    std::vector<uint8_t> plain;
    const Common::WipeOnExit wipe(plain);
    plain.reserve((EncryptionPoison.size() + text.size()) * sizeof(char16_t));
    AppendUnits(plain, EncryptionPoison);
    AppendUnits(plain, text);
    return Common::Widen(Base64::Encode(ObscureBlob(plain)));
  }

  Common::String UnobscureString(Common::StringView obscured) const override {
    const auto encrypted = Base64::Decode(Common::Narrow(obscured));
    const size_t poison_size = EncryptionPoison.size() * sizeof(char16_t);
    if (!encrypted || encrypted->size() <= poison_size || encrypted->size() % 2 != 0) return {};
    std::vector<uint8_t> plain = UnobscureBlob(*encrypted);
    const Common::WipeOnExit wipe(plain);
    return ReadUnits(std::span(plain).subspan(poison_size));
  }

  std::vector<uint8_t> ObscureBlob(std::span<const uint8_t> bytes) const override {
    return ProcessData(bytes, BF_ENCRYPT);
  }

  std::vector<uint8_t> UnobscureBlob(std::span<const uint8_t> obscured) const override {
    return ProcessData(obscured, BF_DECRYPT);
  }

 private:
  std::vector<uint8_t> ProcessData(std::span<const uint8_t> input, int direction) const {
    BF_KEY schedule = {};
    // The terminating zero is part of the key.
    BF_set_key(&schedule, static_cast<int>(key_.size() + 1),
               reinterpret_cast<const uint8_t*>(key_.c_str()));
    std::array<uint8_t, BF_BLOCK> feedback = {};
    key_.copy(reinterpret_cast<char*>(feedback.data()), feedback.size());

    std::vector<uint8_t> output(input.size());
    int position = 0;
    BF_cfb64_encrypt(input.data(), output.data(), static_cast<long>(input.size()), &schedule,
                     feedback.data(), &position, direction);
    Common::WipeBytes(&schedule, sizeof schedule);
    return output;
  }

  std::string key_;
};

}  // namespace

std::unique_ptr<Obscurer> CreateBlowfishObscurer() {
  return std::make_unique<BlowfishObscurer>(BlowfishObscuring::EncryptionKey());
}

}  // namespace Serialization
