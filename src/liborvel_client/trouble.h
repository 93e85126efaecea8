// Why a client keeps its caller waiting. It retries in silence until the caller's deadline; this is
// for a program that wants to tell its user meanwhile, or afterwards.
#pragma once

#include <chrono>
#include <cstdint>
#include <string>

#include "platform/export.h"

struct orvel_client;

enum class orvel_step {
  none,
  // The making of a connection, in its order.
  connecting,  // Resolving and TCP: to the proxy, if there is one.
  proxy,
  tls,
  own_certificate,  // This machine refuses to use it.
  certificate,      // The gateway's.
  handshake,
  // A request.
  answer,   // The link broke.
  lock,     // Somebody else holds the file.
  gateway,  // It has answered with an error that may pass.
};

struct orvel_trouble {
  orvel_step step = orvel_step::none;
  std::string text;           // What was met there, in English.
  unsigned proxy_status = 0;  // With which the proxy has refused the tunnel.
  int connect_errno = 0;      // With which the connection has failed.
};

// What the client has met last. A failure to connect counts until a connection is made, any other
// if it came after `since`. With no step, a client that is busy is simply waiting for an answer.
TRELVIK_EXPORT orvel_trouble orvel_client_get_trouble(const orvel_client* client,
                                                      std::chrono::steady_clock::time_point since);

// How many connections that stood were ended by the network or the gateway while in use.
TRELVIK_EXPORT uint64_t orvel_client_get_broken_links(const orvel_client* client);
