// Making sure that the other end is the gateway, before it is told anything. Every failure is
// -KIV_ERR_SSL_SERVER_CERT.
#pragma once

#include <string>

#include "libkiv_io/file.h"
#include "liborvel_client/records/client_record.h"

// Loads the authorities that the check needs, unless they are at hand or a pin replaces them.
int load_authorities(orvel_trust& trust);

// Before the TLS handshake: makes it check the gateway's chain, unless there is a pin.
int prepare_server_check(const orvel_trust& trust, kiv_co_file& tls);

// After it: checks the pin, or else that the certificate is for `host` ("name[:port]"). If it is
// for another, `reason` says so.
int finish_server_check(const orvel_trust& trust, kiv_co_file& tls, const std::string& host,
                        std::string& reason);

// Whether this is the pinned certificate, and valid now, give or take a quarter of an hour.
int verify_server_cert(const orvel_trust::digest& pin, const x509_st* certificate);
