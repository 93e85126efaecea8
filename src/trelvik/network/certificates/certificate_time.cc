#include "trelvik/network/certificates/certificate_time.h"

#include <chrono>
#include <optional>
#include <string_view>

#include "trelvik/core/error.h"
#include "trelvik/core/text/ascii.h"
#include "trelvik/network/certificates/openssl.h"
#include "trelvik/network/errors.h"

namespace Network {
namespace {

// Takes the number that the first two characters make, if both are digits.
std::optional<int> TakeTwoDigits(std::string_view& text) {
  if (text.size() < 2 || !Common::IsAsciiDigit(text[0]) || !Common::IsAsciiDigit(text[1]))
    return {};
  const int number = (text[0] - '0') * 10 + (text[1] - '0');
  text.remove_prefix(2);
  return number;
}

int TakeField(std::string_view& text) {
  const std::optional<int> number = TakeTwoDigits(text);
  if (!number) throw Common::Error(LINE_TAG, kGeneralFailure);
  return *number;
}

int TakeYear(int type, std::string_view& text) {
  constexpr int kFirstYearOfLastCentury = 50;
  const int first = TakeField(text);
  if (type == V_ASN1_GENERALIZEDTIME) return first * 100 + TakeField(text);
  if (type == V_ASN1_UTCTIME) return first + (first < kFirstYearOfLastCentury ? 2000 : 1900);
  throw Common::Error(LINE_TAG, kGeneralFailure);
}

}  // namespace

int64_t ConvertTime(const ASN1_TIME& time) {
  namespace chrono = std::chrono;
  std::string_view text = BytesOf(time);
  const chrono::year year(TakeYear(ASN1_STRING_type(&time), text));
  const chrono::month month(TakeField(text));
  if (!month.ok()) throw Common::Error(LINE_TAG, kGeneralFailure);

  chrono::milliseconds since_epoch = chrono::sys_days(year / month / 1).time_since_epoch();
  since_epoch += chrono::days(TakeField(text) - 1);
  since_epoch += chrono::hours(TakeField(text));
  since_epoch += chrono::minutes(TakeField(text));
  since_epoch += chrono::seconds(TakeTwoDigits(text).value_or(0));
  return since_epoch.count();
}

}  // namespace Network
