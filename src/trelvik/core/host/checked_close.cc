#include "trelvik/core/host/checked_close.h"

#include <dlfcn.h>

#include <atomic>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "platform/export.h"
#include "platform/trusted_variable.h"

namespace LinuxEx {
namespace {

enum class Reaction { None, Abort, Trap };

Reaction ReadReaction() {
  const char* setting = Platform::TrustedVariable("TARVION_SAFE_CLOSE");
  if (setting == nullptr) return Reaction::Abort;
  if (std::strstr(setting, "break") != nullptr) return Reaction::Trap;
  return std::strstr(setting, "abort") != nullptr ? Reaction::Abort : Reaction::None;
}

std::atomic<Reaction> reaction = ReadReaction();

void React() {
  const int error = errno;
  if (reaction == Reaction::Trap) std::raise(SIGTRAP);
  if (reaction == Reaction::Abort) std::abort();
  errno = error;
}

// The function of the system's library that ours stands in front of.
template <typename Handle>
class SystemClose {
 public:
  using Function = int (*)(Handle);

  constexpr explicit SystemClose(const char* name) : name_(name) {}

  Function Resolve() {
    if (function_ == nullptr) function_ = reinterpret_cast<Function>(dlsym(RTLD_NEXT, name_));
    if (function_ == nullptr) React();
    return function_;
  }

  int CallChecked(Handle handle) {
    const Function function = Resolve();
    if (function == nullptr) std::abort();
    const int result = function(handle);
    if (result != 0 && errno == EBADF) React();
    return result;
  }

 private:
  const char* name_;
  std::atomic<Function> function_ = nullptr;
};

constinit SystemClose<int> system_close("close");
constinit SystemClose<FILE*> system_fclose("fclose");

}  // namespace

void DisableErrorsOnCloseCheck() { reaction = Reaction::None; }

void ForceResolveStdFunctions() {
  system_close.Resolve();
  system_fclose.Resolve();
}

}  // namespace LinuxEx

// Were they visible, the closes of every shared library would come through here too.
TRELVIK_HIDE_SYMBOL(close);
TRELVIK_HIDE_SYMBOL(fclose);

extern "C" int close(int descriptor) { return LinuxEx::system_close.CallChecked(descriptor); }
extern "C" int fclose(FILE* stream) { return LinuxEx::system_fclose.CallChecked(stream); }
