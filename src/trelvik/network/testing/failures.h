#pragma once

#include <string>
#include <vector>

#include "trelvik/core/error.h"
#include "trelvik/core/testing/error_codes.h"
#include "trelvik/core/text/utf8.h"

// How the tests of the network layer look at errors.
namespace TestSupport {

// What `step` throws, or success.
template <typename Step>
Common::Error Thrown(Step step) {
  try {
    step();
  } catch (const Common::Error& error) {
    return error;
  }
  return Common::Success;
}

using Codes = std::vector<Common::ErrorCode>;

// The codes of a chain, from its head on.
inline Codes CodesOf(Common::Error error) {
  Codes codes;
  for (; error; error = error.Cause()) codes.push_back(error.Code());
  return codes;
}

template <typename Step>
Codes CodesThrown(Step step) {
  return CodesOf(Thrown(step));
}

// The text of the head record.
inline std::string TextOf(const Common::Error& error) {
  return error ? Common::ConvertToUtf8(error.Head()->GetText()) : "(success)";
}

}  // namespace TestSupport
