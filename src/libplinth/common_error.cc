#include "trelvik/core/error.h"

// With this definition the class's virtual table and type information are emitted here, and only
// here.
void Common::Error::DummyVirtualMethod() {}
