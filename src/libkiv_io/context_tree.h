// Walking up the tree of contexts (context.h).
#pragma once

#include "libkiv_io/context.h"

// The context above `context`, or null.
TRELVIK_EXPORT kiv_context* kiv_context_parent(const kiv_context* context);
