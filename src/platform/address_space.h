#pragma once

namespace Platform {

// Below a limit on the address space, keeps the allocator from reserving most of it, as the host's
// does for each thread. To be called before there are threads.
void SpareAddressSpace();

}  // namespace Platform
