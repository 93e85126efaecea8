// The names of volumes and objects (docs/pages.md).
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// The length of a last '.' with only letters and digits behind it; 0 without one.
size_t get_ext_len(std::string_view name);

// "a.qmrf" and 3 give "a-0003.qmrf". Volume 0 has the archive's own name.
std::string add_index(std::string_view name, uint32_t index);
// The way back, for exactly the names that `add_index` gives to volumes above 0; for any other
// none, with an index of 0.
std::optional<std::string> strip_index(std::string_view name, uint32_t* index);
// The archive's name and the index for any file's name.
std::string vol_strip_index(std::string_view name);
uint32_t vol_get_index(std::string_view name);

// The object that begins with this page.
std::string vol_add_murel_index(std::string_view name, uint64_t page_number);
