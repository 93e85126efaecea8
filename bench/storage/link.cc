#include "bench/storage/link.h"

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <unistd.h>

Link::Link(SSL_CTX* settings, int socket) : socket_(socket), ssl_(SSL_new(settings), SSL_free) {
  const int on = 1;
  setsockopt(socket_, IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);
  SSL_set_fd(ssl_.get(), socket_);
  if (SSL_accept(ssl_.get()) != 1) {
    close(socket_);
    throw Hangup("no TLS handshake");
  }
}

Link::~Link() {
  SSL_shutdown(ssl_.get());
  close(socket_);
}

void Link::Read(void* data, size_t size) {
  for (size_t count; size > 0; size -= count) {
    if (SSL_read_ex(ssl_.get(), data, size, &count) != 1) throw Hangup("closed");
    data = static_cast<char*>(data) + count;
  }
}

void Link::Write(const void* data, size_t size) {
  size_t count;
  if (size > 0 && SSL_write_ex(ssl_.get(), data, size, &count) != 1) throw Hangup("closed");
}
