#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "trelvik/core/text/string.h"

namespace Serialization {

// Scrambles the secret fields of records, and restores them. Several threads may use one at once.
class Obscurer {
 public:
  virtual ~Obscurer() = default;

  // The obscured form is Base64. What cannot be restored gives the empty text; what was obscured
  // with another key gives nonsense.
  virtual Common::String ObscureString(Common::StringView text) const = 0;
  virtual Common::String UnobscureString(Common::StringView obscured) const = 0;

  // Both keep the length.
  virtual std::vector<uint8_t> ObscureBlob(std::span<const uint8_t> bytes) const = 0;
  virtual std::vector<uint8_t> UnobscureBlob(std::span<const uint8_t> obscured) const = 0;
};

// The obscurer of docs/obscured-text.md, with the key that TARVION_OBSCURE_KEY holds at this
// moment.
std::unique_ptr<Obscurer> CreateBlowfishObscurer();

}  // namespace Serialization
