#pragma once

#include <sys/stat.h>

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "trelvik/core/text/string.h"

class si_file;

// Resource modules and the files in them (docs/resource-module.md). Every function accepts a null
// handle, and then does nothing or fails.
namespace ResourceApi {

// An open module. Several threads may open its files at once.
class ModuleHandle;

// An open file of a module, for one thread at a time. It may outlive the module.
using FileHandle = si_file;

void CloseModule(ModuleHandle* module);
void CloseFile(FileHandle* file);

struct Closer {
  void operator()(ModuleHandle* module) const { CloseModule(module); }
  void operator()(FileHandle* file) const { CloseFile(file); }
};
using ModulePtr = std::unique_ptr<ModuleHandle, Closer>;
using FilePtr = std::unique_ptr<FileHandle, Closer>;

// Where the module of the program at `path` is looked for, in this order. Paths are the system's
// bytes here, since a folder's name need not be UTF-8.
std::vector<std::string> ModuleLocations(const std::string& path);

// Whether another user may have laid the file at `path` for us, in a folder like /tmp.
bool IsLaidForUs(const std::string& path, const struct stat& file);

// Opens the first of those files that can be opened and was not laid for us; null when there is
// none, or when that is no zip archive.
ModulePtr OpenModule(const std::string& path);

// The path of the file that was opened; empty for null.
std::string GetModulePath(const ModuleHandle* module);

// Opens a file in the given locale or, without one, in the best language that has it.
FilePtr OpenFile(ModuleHandle* module, std::string_view name,
                 std::optional<std::string_view> locale = {});

// Size, rewinding and reading are false when the file is in error. One that was so before is left
// alone, and so are the out-parameters. A file's checksum is compared only by the read that finds
// its end.
bool GetFileSize(FileHandle* file, uint64_t& size);
bool RewindFile(FileHandle* file);
bool ReadFile(FileHandle* file, void* buffer, size_t size, size_t& done);

// Takes the file's error, in the binary form of Common::Error.
std::vector<uint8_t> GetFileError(FileHandle* file);

// What has not been read of a file yet; none when it is damaged or cannot be read.
std::optional<std::vector<uint8_t>> ReadToEnd(FileHandle* file);

// A whole file, found as by OpenFile. Empty also when it is missing, damaged or cannot be read.
std::vector<uint8_t> LoadFile(ModuleHandle* module, std::string_view name,
                              std::optional<std::string_view> locale = {});

}  // namespace ResourceApi
