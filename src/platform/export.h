#pragma once

// Marks a function or class as part of a shared library's interface; all else stays hidden.
#define TRELVIK_EXPORT __attribute__((visibility("default")))
