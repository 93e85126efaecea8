#include "liborvel_client/jwt.h"

#include <openssl/err.h>
#include <openssl/evp.h>

#include <algorithm>
#include <memory>
#include <string_view>

#include "libkiv_io/bug.h"
#include "libkiv_io/format.h"
#include "liborvel_client/identity/base64.h"

namespace {

constexpr uint64_t kIssuedAt = 0;
constexpr uint64_t kNeverExpires = INT64_MAX;
constexpr unsigned kTokenVersion = 2;

const char* role_name(orvel_jwt_permission permission) {
  switch (permission) {
    case orvel_jwt_permission::kReadOnly:
      return "readonly";
    case orvel_jwt_permission::kReadWrite:
      return "readwrite";
    case orvel_jwt_permission::kReplicationMaster:
      return "replication_master";
    case orvel_jwt_permission::kMigrationTarget:
      return "migration_target";
    case orvel_jwt_permission::kAccountManager:
      return "account_manager";
  }
  kiv_bug();
}

const char* algorithm_name(const EVP_PKEY* key) {
  if (EVP_PKEY_is_a(key, "RSA")) return "RS256";
  if (EVP_PKEY_is_a(key, "HMAC")) return "HS256";
  kiv_fatal("Could not get alg name by OID: %#x", EVP_PKEY_get_id(key));
}

std::string json_escaped(std::string_view text) {
  std::string escaped;
  for (const char symbol : text) {
    if (static_cast<unsigned char>(symbol) < ' ') {
      escaped += kiv_format("\\u%04x", symbol);
      continue;
    }
    if (symbol == '"' || symbol == '\\') escaped += '\\';
    escaped += symbol;
  }
  return escaped;
}

std::string payload_of(const orvel_jwt_claims& claims) {
  std::string scopes;
  for (const orvel_jwt_scope& scope : claims.scopes) {
    if (!scopes.empty()) scopes += ',';
    scopes += kiv_format(R"({"rn":"storage","rs":"%s","rp":"%s","role":"%s","quota":%ju})",
                         json_escaped(claims.rs).c_str(), json_escaped(scope.rp).c_str(),
                         role_name(scope.permission), scope.quota);
  }
  return kiv_format(
      R"({"aud":"%s","sub":"%s","iss":"%s","iat":%ju,"exp":%ju,"scope":[%s],"ver":%u})",
      json_escaped(claims.aud).c_str(), json_escaped(claims.sub).c_str(),
      json_escaped(claims.iss).c_str(), kIssuedAt, kNeverExpires, scopes.c_str(), kTokenVersion);
}

void append_base64url(std::string& token, std::string_view bytes) {
  const secret_text encoded = base64_encode(bytes);
  for (const char symbol : encoded.view()) {
    if (symbol != '=') token += symbol == '+' ? '-' : symbol == '/' ? '_' : symbol;
  }
}

secret_text sign(std::string_view text, EVP_PKEY* key) {
  size_t size = std::max(EVP_PKEY_get_size(key), EVP_MAX_MD_SIZE);
  const auto require = [&](const char* step, int result) {
    if (result == 1) return;
    char reason[120];
    ERR_error_string_n(ERR_get_error(), reason, sizeof reason);
    kiv_fatal("%s failed: %s len=%zu pk=%p slen=%zu", step, reason, text.size(), key, size);
  };
  secret_text signature(size);
  const std::unique_ptr<EVP_MD_CTX, decltype(&EVP_MD_CTX_free)> signer(EVP_MD_CTX_new(),
                                                                       EVP_MD_CTX_free);
  require("EVP_DigestSignInit",
          EVP_DigestSignInit(signer.get(), nullptr, EVP_sha256(), nullptr, key));
  require("EVP_DigestSignUpdate", EVP_DigestSignUpdate(signer.get(), text.data(), text.size()));
  require(
      "EVP_DigestSignFinal",
      EVP_DigestSignFinal(signer.get(), reinterpret_cast<unsigned char*>(signature.data()), &size));
  return secret_text({signature.view().substr(0, size)});
}

}  // namespace

std::string orvel_jwt_generate(const orvel_jwt_claims& claims) {
  std::string token;
  append_base64url(token, kiv_format(R"({"alg":"%s","kid":"%s"})", algorithm_name(claims.key),
                                     json_escaped(claims.kid).c_str()));
  token += '.';
  append_base64url(token, payload_of(claims));
  const secret_text signature = sign(token, claims.key);
  // Growing later would leave a part of the signature in freed memory.
  token.reserve(token.size() + 2 * signature.view().size());
  token += '.';
  append_base64url(token, signature.view());
  return token;
}
