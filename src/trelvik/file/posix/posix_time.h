#pragma once

// The file layer's times, milliseconds since 1970, as the operating system takes and gives them.

#include <array>
#include <cstdint>
#include <ctime>

#include "trelvik/file/requests.h"

// Rounds down, before 1970 too.
int64_t ToMilliseconds(timespec time);

// The access and the modification time, for `futimens` and `utimensat`.
std::array<timespec, 2> ToHostTimes(const file_times& times);
