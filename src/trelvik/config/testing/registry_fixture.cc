#include "trelvik/config/testing/registry_fixture.h"

#include <algorithm>
#include <filesystem>

#include "trelvik/config/registry/hives.h"

namespace TestSupport {

using Common::ThrowIfFailed;

RegistryFixture::RegistryFixture() {
  std::filesystem::create_directory(dir_ / "system");
  Common::AddTraceLogic(*this);
}

RegistryFixture::~RegistryFixture() {
  Common::RemoveTraceLogic(*this);
  EXPECT_TRUE(TakeFailures().empty()) << "A save failed";
}

Key RegistryFixture::Hive(Common::RegRoot root) const {
  const Common::String base = Common::ConvertFromUtf8(dir_.Path());
  Key hive;
  ThrowIfFailed(
      Common::Registry::DoCreateRegistry(hive, root, {base + u"/system", base + u"/user"}));
  return hive;
}

Key RegistryFixture::Brand() const {
  return Open(Hive(Common::RegRoot::kLocalMachine), u"Software\\Tarvion");
}

Key RegistryFixture::App() const { return Create(Brand(), u"App"); }

std::vector<std::string> RegistryFixture::Files() const {
  std::vector<std::string> names;
  for (const auto& entry : std::filesystem::directory_iterator(dir_ / "system")) {
    names.push_back(entry.path().filename());
  }
  std::sort(names.begin(), names.end());
  return names;
}

void RegistryFixture::WriteApp(const std::string& content) const {
  WriteFile(PathOf("App.config"), "<registry name='App'>" + content + "</registry>");
}

std::vector<Common::ErrorCode> RegistryFixture::TakeFailures(Common::EventLevel level) {
  const std::lock_guard lock(mutex_);
  return std::exchange(failures_[level], {});
}

void RegistryFixture::TraceError(const char*, Common::EventLevel level,
                                 const Common::Error& error) {
  const std::lock_guard lock(mutex_);
  failures_[level].push_back(error.Code());
}

Key Open(const Key& parent, Common::StringView path) {
  Key key;
  ThrowIfFailed(parent->OpenSubkey(path, key));
  return key;
}

Key Create(const Key& parent, Common::StringView path) {
  Key key;
  ThrowIfFailed(parent->CreateSubkey(path, key));
  return key;
}

void Set(const Key& key, Common::StringView name, const Common::RegValueData& data) {
  std::unique_ptr<Common::RegValue> value;
  ThrowIfFailed(key->CreateValue(name, value));
  ThrowIfFailed(value->SetValue(data));
}

Common::RegValueData Get(const Key& key, Common::StringView name) {
  std::unique_ptr<Common::RegValue> value;
  ThrowIfFailed(key->OpenValue(name, value));
  Common::RegValueData data;
  ThrowIfFailed(value->GetValue(data));
  return data;
}

std::string Dump(const Key& key) {
  std::string dump;
  for (auto values = key->GetValues(); values->Valid(); values->Next()) {
    Common::RegValueData data;
    ThrowIfFailed(values->GetValue()->GetValue(data));
    dump += ' ' + NameOf(values->GetValue()) + '=' +
            Common::ConvertToUtf8(std::get<Common::String>(data));
  }
  for (auto subkeys = key->GetSubkeys(); subkeys->Valid(); subkeys->Next()) {
    const Key subkey = subkeys->GetKey();
    dump += ' ' + NameOf(subkey) + '(' + Dump(subkey) + ')';
  }
  return dump.erase(0, 1);
}

}  // namespace TestSupport
