#pragma once

#include <gtest/gtest.h>

#include <map>
#include <mutex>
#include <string>
#include <vector>

#include "tests/support/temp_dir.h"
#include "trelvik/config/registry/registry.h"
#include "trelvik/core/debug/trace.h"
#include "trelvik/core/testing/error_codes.h"
#include "trelvik/core/text/utf8.h"

namespace TestSupport {

using Key = std::unique_ptr<Common::RegKey>;

// A registry in a temporary folder. Its helpers throw where the registry fails.
class RegistryFixture : public testing::Test, private Common::TraceLogic {
 protected:
  RegistryFixture();
  ~RegistryFixture() override;

  // Each call builds a registry of its own, as another process would.
  Key Hive(Common::RegRoot root) const;
  Key Brand() const;  // the key of the system folder
  Key App() const;    // its subkey "App", created if need be

  // A file of the system folder.
  std::string PathOf(const std::string& name) const { return dir_ / ("system/" + name); }
  std::vector<std::string> Files() const;
  void WriteApp(const std::string& content) const;

  // The codes of the events of that level since the last call. No error may be left at the end.
  std::vector<Common::ErrorCode> TakeFailures(Common::EventLevel level = Common::EventLevel::Error);

  TempDir dir_;

 private:
  void Trace(const char*, Common::EventLevel, uint32_t, uint32_t, const char16_t*) override {}
  void TraceWithFields(const char*, Common::EventLevel, uint32_t, uint32_t, const char16_t*,
                       std::span<const Common::EventField>) override {}
  void TraceError(const char*, Common::EventLevel level, const Common::Error& error) override;

  std::mutex mutex_;
  std::map<Common::EventLevel, std::vector<Common::ErrorCode>> failures_;
};

Key Open(const Key& parent, Common::StringView path);
Key Create(const Key& parent, Common::StringView path);
void Set(const Key& key, Common::StringView name, const Common::RegValueData& data);
Common::RegValueData Get(const Key& key, Common::StringView name);

// The name of a key or value, in UTF-8.
template <typename Handle>
std::string NameOf(const std::unique_ptr<Handle>& handle) {
  Common::String name;
  Common::ThrowIfFailed(handle->GetName(name));
  return Common::ConvertToUtf8(name);
}

// All below a key whose values are strings: "name=text subkey(...)".
std::string Dump(const Key& key);

}  // namespace TestSupport
