#include "libkiv_io/tls.h"

#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/ssl.h>
#include <openssl/ui.h>
#include <openssl/x509.h>

#include <cstdlib>

#include "libkiv_io/checksum.h"
#include "libkiv_io/random.h"
#include "libkiv_io/socket.h"
#include "libkiv_io/testing/co_test.h"
#include "libkiv_io/testing/tls_peer.h"
#include "tests/support/command.h"
#include "tests/support/temp_dir.h"

namespace {

using testing::HasSubstr;

const std::string kVersions[] = {"version=1.2", "version=1.3"};

// A layer between TCP and TLS whose writes can be made to misbehave.
class Tap final : public kiv_co_file {
 public:
  using Write = std::function<kiv_sys_result(kiv_co_file& below, const void*, std::size_t)>;

  Tap(kiv_co_file_ptr below, const Write& write)
      : kiv_co_file(below->descriptor()), below_(std::move(below)), write_(write) {}
  kiv_sys_result read(void* buffer, std::size_t size, std::uint64_t, unsigned flags) override {
    return kiv_co_file_read_ex(*below_, buffer, size, flags);
  }
  kiv_sys_result write(const void* data, std::size_t size, std::uint64_t, unsigned) override {
    return write_ ? write_(*below_, data, size) : kiv_co_file_write_ex(*below_, data, size);
  }
  kiv_sys_result sync(unsigned) override { return KIV_OK; }
  kiv_sys_result close() override { return below_->close(); }

 private:
  kiv_co_file_ptr below_;
  const Write& write_;  // The test's; while it is empty, writes pass.
};

struct Identities {
  Identities() {
    make_identity(server, "server.test");
    make_identity(client, "client.test");
    EXPECT_EQ(kiv_ssl_cert_from_pem_file(client, certificate), 0);
    EXPECT_EQ(kiv_ssl_key_from_pem_file(client, key), 0);
  }

  // A link to the peer that will show the client's certificate, before its handshake.
  kiv_co_file_ptr dial(const TlsPeer& peer, const Tap::Write* tap = nullptr) const {
    kiv_co_file_ptr socket;
    EXPECT_EQ(kiv_co_connect(peer.address(), socket), KIV_OK);
    if (tap) socket = std::make_unique<Tap>(std::move(socket), *tap);
    kiv_co_file_ptr tls = kiv_ssl_socket(std::move(socket));
    EXPECT_EQ(kiv_ssl_socket_set_cert(*tls, certificate.get(), key.get()), KIV_OK);
    return tls;
  }

  TestSupport::TempDir folder;
  std::string server = folder / "server.pem";
  std::string client = folder / "client.pem";
  kiv_ssl_cert_ptr certificate;
  kiv_ssl_key_ptr key;
};

TEST(Tls, WorksUntilTheProcessHasEnded) {
  const auto exit_while_in_use = [] {
    std::atexit([] { _exit(SSL_CTX_new(TLS_client_method()) ? 0 : 1); });
    kiv_ssl_init();
    std::exit(2);
  };
  EXPECT_EXIT(exit_while_in_use(), testing::ExitedWithCode(0), "");
}

// Writes `total` bytes in vectors of odd sizes, and returns their checksum.
std::uint64_t pour(kiv_co_file& tls, std::size_t total) {
  std::vector<char> noise(1 << 20);
  EXPECT_EQ(kiv_get_urandom(noise.data(), noise.size()), KIV_OK);
  kiv_rng rng;
  std::uint64_t sum = 0;
  while (total > 0) {
    std::vector<iovec> pieces;
    for (const std::size_t longest : {8, 300'000, 20'000}) {
      const std::size_t size = std::min(total, kiv_rand_range(rng, 0, longest));
      pieces.push_back({&noise[kiv_rand_range(rng, 0, noise.size() / 2)], size});
      sum = kiv_crc64(sum, pieces.back().iov_base, size);
      total -= size;
    }
    if (kiv_co_file_writev(tls, pieces).failed()) break;
  }
  return sum;
}

// Reads `total` bytes, now and then lagging behind, and returns their checksum.
std::uint64_t swallow(kiv_co_file& tls, std::size_t total) {
  std::vector<char> buffer(200'000);
  kiv_rng rng;
  std::uint64_t sum = 0;
  while (total > 0) {
    const std::size_t size = std::min(total, kiv_rand_range(rng, 1, buffer.size()));
    if (kiv_co_file_read_ex(tls, buffer.data(), size).count() != size) break;
    sum = kiv_crc64(sum, buffer.data(), size);
    total -= size;
    if (size % 16 == 0) kiv_co_sleep(1);
  }
  return sum;
}

// TRELVIK_TLS_MIB=1024 makes it the long run.
CO_TEST(Tls, OneCoroutineReadsWhileAnotherWritesAndThePeerChangesKeys) {
  const char* configured = std::getenv("TRELVIK_TLS_MIB");
  const std::size_t total = std::stoul(configured ? configured : "48") << 20;
  const Identities identities;
  for (const std::string& version : kVersions) {
    TlsPeer peer(identities.server, version + " rekey=1000000");
    kiv_co_file_ptr tls = identities.dial(peer);
    ASSERT_EQ(kiv_ssl_socket_co_connect(*tls), KIV_OK);
    std::uint64_t sent = 0;
    const kiv_co_ref writer = spawn([&] { sent = pour(*tls, total); });
    const std::uint64_t received = swallow(*tls, total);
    kiv_co_join(writer);
    EXPECT_STREQ(kiv_ssl_socket_err_msg(*tls), "") << version;
    EXPECT_EQ(received, sent) << version;
    EXPECT_EQ(kiv_co_file_close(std::move(tls)), KIV_OK);
    EXPECT_THAT(peer.report(), testing::AllOf(HasSubstr("received=" + std::to_string(total) + " "),
                                              testing::Not(HasSubstr("rekeys=0"))));
  }
}

// After the handshake the peer is silent, so a writer that waited for more input would hang.
CO_TEST(Tls, AWriterGoesOnWhenTheReaderHasFinishedARenegotiation) {
  const Identities identities;
  kiv_co_ctx_set_timeout_(30'000);
  for (const std::uint32_t linger_ms : {0, 50}) {
    const TlsPeer peer(identities.server, "version=1.2 rekey=1");
    const Tap::Write tap = [linger_ms](kiv_co_file& below, const void* data, std::size_t size) {
      const kiv_sys_result result = kiv_co_file_write_ex(below, data, size);
      // The peer's answer to a step of the handshake then comes while that is still being sent.
      if (linger_ms > 0 && *static_cast<const char*>(data) == SSL3_RT_HANDSHAKE)
        kiv_co_sleep(linger_ms);
      return result;
    };
    kiv_co_file_ptr tls = identities.dial(peer, &tap);
    ASSERT_EQ(kiv_ssl_socket_co_connect(*tls), KIV_OK);
    for (const char sent : {'a', 'b', 'c'}) {
      const kiv_co_ref writer =
          spawn([&] { EXPECT_EQ(kiv_co_file_write_ex(*tls, &sent, 1).count(), 1u); }, kiv_co_ctx());
      char echo = 0;
      EXPECT_EQ(kiv_co_file_read_ex(*tls, &echo, 1).count(), 1u);
      EXPECT_EQ(echo, sent);
      kiv_co_join(writer);
    }
    EXPECT_EQ(kiv_co_file_close(std::move(tls)), KIV_OK);
  }
}

CO_TEST(Tls, NeitherTheReaderNorTheCloseWaitsForAPeerThatTakesNothing) {
  const Identities identities;
  // With a renegotiation it is the reader's answer that gets stuck, without one the farewell.
  for (const int rekey : {1, 0}) {
    const TlsPeer peer(identities.server, "version=1.2 rekey=" + std::to_string(rekey));
    Tap::Write tap;
    kiv_co_file_ptr tls = identities.dial(peer, &tap);
    ASSERT_EQ(kiv_ssl_socket_co_connect(*tls), KIV_OK);
    char byte = 'x';
    ASSERT_EQ(kiv_co_file_write_ex(*tls, &byte, 1).count(), 1u);
    int stuck = 0;
    tap = [&stuck](kiv_co_file&, const void*, std::size_t) {
      ++stuck;
      const kiv_sys_result result = kiv_co_io_wait_cancelable(10'000);
      EXPECT_TRUE(kiv_co_ctx_is_canceled());
      return result;
    };
    EXPECT_EQ(kiv_co_file_read_ex(*tls, &byte, 1).count(), 1u);
    settle();
    EXPECT_EQ(stuck, rekey);
    EXPECT_EQ(kiv_co_file_close(std::move(tls)), KIV_OK);
    EXPECT_EQ(stuck, 1);
  }
}

CO_TEST(Tls, NoWriteSucceedsOnceARecordMayHaveBeenCut) {
  const Identities identities;
  const std::pair<kiv_sys_result, kiv_sys_result> cases[] = {
      {KIV_TIMED_OUT, KIV_TIMED_OUT}, {kiv_sys_result::counted(3), KIV_CONNECTION_RESET}};
  for (const auto& [below, expected] : cases) {
    const TlsPeer peer(identities.server, "");
    Tap::Write tap;
    const kiv_co_file_ptr tls = identities.dial(peer, &tap);
    ASSERT_EQ(kiv_ssl_socket_co_connect(*tls), KIV_OK);
    tap = [result = below](kiv_co_file&, const void*, std::size_t) { return result; };
    EXPECT_EQ(kiv_co_file_write_ex(*tls, "a", 1), expected);
    tap = nullptr;
    EXPECT_EQ(kiv_co_file_write_ex(*tls, "b", 1), expected);
  }
}

CO_TEST(Tls, ThePeerSeesTheNameTheCertificateAndAFarewell) {
  const Identities identities;
  const std::pair<const char*, std::string> names[] = {{"server.test:44445", "server.test"},
                                                       {"server.test.", "server.test"},
                                                       {"127.0.0.1:1", "-"},
                                                       {"[::1]", "-"}};
  for (const auto& [given, seen] : names) {
    TlsPeer peer(identities.server, "");
    kiv_co_file_ptr tls = identities.dial(peer);
    EXPECT_EQ(kiv_ssl_socket_set_server_name_indication(*tls, given), KIV_OK);
    ASSERT_EQ(kiv_ssl_socket_co_connect(*tls), KIV_OK);
    char text[8] = "";
    {
      // A read that timed out spoils nothing, nor does an error that somebody left in OpenSSL.
      ERR_raise(ERR_LIB_USER, 1);
      const kiv_co_ctx_scope scope;
      kiv_co_ctx_set_timeout_(5);
      EXPECT_EQ(kiv_co_file_read_ex(*tls, text, 1), KIV_TIMED_OUT);
    }
    EXPECT_EQ(kiv_co_file_write_ex(*tls, "hi", 2).count(), 2u);
    EXPECT_EQ(kiv_co_file_read_ex(*tls, text, sizeof text, KIV_IO_PARTIAL).count(), 2u);
    EXPECT_EQ(kiv_co_file_close(std::move(tls)), KIV_OK);
    EXPECT_THAT(peer.report(), HasSubstr("sni=" + seen + " client=/CN=client.test farewell=1"));
  }
}

CO_TEST(Tls, ChecksTheServersChainAndHost) {
  const Identities identities;
  const struct {
    std::string ca_file;
    const char* host;
    const char* complaint;
  } cases[] = {
      {identities.server, "server.test", ""},
      {identities.server, "127.0.0.1", ""},
      {identities.server, "", ""},
      {identities.server, "other.test", "hostname mismatch"},
      {identities.server, "127.0.0.2", "IP address mismatch"},
      {identities.client, "server.test", "self-signed"},
      {"", "server.test", "self-signed"},
  };
  for (const auto& each : cases) {
    kiv_ssl_trust_ptr trusted;
    ASSERT_EQ(kiv_ssl_load_trusted(each.ca_file, trusted), 0);
    const TlsPeer peer(identities.server, "");
    const kiv_co_file_ptr tls = identities.dial(peer);
    EXPECT_EQ(kiv_ssl_socket_set_verify(*tls, trusted.get(), each.host), KIV_OK);
    EXPECT_EQ(kiv_ssl_socket_co_connect(*tls).to_err(),
              *each.complaint ? -KIV_ERR_SSL_SERVER_CERT : 0)
        << each.host;
    EXPECT_THAT(kiv_ssl_socket_err_msg(*tls), HasSubstr(each.complaint));
    if (*each.complaint) continue;
    EXPECT_EQ(kiv_ssl_socket_check_host(*tls, "server.test"), KIV_OK);
    EXPECT_EQ(kiv_ssl_socket_check_host(*tls, "other.test").to_err(), -KIV_ERR_SSL_SERVER_CERT);
    EXPECT_EQ(kiv_co_file_write_ex(*tls, "secret", 6).to_err(), -KIV_ERR_SSL_SERVER_CERT);
  }
}

CO_TEST(Tls, ARefusedCertificateIsToldByHandshakeReadOrWrite) {
  const Identities identities;
  const std::pair<int, kiv_err> verdicts[] = {
      {X509_V_ERR_CERT_REVOKED, KIV_ERR_SSL_CERT_REVOKED},
      {X509_V_ERR_CERT_HAS_EXPIRED, KIV_ERR_SSL_CERT_EXPIRED},
      {X509_V_ERR_UNABLE_TO_GET_ISSUER_CERT, KIV_ERR_SSL_CERT_UNTRUSTED},
      {X509_V_ERR_CERT_REJECTED, KIV_ERR_SSL_CERT_UNTRUSTED},
      {X509_V_ERR_OUT_OF_MEM, KIV_ERR_SSL},
  };
  for (const auto& [verdict, expected] : verdicts) {
    for (const std::string way : {"handshake", "read", "write"}) {
      TlsPeer peer(identities.server,
                   kVersions[way != "handshake"] + " refuse=" + std::to_string(verdict));
      const kiv_co_file_ptr tls = identities.dial(peer);
      kiv_sys_result result = kiv_ssl_socket_co_connect(*tls);
      peer.report();
      char byte = 0;
      if (way == "read") result = kiv_co_file_read_ex(*tls, &byte, 1);
      while (way == "write" && result.ok()) result = kiv_co_file_write_ex(*tls, &byte, 1);
      EXPECT_EQ(result.to_err(), -expected) << way << ", verdict " << verdict;
      EXPECT_THAT(kiv_ssl_socket_err_msg(*tls), HasSubstr("alert"));
      EXPECT_EQ(kiv_co_file_read_ex(*tls, &byte, 1), result);
    }
  }
}

CO_TEST(Tls, APeerThatJustClosesIsTheEndOfTheStream) {
  const Identities identities;
  const TlsPeer peer(identities.server, "mode=vanish");
  const kiv_co_file_ptr tls = identities.dial(peer);
  ASSERT_EQ(kiv_ssl_socket_co_connect(*tls), KIV_OK);
  char byte = 0;
  EXPECT_EQ(kiv_co_file_read_ex(*tls, &byte, 1), kiv_sys_result::counted(0));
}

// A transport that answers with a fixed text and then ends.
class Canned final : public kiv_co_file {
 public:
  explicit Canned(std::string answer) : kiv_co_file(-1), answer_(std::move(answer)) {}
  kiv_sys_result read(void* buffer, std::size_t size, std::uint64_t, unsigned) override {
    return kiv_sys_result::counted(
        std::exchange(answer_, "").copy(static_cast<char*>(buffer), size));
  }
  kiv_sys_result write(const void*, std::size_t size, std::uint64_t, unsigned) override {
    return kiv_sys_result::counted(size);
  }
  kiv_sys_result sync(unsigned) override { return KIV_OK; }
  kiv_sys_result close() override { return KIV_OK; }

 private:
  std::string answer_;
};

CO_TEST(Tls, AHandshakeWithSomethingElseFails) {
  const auto handshake = [](const char* answer) {
    return kiv_ssl_socket_co_connect(*kiv_ssl_socket(std::make_unique<Canned>(answer))).to_err();
  };
  EXPECT_EQ(handshake(""), -KIV_ERR_NET_ABORT);
  EXPECT_EQ(handshake("HTTP/1.1 400 Bad Request\r\n\r\n"), -KIV_ERR_SSL);
}

CO_TEST(Certificates, AreReadFromPemAndDerAndNeverAskForAPassword) {
  const Identities identities;
  const auto openssl = [&](const std::string& arguments) {
    return TestSupport::RunCommand("openssl " + arguments + " -in " +
                                   TestSupport::ShellQuote(identities.client))
        .output;
  };
  kiv_ssl_cert_ptr certificate;
  kiv_ssl_key_ptr key;
  const auto expect_the_clients_certificate = [&] {
    ASSERT_TRUE(certificate);
    EXPECT_EQ(X509_cmp(std::exchange(certificate, {}).get(), identities.certificate.get()), 0);
  };
  const std::string pem = openssl("x509") + openssl("pkey");
  EXPECT_EQ(kiv_ssl_cert_from_pem(pem, certificate), 0);
  expect_the_clients_certificate();
  EXPECT_EQ(kiv_ssl_key_from_pem(pem, key), 0);
  ASSERT_TRUE(key);
  EXPECT_EQ(EVP_PKEY_eq(key.get(), identities.key.get()), 1);
  const std::string certificate_der = openssl("x509 -outform DER");
  EXPECT_EQ(kiv_ssl_cert_from_der(certificate_der.data(), certificate_der.size(), certificate), 0);
  expect_the_clients_certificate();

  EXPECT_EQ(kiv_ssl_cert_from_der(certificate_der.data(), 100, certificate),
            -KIV_ERR_INVALID_PARAMS);
  // OpenSSL prompts through its default user interface.
  const std::unique_ptr<UI_METHOD, decltype(&UI_destroy_method)> terminal(
      UI_create_method("terminal"), UI_destroy_method);
  UI_method_set_opener(terminal.get(), [](UI*) {
    ADD_FAILURE() << "asked for a password";
    return 0;
  });
  UI_set_default_method(terminal.get());
  EXPECT_EQ(kiv_ssl_key_from_pem(openssl("pkey -aes128 -passout pass:word"), key),
            -KIV_ERR_INVALID_PARAMS);
  UI_set_default_method(UI_OpenSSL());
  EXPECT_EQ(kiv_ssl_key_from_pem_file(identities.folder / "none", key), -KIV_ERR_NOT_FOUND);
  kiv_ssl_trust_ptr trusted;
  EXPECT_EQ(kiv_ssl_load_trusted(identities.folder / "none", trusted), -KIV_ERR_NOT_FOUND);
}

}  // namespace
