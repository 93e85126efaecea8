#include "bench/storage/link.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <unistd.h>

namespace {
constexpr int kBufferSize = 256 << 10;
}

Link::Link(SSL_CTX* settings, int socket) : ssl_(SSL_new(settings), SSL_free) {
  const int on = 1;
  setsockopt(socket, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
  // OpenSSL calls the host twice for each record that it reads, and once for each that it writes.
  BIO* buffer = BIO_new(BIO_f_buffer());
  BIO_set_buffer_size(buffer, kBufferSize);
  BIO* chain = BIO_push(buffer, BIO_new_socket(socket, BIO_CLOSE));
  SSL_set_bio(ssl_.get(), chain, chain);
  if (SSL_accept(ssl_.get()) != 1) throw Hangup("no TLS handshake");
}

Link::~Link() {
  SSL_shutdown(ssl_.get());
  BIO_flush(SSL_get_wbio(ssl_.get()));
}

void Link::Read(void* data, size_t size) {
  if (BIO_flush(SSL_get_wbio(ssl_.get())) != 1) throw Hangup("closed");
  for (size_t count; size > 0; size -= count) {
    if (SSL_read_ex(ssl_.get(), data, size, &count) != 1) throw Hangup("closed");
    data = static_cast<char*>(data) + count;
  }
}

void Link::Write(const void* data, size_t size) {
  size_t count;
  if (size > 0 && SSL_write_ex(ssl_.get(), data, size, &count) != 1) throw Hangup("closed");
}
