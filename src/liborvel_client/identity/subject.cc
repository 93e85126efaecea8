#include "liborvel_client/identity/subject.h"

#include <openssl/x509.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "libkiv_io/error.h"
#include "libkiv_io/log.h"

namespace {

constexpr std::string_view kWebCommonName = "Web access client";
constexpr std::string_view kNameEnd = "::";
constexpr size_t kMaxNameLength = 48;
constexpr uint64_t kMiB = 1 << 20;
constexpr uint64_t kMaxQuotaMiB = INT64_MAX / kMiB;

std::optional<std::string> subject_field(const X509* certificate, int nid) {
  const X509_NAME* subject = X509_get_subject_name(certificate);
  const int index = X509_NAME_get_index_by_NID(subject, nid, -1);
  if (index < 0) return std::nullopt;
  unsigned char* utf8 = nullptr;
  const int size =
      ASN1_STRING_to_UTF8(&utf8, X509_NAME_ENTRY_get_data(X509_NAME_get_entry(subject, index)));
  if (size < 0) return std::nullopt;
  std::string text(reinterpret_cast<const char*>(utf8), size);
  OPENSSL_free(utf8);
  return text;
}

bool matches_brand_and_user(std::string_view name) {
  if (name.ends_with(kNameEnd)) name.remove_suffix(kNameEnd.size());
  const size_t hash = name.find('#');
  const std::string_view user = name.substr(hash + 1);
  return hash > 0 && !user.empty() && user.find(':') == std::string_view::npos;
}

int parse_quota(const std::string& text, orvel_quota* quota) {
  const char* start = text.c_str() + (text.starts_with('@') ? 1 : 0);
  char* end = nullptr;
  const uint64_t mebibytes = std::strtoull(start, &end, 10);
  if (end == start) {
    kiv_co_log(KIV_LOG_ERROR, "certificate 'unstructuredAddress/pseudonym' is malformed: %s",
               text.c_str());
    return -KIV_ERR_INVALID;
  }
  orvel_quota parsed{.bytes = std::min(mebibytes, kMaxQuotaMiB) * kMiB};
  if (*end == ',') {
    start = end + 1;
    const double divider = std::strtod(start, &end);
    if (end != start) parsed.divider = divider;
  }
  if (!std::isfinite(parsed.divider) || parsed.divider < 1.0) {
    kiv_co_log(KIV_LOG_ERROR, "certificate 'pseudonym' is errorneous: zero divider: %s %lf",
               text.c_str(), parsed.divider);
    return -KIV_ERR_INVALID;
  }
  *quota = parsed;
  return 0;
}

}  // namespace

std::optional<std::string> orvel_cert_common_name(const X509* certificate) {
  return subject_field(certificate, NID_commonName);
}

int orvel_cert_account_name(const X509* certificate, std::string* name) {
  const std::optional<std::string> common_name = orvel_cert_common_name(certificate);
  if (!common_name) {
    kiv_co_log(KIV_LOG_ERROR, "certificate has no common name");
    return -KIV_ERR_INVALID_PARAMS;
  }
  const size_t length = std::min(common_name->find(kNameEnd), common_name->size());
  if (common_name->size() > length + kNameEnd.size()) {
    kiv_co_log(KIV_LOG_ERROR, "common name must contain no chars after '::'");
    return -KIV_ERR_INVALID_PARAMS;
  }
  if (length > kMaxNameLength) {
    kiv_co_log(KIV_LOG_ERROR, "common name is too long: %zu chars, but %zu is allowed", length,
               kMaxNameLength);
    return -KIV_ERR_INVALID_PARAMS;
  }
  *name = common_name->substr(0, length);
  return 0;
}

int orvel_cert_account(const X509* certificate, const std::string& host, orvel_account* account) {
  const std::optional<std::string> name = orvel_cert_common_name(certificate);
  if (!name) {
    kiv_co_log(KIV_LOG_ERROR, "the client certificate contains no common name");
    return -KIV_ERR_INVALID_PARAMS;
  }
  if (name->size() > kMaxNameLength) {
    kiv_co_log(KIV_LOG_ERROR, "common name is too long");
    return -KIV_ERR_INVALID_PARAMS;
  }
  const bool has_brand = name->find('#') != std::string::npos;
  if (has_brand && !matches_brand_and_user(*name)) {
    kiv_co_log(
        KIV_LOG_ERROR,
        "the common name in the client certificate does not match the pattern brand#user: %s",
        name->c_str());
    return -KIV_ERR_INVALID_PARAMS;
  }
  orvel_quota quota;
  const int quota_result = orvel_cert_quota(certificate, &quota);
  if (quota_result == -KIV_ERR_INVALID) return quota_result;

  account->is_web = *name == kWebCommonName || *name == kFrontEndCommonName;
  account->has_legacy_name = !has_brand && !account->is_web;
  account->is_read_only = quota_result == -KIV_ERR_NOT_FOUND && !account->is_web;
  account->url = "orvel://" + host;
  if (*name != kWebCommonName) account->url += *name == kFrontEndCommonName ? "/zeph" : "/" + *name;
  return 0;
}

int orvel_cert_quota(const X509* certificate, orvel_quota* quota) {
  std::optional<std::string> text = subject_field(certificate, NID_pseudonym);
  if (!text) text = subject_field(certificate, NID_pkcs9_unstructuredAddress);
  return text ? parse_quota(*text, quota) : -KIV_ERR_NOT_FOUND;
}

std::string orvel_cert_serial(const X509* certificate) {
  BIGNUM* number = ASN1_INTEGER_to_BN(X509_get0_serialNumber(certificate), nullptr);
  char* hex = number ? BN_bn2hex(number) : nullptr;
  std::string serial = hex ? hex : "";
  OPENSSL_free(hex);
  BN_free(number);
  return serial;
}
