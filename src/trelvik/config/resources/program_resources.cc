#include "trelvik/config/resources/program_resources.h"

#include <atomic>
#include <cerrno>
#include <cstdio>
#include <cstdlib>

#include "trelvik/config/resources/language_events.h"
#include "trelvik/config/resources/message_file.h"
#include "trelvik/config/resources/string_resources.h"
#include "trelvik/core/debug/assertion.h"
#include "trelvik/core/error_data.h"
#include "trelvik/core/host/module_path.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/file/file.h"
#include "trelvik/file/file_error.h"

namespace {

constexpr char kMessageFileName[] = "msp_trelvik_tool.msg";
constexpr std::string_view kStringResources = "resource.xml";

std::atomic<ResourceApi::ModuleHandle*> program_module = nullptr;
std::atomic<bool> texts_loaded = false;

// A file of the resource interface as a file object.
class SIFileWrapper final : public si_file {
 public:
  explicit SIFileWrapper(ResourceApi::FilePtr file) : file_(std::move(file)) {}

  using i_file::Read;
  void Read(void* buffer, size_t size, size_t& done) override {
    done = 0;
    if (!HasError() && !ResourceApi::ReadFile(file_.get(), buffer, size, done)) {
      Fail(LINE_TAG, kFileReadError);
    }
  }

  void Rewind() override {
    if (!HasError() && !ResourceApi::RewindFile(file_.get())) Fail(LINE_TAG, kFileSeekError);
  }

  int64_t Size() override {
    uint64_t size = 0;
    if (!HasError() && !ResourceApi::GetFileSize(file_.get(), size)) Fail(LINE_TAG, kFileReadError);
    return HasError() ? 0 : static_cast<int64_t>(size);
  }

 private:
  void Fail(const Common::LineTag& tag, Common::ErrorCode unless_known) {
    last_error = Common::Error::Deserialize(ResourceApi::GetFileError(file_.get()));
    if (!HasError()) last_error = FileError(tag, unless_known);
  }

  ResourceApi::FilePtr file_;
};

ResourceApi::XmlHandle* OpenStringResources(ResourceApi::ModuleHandle* module) {
  ResourceApi::XmlPtr ResourceLoader = ResourceApi::OpenXml(module, kStringResources);
  SAFE_ASSERT(ResourceLoader);
  return ResourceLoader.release();
}

// These are the only words that cannot come from the message file.
[[noreturn]] void GiveUp() {
  std::fprintf(stderr, "The program's texts (%s) are missing or damaged. Looked for them in:\n",
               kMessageFileName);
  for (const std::string& path : ResourceApi::ModuleLocations(DoGetExeFullPath())) {
    struct stat file;
    const bool strangers = stat(path.c_str(), &file) == 0 && ResourceApi::IsLaidForUs(path, file);
    std::fprintf(stderr, "  %s%s\n", path.c_str(),
                 strangers ? " (another user may have written it)" : "");
  }
  std::abort();
}

void OnLanguageEvent() {
  ReadMsgFromResource();
  texts_loaded = true;
}

}  // namespace

void ReadMsgFromResource() {
  UseMessageFile(LoadResourceFromData(kMessageFileName));
  if (Common::GetMessageFile() == nullptr) GiveUp();
}

void EnsureMessageFileLoaded() {
  if (texts_loaded) return;
  const int callers_errno = errno;
  ResourceApi::SubscribeLanguageEvents(OnLanguageEvent);
  errno = callers_errno;
}

const char16_t* GetTextFromMessageFile(TextFromMessageFile id) {
  EnsureMessageFileLoaded();
  return FindText(id);
}

ResourceApi::ModuleHandle* Common::GetResourceApiModule() {
  // Whoever uses the module may raise an error, and so ask for a text, while holding one of its
  // locks. The loader of the texts needs those locks, so it must have finished before.
  EnsureMessageFileLoaded();

  ResourceApi::ModuleHandle* published = program_module;
  if (published != nullptr) return published;
  ResourceApi::ModulePtr opened = ResourceApi::OpenModule(DoGetExeFullPath());
  return program_module.compare_exchange_strong(published, opened.get()) ? opened.release()
                                                                         : published;
}

const char16_t* LoadStringResource(std::string_view id) {
  ResourceApi::ModuleHandle* const module = Common::GetResourceApiModule();
  static ResourceApi::XmlHandle* const strings = OpenStringResources(module);
  return ResourceApi::GetXmlString(strings, id);
}

std::vector<uint8_t> LoadResourceFromData(std::string_view name) {
  return ResourceApi::LoadFile(Common::GetResourceApiModule(), name);
}

std::unique_ptr<si_file> ZipDataFileOpen(Common::StringView name) {
  ResourceApi::FilePtr file =
      ResourceApi::OpenFile(Common::GetResourceApiModule(), Common::Narrow(name));
  if (!file) return nullptr;
  return std::make_unique<SIFileWrapper>(std::move(file));
}
