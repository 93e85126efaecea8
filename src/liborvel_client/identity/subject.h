// What the subject of a client certificate says about its account. Failures are logged.
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

struct x509_st;

// The common name of the gateways' own certificates.
inline constexpr std::string_view kFrontEndCommonName = "Front End Server";

struct orvel_account {
  std::string url;
  bool has_legacy_name = false;  // Not of the form brand#user.
  bool is_read_only = false;
  bool is_web = false;
};

struct orvel_quota {
  uint64_t bytes = 0;
  double divider = 2.0;  // The hard limit over the soft one.
};

std::optional<std::string> orvel_cert_common_name(const x509_st* certificate);

// The common name without a final "::". -KIV_ERR_INVALID_PARAMS if there is none, or it cannot be
// an account's.
int orvel_cert_account_name(const x509_st* certificate, std::string* name);

// The account on the gateway `host`. -KIV_ERR_INVALID_PARAMS for a malformed common name,
// -KIV_ERR_INVALID for a malformed quota.
int orvel_cert_account(const x509_st* certificate, const std::string& host, orvel_account* account);

// Reads "[@]<MiB>[,<divider>]". -KIV_ERR_NOT_FOUND if the certificate has no quota,
// -KIV_ERR_INVALID if it is malformed.
int orvel_cert_quota(const x509_st* certificate, orvel_quota* quota);

// The serial number in upper-case hexadecimal.
std::string orvel_cert_serial(const x509_st* certificate);
