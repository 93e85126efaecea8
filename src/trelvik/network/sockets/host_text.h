#pragma once

#include <cstdint>
#include <string>
#include <string_view>

// An IPv6 address stands in brackets wherever a port may follow it, and bare for the resolver.
namespace Network {

// "host:443" or "[::1]:443". The host may come with or without its brackets.
std::string JoinHostAndPort(std::string_view host, uint32_t port);

// "::1" for "[::1]"; any other host as it is.
std::string WithoutBrackets(std::string_view host);

// The host of "[scheme://][user@]host[:port][/path]", bare.
std::string HostOfUrl(std::string_view url);

// The hosts that HTTP requests go to directly, whatever the proxy; in libcurl's form.
inline constexpr char kThisMachine[] = "localhost,127.0.0.1,::1";
// Whether libcurl takes this host for one of them, however it is spelled.
bool IsThisMachine(std::string_view host);

// The text without the "user:password@" of each URL in it, so that it can be shown or logged.
std::string WithoutUsers(std::string_view text);

}  // namespace Network
