#pragma once

namespace Platform {

// The value of an environment variable, or null. A program with rights that its caller lacks, such
// as a set-user-ID one, has none: he would choose its files, keys and commands.
const char* TrustedVariable(const char* name);

}  // namespace Platform
