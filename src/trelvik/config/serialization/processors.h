#pragma once

#include <memory>

#include "trelvik/config/serialization/obscurer.h"
#include "trelvik/core/non_copyable.h"
#include "trelvik/core/threads/tls.h"

// The process-wide state of the serialization layer. Each object is made on first use and never
// destroyed; each reserves a thread-local slot for the serialisers that build on it.

namespace Serialization {

class ObscurerHolder : Common::NonCopyable {
 public:
  explicit ObscurerHolder(std::unique_ptr<Obscurer> obscurer) : default_(std::move(obscurer)) {}
  ~ObscurerHolder() { Common::Tls::FreePtr(ThreadSlot); }

  const Obscurer& DefaultObscurer() const { return *default_; }

  const Common::Tls::Key ThreadSlot = Common::Tls::AllocPtr(nullptr);

 private:
  std::unique_ptr<Obscurer> default_;
};

// Holds the Blowfish obscurer.
const ObscurerHolder& GlobalObscurationProcessor();

}  // namespace Serialization

namespace CustomSerialization {

// For the serialization of Common::Credentials.
class CredentialsProcessor : Common::NonCopyable {
 public:
  CredentialsProcessor() = default;
  ~CredentialsProcessor() { Common::Tls::FreePtr(ThreadSlot); }

  const Common::Tls::Key ThreadSlot = Common::Tls::AllocPtr(nullptr);
};

const CredentialsProcessor& GlobalProcessor();

}  // namespace CustomSerialization
