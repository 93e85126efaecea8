// How the client proves who it is, and how it recognises the gateway.
//
// A client holds either a certificate with its key or a token, for all its life. The host must be
// set first. A credential is replaced only from within the renew callback.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "libkiv_io/process.h"
#include "platform/export.h"

struct orvel_client;

// The loaders take the account from the certificate's subject. They fail with
// -KIV_ERR_INVALID_PARAMS for what does not parse, for a common name that is no account's and for
// another account than before, and with -KIV_ERR_INVALID for a malformed quota. After a failure the
// previous credential stays.
TRELVIK_EXPORT int orvel_client_load_auth_from_pem_file(orvel_client* client,
                                                        const std::string& path);
TRELVIK_EXPORT int orvel_client_load_auth_from_pem_str(orvel_client* client, std::string_view pem);

// `key_type` is 1 or 2 for RSA, 3 or 4 for DSA, 5 for DH and 6 for EC.
TRELVIK_EXPORT int orvel_client_load_auth_from_der_blobs(orvel_client* client, const void* cert,
                                                         int cert_size, const void* key,
                                                         int key_size, int key_type);

TRELVIK_EXPORT void orvel_client_set_jwt(orvel_client* client, std::string_view token);

// The authorities (a PEM bundle) one of which must have issued the gateway's certificate. Without
// this call, or with an empty path, they are the system's. A gateway that fails the check ends the
// operation with -KIV_ERR_SSL_SERVER_CERT at once, and so does a file that cannot be read.
TRELVIK_EXPORT void orvel_client_set_ca_file(orvel_client* client, const std::string& path);

// Pins the gateway's certificate by its SHA-256 digest, in place of the check of issuer and name.
// Size 0 removes the pin; any other size but 32, or a malformed text, is -KIV_ERR_INVALID_PARAMS.
TRELVIK_EXPORT int orvel_client_set_server_cert_digest(orvel_client* client, const void* digest,
                                                       size_t size);
TRELVIK_EXPORT int orvel_client_set_server_cert_digest_hex(orvel_client* client,
                                                           std::string_view hex);

// Gets the client a credential, and may change its host. `reason` is a positive runtime error
// number: KIV_ERR_NOT_FOUND for the first call, KIV_ERR_NET (no connection), KIV_ERR_RESOLVE (name
// not resolved), KIV_ERR_SSL to KIV_ERR_SSL_SERVER_CERT (TLS), or KIV_ERR_AUTH or
// KIV_ERR_NOT_PERMITTED (the gateway refuses the token).
//
// 0 makes the client try again. A negative result ends the operations that wait for the connection
// and is their result; a number that operations would retry is reported as -KIV_ERR_NOT_SUPPORTED
// instead.
using orvel_renew_auth_fn = int (*)(orvel_client* client, void* user_data, int reason);

// Releases the user data when the client is freed.
using orvel_renew_destroy_fn = void (*)(void* user_data);

// Installs the callbacks, calls `renew` at once with KIV_ERR_NOT_FOUND and returns its result. With
// a pool both run on one of its threads, from where they reach the client through remote_api.h.
TRELVIK_EXPORT int orvel_client_set_renew_auth_fn(orvel_client* client, orvel_renew_auth_fn renew,
                                                  orvel_renew_destroy_fn destroy, void* user_data,
                                                  std::optional<kiv_pool> pool);
