#include "trelvik/config/resources/string_resources.h"

#include <atomic>
#include <list>
#include <string>

#include "trelvik/config/resources/language_events.h"
#include "trelvik/config/xml/document.h"
#include "trelvik/core/debug/assertion.h"
#include "trelvik/core/threads/lock_guard.h"
#include "trelvik/core/threads/mutex.h"
#include "trelvik/file/file.h"

namespace ResourceApi {
namespace {

// Counts the language events. A handle that loaded at another count loads again.
std::atomic<uint64_t> NeedReload = 0;

void OnSetLanguage() { ++NeedReload; }

}  // namespace

class XmlHandle {
 public:
  XmlHandle(ModuleHandle* module, std::string_view name) : module_(module), name_(name) {
    SubscribeLanguageEvents(OnSetLanguage);
  }

  const xml_parser::tag* GetRootTag() {
    const Common::LockGuard lock(mutex_);
    const uint64_t generation = NeedReload;
    if (loaded_generation_ != generation) {
      documents_.push_back(Load());
      loaded_generation_ = generation;
    }
    return documents_.back().Root.get();
  }

  const char16_t* LoadStringResource(std::string_view id) {
    const xml_parser::tag* root = GetRootTag();
    if (root == nullptr) return nullptr;
    const Common::String name = Common::Widen(id);
    for (const auto& entry : root->Children) {
      if (entry->Name != "string") continue;
      if (!entry->Children.empty()) SAFE_ASSERT_FAILED("(*iter)->Text.size() == 1");
      if (entry->getString("name") == name) return entry->Text.front().c_str();
    }
    SAFE_ASSERT(false);
    return nullptr;
  }

 private:
  // A malformed file still serves the strings before its flaw; a damaged one serves none.
  xml_parser Load() const {
    xml_parser document;
    const FilePtr file = OpenFile(module_, name_);
    if (!file) return document;
    uint32_t line = 0, column = 0;
    document.read(file.get(), line, column);
    if (!ReadToEnd(file.get())) document.Root.reset();
    return document;
  }

  ModuleHandle* const module_;
  const std::string name_;
  Mutex mutex_;
  std::list<xml_parser> documents_;  // The older ones stay for the strings they handed out.
  std::optional<uint64_t> loaded_generation_;
};

void CloseXml(XmlHandle* xml) { delete xml; }

XmlPtr OpenXml(ModuleHandle* module, std::string_view name) {
  XmlPtr xml(new XmlHandle(module, name));
  if (xml->GetRootTag() == nullptr) return nullptr;
  return xml;
}

const char16_t* GetXmlString(XmlHandle* xml, std::string_view id) {
  return xml != nullptr ? xml->LoadStringResource(id) : nullptr;
}

}  // namespace ResourceApi
