#pragma once

#include <cstdint>

// Slots that hold one pointer for each thread, null until that thread sets it.
namespace Common::Tls {

using Key = uint32_t;

inline constexpr Key OUT_OF_INDEXES = 0xFFFFFFFF;

// A new slot, or OUT_OF_INDEXES. `destructor`, unless null, gets a thread's value when it ends.
Key AllocPtr(void (*destructor)(void*));
// False when there was no such slot.
bool FreePtr(Key key);

// The calling thread's value.
void* GetPtr(Key key);
bool SetPtr(Key key, void* value);

}  // namespace Common::Tls
