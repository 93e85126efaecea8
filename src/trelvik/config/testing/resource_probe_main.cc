// A program that tests install beside resource modules of their own making.
//
//   resource_probe text       prints the text of a file error, the first act of eight threads
//   resource_probe bundle     extracts the CA bundle; prints its path, and the files beside it
//   resource_probe separate   the same for separate certificates
//
// A Common::Error is printed as the name of its code, with status 1.

#include <array>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <thread>

#include "trelvik/config/resources/temporary_certificate_storage.h"
#include "trelvik/core/testing/error_codes.h"
#include "trelvik/core/text/utf8.h"
#include "trelvik/file/os_files.h"

namespace {

using EnterpriseInstaller::TemporaryCertificateStorage;

void PrintFirstText() {
  std::array<Common::String, 8> texts;
  std::vector<std::jthread> threads;
  for (Common::String& text : texts) {
    threads.emplace_back([&text] {
      const auto files = OpenOSFiles();
      files->OpenI(u"/no/such/file", lock_mode::whole_file);
      text = files->last_error.Head()->GetText();
    });
  }
  threads.clear();
  for (const Common::String& text : texts) std::cout << Common::ConvertToUtf8(text) << '\n';
}

void PrintCertificates(TemporaryCertificateStorage::Type type) {
  const TemporaryCertificateStorage storage(type);
  const std::filesystem::path path = storage.GetPath();
  std::cout << path.string() << '\n';
  for (const auto& file : std::filesystem::directory_iterator(path.parent_path())) {
    std::cout << file.path().filename().string() << '=' << std::ifstream(file.path()).rdbuf()
              << '\n';
  }
}

}  // namespace

int main(int argc, char** argv) try {
  const std::string_view command = argc > 1 ? argv[1] : "";
  if (command == "text") PrintFirstText();
  if (command == "bundle") PrintCertificates(TemporaryCertificateStorage::Type::kBundle);
  if (command == "separate") PrintCertificates(TemporaryCertificateStorage::Type::kSeparateFiles);
  return 0;
} catch (const Common::Error& error) {
  PrintTo(error.Code(), &std::cout);
  return 1;
}
