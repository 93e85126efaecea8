// Any bytes are read without harm as the text of each type of value, and as the content of a
// registry file. What was read can be stored and read again.

#include <cstdlib>
#include <string>

#include "trelvik/config/registry/merge.h"
#include "trelvik/config/registry/value_text.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/file/memory_file.h"

namespace {

using namespace Common::Registry;

void CheckValue(const TypeAndData& stored) {
  Common::RegValueData value, again;
  if (Deserialize(stored, value)) return;
  if (Deserialize(Serialize(value), again)) std::abort();
  // A list loses an empty last string.
  if (stored.Type != TYPE_MULTISTRING && again != value) std::abort();
}

void CheckFile(const std::string& text) {
  const auto file = CreateMemoryFile();
  file->Write(text.data(), text.size());
  std::unique_ptr<XmlTag> loaded;
  if (LoadXmlData(*file, loaded)) return;

  std::unique_ptr<XmlTag> merged = CreateRegKeyRootXmlTag(u"Key");
  MergeXmlRegistryDataRecursive({loaded.get(), loaded.get(), loaded.get()}, *merged);
  const size_t entries = merged->Children.size();
  const auto saved = CreateMemoryFile();
  if (StoreXmlData(std::move(merged), *saved) || LoadXmlData(*saved, loaded)) std::abort();
  if (loaded->Children.size() != entries) std::abort();
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  const std::string bytes(data, data + size);
  for (const Common::StringView type : {TYPE_STRING, TYPE_MULTISTRING, TYPE_DWORD, TYPE_QWORD,
                                        TYPE_BINARYVALUE, TYPE_TYPEDBINARYVALUE}) {
    CheckValue({Common::String(type), Common::ConvertFromUtf8(bytes)});
  }
  // The frames let short inputs reach the entries.
  CheckFile(bytes);
  CheckFile("<registry><key name='k'>" + bytes + "</key></registry>");
  CheckFile("<registry><value name='v' type='TString'>" + bytes + "</value></registry>");
  return 0;
}
