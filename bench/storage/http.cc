#include <cstring>
#include <string>

#include "bench/storage/conversations.h"

namespace {

constexpr size_t kLongestHead = 4096;

std::string ReadHead(Link& link, uint64_t start) {
  std::string head(reinterpret_cast<const char*>(&start), sizeof start);
  while (!head.ends_with("\r\n\r\n")) {
    if (head.size() == kLongestHead) throw Hangup("an endless HTTP head");
    head += static_cast<char>(link.Read<uint8_t>());
  }
  return head;
}

void Say(Link& link, const std::string& text) { link.Write(text.data(), text.size()); }

void SayOk(Link& link, size_t length) {
  Say(link, "HTTP/1.1 200 OK\r\nContent-Length: " + std::to_string(length) + "\r\n\r\n");
}

}  // namespace

void ServeHttp(Link& link, StoredFile& file, uint64_t start) {
  const std::string head = ReadHead(link, start);
  if (head.starts_with("GET ")) {
    SayOk(link, file.size);
    link.Write(file.Bytes(), file.size);
    return;
  }
  constexpr char kLength[] = "\r\nContent-Length: ";
  const size_t length = head.find(kLength);
  if (length == std::string::npos) throw Hangup("an upload of unknown length");
  if (head.find("\r\nExpect: 100-continue") != std::string::npos)
    Say(link, "HTTP/1.1 100 Continue\r\n\r\n");
  file.size = 0;
  file.Append(link, std::strtoull(head.c_str() + length + std::strlen(kLength), nullptr, 10));
  SayOk(link, 0);
}
