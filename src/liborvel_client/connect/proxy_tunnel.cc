#include "liborvel_client/connect/proxy_tunnel.h"

#include <algorithm>
#include <charconv>
#include <string>

#include "libkiv_io/log.h"
#include "liborvel_client/identity/base64.h"

namespace {

constexpr size_t kMaxStatusLine = 256;
constexpr size_t kMaxAnswer = 64 << 10;
constexpr std::string_view kAccepted[] = {"HTTP/1.0 200", "HTTP/1.1 200"};
constexpr size_t kStatusStart = 9;
constexpr size_t kStatusEnd = 12;
constexpr std::string_view kEndOfHeaders = "\r\n\r\n";

bool is_printable(char symbol) { return symbol >= ' ' && symbol <= '~'; }

bool would_split_the_line(unsigned char symbol) { return symbol <= ' ' || symbol == 0x7F; }

secret_text make_basic_auth_header(std::string_view credentials) {
  if (credentials.empty()) return {};
  return secret_text({"Proxy-Authorization: Basic ", base64_encode(credentials).view(), "\r\n"});
}

// Appends up to `size` bytes to `answer` and returns their count, which is 0 at the end.
int read_more(kiv_co_file& socket, std::string& answer, size_t size) {
  const size_t filled = answer.size();
  answer.resize(filled + size);
  const kiv_sys_result result = kiv_co_file_read_ex(socket, &answer[filled], size, KIV_IO_PARTIAL);
  answer.resize(filled + result.count());
  if (result.failed()) {
    kiv_co_log(KIV_LOG_ERROR, "http proxy read() failed: %i (%s)", result.raw(), result.text());
  }
  return result.to_err();
}

bool may_be_acceptance(std::string_view answer) {
  // Some proxies give no reason, nor the space before it.
  if (answer.size() > kStatusEnd && answer[kStatusEnd] != ' ' && answer[kStatusEnd] != '\r')
    return false;
  return std::ranges::any_of(kAccepted, [&](std::string_view status) {
    return status.starts_with(answer.substr(0, status.size()));
  });
}

// The fewest bytes that could complete the answer; any more might belong to the TLS handshake.
size_t bytes_missing(std::string_view answer) {
  if (answer.size() < kStatusEnd) return kStatusEnd + kEndOfHeaders.size() - answer.size();
  size_t present = kEndOfHeaders.size();
  while (!answer.ends_with(kEndOfHeaders.substr(0, present))) --present;
  return kEndOfHeaders.size() - present;
}

// Reads the rest of the status line, which tells the user why.
int report_refusal(kiv_co_file& socket, std::string& answer, unsigned* status) {
  while (answer.size() < kMaxStatusLine && std::ranges::all_of(answer, is_printable)) {
    const int count = read_more(socket, answer, kMaxStatusLine - answer.size());
    if (count < 0) return count;
    if (count == 0) break;
  }
  answer.erase(std::ranges::find_if_not(answer, is_printable), answer.end());
  kiv_co_log(KIV_LOG_ERROR, "http proxy request failed: %s", answer.c_str());
  if (status && answer.starts_with("HTTP/1.") && answer.size() >= kStatusEnd) {
    std::from_chars(answer.data() + kStatusStart, answer.data() + kStatusEnd, *status);
  }
  return -KIV_ERR_NET_ABORT;
}

int read_answer(kiv_co_file& socket, unsigned* status) {
  std::string answer;
  while (const size_t missing = bytes_missing(answer)) {
    const int count = read_more(socket, answer, missing);
    if (count < 0) return count;
    const bool ended_in_status = count == 0 && answer.size() <= kStatusEnd;
    if (ended_in_status || !may_be_acceptance(answer))
      return report_refusal(socket, answer, status);
    if (count == 0 || answer.size() > kMaxAnswer) {
      kiv_co_log(KIV_LOG_ERROR, "http proxy: response is truncated");
      return -KIV_ERR_NET_ABORT;
    }
  }
  return 0;
}

}  // namespace

int send_connect_req_to_proxy(kiv_co_file& socket, std::string_view host,
                              std::string_view credentials, unsigned* status) {
  if (std::ranges::any_of(host, would_split_the_line)) {
    kiv_co_log(KIV_LOG_ERROR, "http proxy: host name contains a space or a control character");
    return -KIV_ERR_INVALID_PARAMS;
  }
  const secret_text request({"CONNECT ", host, " HTTP/1.1\r\nHost: ", host, "\r\n",
                             make_basic_auth_header(credentials).view(), "\r\n"});
  const std::string_view text = request.view();
  const kiv_sys_result written = kiv_co_file_write_ex(socket, text.data(), text.size());
  if (written.failed()) {
    kiv_co_log(KIV_LOG_ERROR, "http proxy write() failed: %i (%s)", written.raw(), written.text());
    return written.to_err();
  }
  return read_answer(socket, status);
}
