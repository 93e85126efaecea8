#pragma once

#include <openssl/types.h>

#include <cstdint>

namespace Network {

// A certificate's time as milliseconds since 1970, UTC. The seconds may be missing; fractions and
// zone offsets are ignored. Throws kGeneralFailure when it is malformed.
int64_t ConvertTime(const ASN1_TIME& time);

}  // namespace Network
