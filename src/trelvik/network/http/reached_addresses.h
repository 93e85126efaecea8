#pragma once

#include <cstdint>
#include <string>

// For each new connection, libcurl tries a name's addresses in the resolver's order, and waits up
// to ten seconds for one that drops packets. So the address that was reached in its place is kept
// for the whole process. Threads may call these at any time.
namespace Http::Curl {

// Notes that `address` was reached after others of that name. It may ask the resolver.
void NoteReachedAddress(const std::string& host, uint32_t port, const std::string& address);

// An entry for CURLOPT_RESOLVE with all addresses of the name, and the noted one first. Empty where
// none was noted.
std::string AddressesInBestOrder(const std::string& host, uint32_t port);

}  // namespace Http::Curl
