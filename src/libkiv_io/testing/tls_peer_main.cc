// A plain blocking OpenSSL server for one connection, which shares no code with the runtime.
//
//   tls_peer identity=FILE [version=1.2] [refuse=N] [mode=echo|sink|vanish] [rekey=BYTES]
//
// It prints "<pid> <port>" when it listens, and one line about the connection when that has ended.
// `refuse` is the X509_V_ERR_ number with which it rejects the client's certificate. `rekey` asks
// for new keys (TLS 1.3) or a new handshake (1.2) each time that many bytes have come.

#include <netinet/in.h>
#include <openssl/ssl.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <map>
#include <string>

namespace {

constexpr unsigned kLifetimeSeconds = 280;

std::map<std::string, std::string> options;

long number(const char* option) { return std::atol(options[option].c_str()); }

int judge_client(int, X509_STORE_CTX* check) {
  X509_STORE_CTX_set_error(check, number("refuse"));
  return number("refuse") == 0;
}

SSL* make_server() {
  SSL_CTX* settings = SSL_CTX_new(TLS_server_method());
  const char* identity = options["identity"].c_str();
  SSL_CTX_use_certificate_file(settings, identity, SSL_FILETYPE_PEM);
  SSL_CTX_use_PrivateKey_file(settings, identity, SSL_FILETYPE_PEM);
  SSL_CTX_set_verify(settings, SSL_VERIFY_PEER, judge_client);
  SSL_CTX_set_session_id_context(settings, reinterpret_cast<const unsigned char*>("peer"), 4);
  if (options["version"] == "1.2") SSL_CTX_set_max_proto_version(settings, TLS1_2_VERSION);
  SSL* ssl = SSL_new(settings);
  SSL_CTX_free(settings);
  return ssl;
}

int accept_one() {
  const int listener = socket(AF_INET, SOCK_STREAM, 0);
  sockaddr_in address{.sin_family = AF_INET, .sin_addr = {htonl(INADDR_LOOPBACK)}};
  socklen_t size = sizeof address;
  auto* generic = reinterpret_cast<sockaddr*>(&address);
  if (bind(listener, generic, size) != 0 || listen(listener, 1) != 0 ||
      getsockname(listener, generic, &size) != 0) {
    std::exit(1);
  }
  std::printf("%d %d\n", getpid(), ntohs(address.sin_port));
  std::fflush(stdout);
  return accept(listener, nullptr, nullptr);
}

bool rekey(SSL* ssl) {
  if (SSL_renegotiate_pending(ssl)) return false;
  const int asked = SSL_version(ssl) == TLS1_3_VERSION
                        ? SSL_key_update(ssl, SSL_KEY_UPDATE_REQUESTED)
                        : SSL_renegotiate(ssl);
  return asked == 1 && SSL_do_handshake(ssl) == 1;
}

void serve(SSL* ssl) {
  const bool echo = options["mode"] != "sink";
  const long rekey_interval = number("rekey");
  long received = 0;
  long last_rekey = 0;
  int rekeys = 0;
  static char buffer[64 * 1024];
  for (int count; (count = SSL_read(ssl, buffer, sizeof buffer)) > 0;) {
    received += count;
    if (rekey_interval > 0 && received - last_rekey >= rekey_interval && rekey(ssl)) {
      last_rekey = received;
      ++rekeys;
    }
    if (echo && SSL_write(ssl, buffer, count) != count) break;
  }
  const char* name = SSL_get_servername(ssl, TLSEXT_NAMETYPE_host_name);
  const X509* client = SSL_get0_peer_certificate(ssl);
  std::printf(
      "received=%ld rekeys=%d sni=%s client=%s farewell=%d\n", received, rekeys, name ? name : "-",
      client ? X509_NAME_oneline(X509_get_subject_name(client), buffer, sizeof buffer) : "-",
      (SSL_get_shutdown(ssl) & SSL_RECEIVED_SHUTDOWN) != 0);
}

}  // namespace

int main(int argc, char** argv) {
  alarm(kLifetimeSeconds);
  std::signal(SIGPIPE, SIG_IGN);
  for (int i = 1; i < argc; ++i) {
    const std::string argument = argv[i];
    options[argument.substr(0, argument.find('='))] = argument.substr(argument.find('=') + 1);
  }
  SSL* ssl = make_server();
  SSL_set_fd(ssl, accept_one());
  if (SSL_accept(ssl) == 1 && options["mode"] != "vanish") serve(ssl);
  SSL_free(ssl);
}
