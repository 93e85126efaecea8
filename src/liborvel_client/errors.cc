#include "liborvel_client/errors.h"

#include <algorithm>
#include <span>

namespace {

constexpr uint32_t kGatewayFacility = 0x0098;
constexpr uint32_t kFatalBit = 0x8000;

struct known_code {
  uint16_t number;
  const char* name;
  kiv_err meaning = KIV_ERR_GATEWAY;
};

#include "liborvel_client/gateway_codes.inc"

known_code find(std::span<const known_code> table, uint32_t number, const known_code& unknown) {
  const auto found = std::ranges::find(table, number, &known_code::number);
  return found == table.end() ? unknown : *found;
}

known_code describe(uint32_t code) {
  if (code == 0) return {0, "success", KIV_ERR_OK};
  if (code >> 16 != kGatewayFacility) return {0, "not a VUZ error", KIV_ERR_IO};
  const uint32_t number = code & (kFatalBit - 1);
  if (code & kFatalBit) {
    return find(kFatalCodes, number, {0, "unknown ORVELSTORAGE_FATAL_ERROR_CODE", KIV_ERR_IO});
  }
  return find(kOrdinaryCodes, number, {0, "unknown ORVELSTORAGE_ERROR_CODE"});
}

kiv_err map_gw_error(uint32_t code) { return describe(code).meaning; }

}  // namespace

kiv_err orvel_err_vuz2kiv(uint32_t code) { return map_gw_error(code); }

const char* get_gw_error_string(uint32_t code) { return describe(code).name; }
