#pragma once

// Marks a function or class as part of a shared library's interface; all else stays hidden.
#define TRELVIK_EXPORT __attribute__((visibility("default")))

// Hides our definition of a C function that the system's headers have declared visible.
#define TRELVIK_HIDE_SYMBOL(name) asm(".hidden " #name)
