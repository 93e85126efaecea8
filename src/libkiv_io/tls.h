// The client's side of TLS 1.2 and 1.3 on top of any coroutine file.
//
// Beside the failures of the file below, the handshake, reads and writes fail with these numbers,
// which `to_err` passes unchanged (TLS 1.3 tells of a refused client certificate only after the
// handshake), and then go on failing with them:
//   KIV_ERR_SSL_CERT_REVOKED, _EXPIRED, _UNTRUSTED   what the peer said of our certificate;
//   KIV_ERR_SSL_SERVER_CERT                          our own check of the server failed;
//   KIV_ERR_SSL                                      anything else.
// A peer that just closes is the end of the stream; during the handshake it is a connection reset.
#pragma once

#include <string_view>

#include "libkiv_io/certificates.h"
#include "libkiv_io/file.h"
#include "platform/export.h"

// Prepares OpenSSL, which takes some milliseconds; the first socket does it otherwise. Any thread.
TRELVIK_EXPORT void kiv_ssl_init();

// A TLS link that owns `transport`. Set it up with the functions below, then connect it. They all
// take a file that was made here.
TRELVIK_EXPORT kiv_co_file_ptr kiv_ssl_socket(kiv_co_file_ptr transport);

// Names the server in the handshake. Takes "host" or "host:port": the port is dropped, and nothing
// is sent for a numeric address.
TRELVIK_EXPORT kiv_sys_result kiv_ssl_socket_set_server_name_indication(kiv_co_file& tls,
                                                                        std::string_view name);

// The client's certificate and its key; the link takes references of its own.
TRELVIK_EXPORT kiv_sys_result kiv_ssl_socket_set_cert(kiv_co_file& tls, x509_st* certificate,
                                                      evp_pkey_st* key);

// Makes the handshake fail unless the server's chain leads to one of `trusted` and, if `host` (a
// name or an address, without port) is given, its certificate is for that host. Without this call
// the server is NOT checked: that is for callers who pin its certificate themselves.
TRELVIK_EXPORT kiv_sys_result kiv_ssl_socket_set_verify(kiv_co_file& tls, x509_store_st* trusted,
                                                        std::string_view host = {});

// The handshake.
TRELVIK_EXPORT kiv_sys_result kiv_ssl_socket_co_connect(kiv_co_file& tls);

// The check of the host alone, after the handshake, for callers who first look at the certificate.
TRELVIK_EXPORT kiv_sys_result kiv_ssl_socket_check_host(kiv_co_file& tls, std::string_view host);

// Null if the peer has shown none.
TRELVIK_EXPORT kiv_ssl_cert_ptr kiv_ssl_socket_get_peer_cert(const kiv_co_file& tls);

// Why the last operation failed; "" if none has. Valid until the next operation.
TRELVIK_EXPORT const char* kiv_ssl_socket_err_msg(const kiv_co_file& tls);
