#include "liborvel_client/v2/admin/codec.h"

#define ORVEL_V2_CODEC(side, word)                                            \
  int orvel_onwire_##side##_save_##word(const orvel_##side##_##word& message, \
                                        msr_bytes& payload) {                 \
    return msr_encode(message, payload);                                      \
  }                                                                           \
  int orvel_onwire_##side##_parse_##word(std::string_view payload,            \
                                         orvel_##side##_##word& message) {    \
    return msr_decode(payload, message);                                      \
  }
ORVEL_V2_ALL_CODECS
