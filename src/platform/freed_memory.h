#pragma once

#include <cstddef>

// Memory keeps what it held after it is freed. That matters where secrets pass through texts that
// nobody can wipe, such as a library's own.
namespace Platform {

// From now on the allocator itself overwrites what is freed, if the host's can, but for small
// blocks. To be called before there are threads.
void WipeFreedMemory();

// As free and realloc, but no freed byte keeps its value, however small the block.
void FreeWiped(void* block) noexcept;
void* ReallocateWiped(void* block, size_t size) noexcept;

}  // namespace Platform
