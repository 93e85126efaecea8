#include "trelvik/network/http/reached_addresses.h"

#include <map>
#include <mutex>

#include "trelvik/network/sockets/address.h"
#include "trelvik/network/sockets/host_text.h"

namespace Http::Curl {
namespace {

std::mutex entries_mutex;
std::map<std::string, std::string> entries;  // by host and port

}  // namespace

void NoteReachedAddress(const std::string& host, uint32_t port, const std::string& address) {
  std::string others;
  bool is_known = false;
  for (const Socket::Address& each : ResolveAddress(host, port, {}, NameFallback::None)) {
    const std::string text = each.ToString();
    if (text == address) {
      is_known = true;
    } else {
      others += ',' + text;
    }
  }
  if (!is_known || others.empty()) return;
  const std::string name = Network::JoinHostAndPort(host, port);
  const std::lock_guard lock(entries_mutex);
  // The '+' lets the entry grow old like any other that the resolver gave.
  entries[name] = '+' + name + ':' + address + others;
}

std::string AddressesInBestOrder(const std::string& host, uint32_t port) {
  const std::lock_guard lock(entries_mutex);
  const auto entry = entries.find(Network::JoinHostAndPort(host, port));
  return entry == entries.end() ? std::string() : entry->second;
}

}  // namespace Http::Curl
