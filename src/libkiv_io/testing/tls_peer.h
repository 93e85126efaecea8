#pragma once

#include <cstdio>
#include <string>

#include "libkiv_io/netaddr.h"

// Writes a self-signed certificate for `name` and 127.0.0.1, and its key, into one PEM file.
void make_identity(const std::string& path, const std::string& name);

// A running `tls_peer`; tls_peer_main.cc explains the options.
class TlsPeer {
 public:
  TlsPeer(const std::string& identity, const std::string& options);
  TlsPeer(const TlsPeer&) = delete;
  TlsPeer& operator=(const TlsPeer&) = delete;
  ~TlsPeer();

  const kiv_netaddr& address() const { return address_; }
  // Blocks until the peer has exited, and gives its last line.
  std::string report();

 private:
  std::FILE* output_;
  int pid_ = 0;
  kiv_netaddr address_{kiv_netaddr::family_type::ipv4, {127, 0, 0, 1}};
};
