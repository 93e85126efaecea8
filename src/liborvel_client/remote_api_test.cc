// What needs no gateway. The rest is tested against the stand-in.

#include "liborvel_client/remote_api.h"

#include <openssl/x509.h>

#include "libkiv_io/testing/co_test.h"
#include "liborvel_client/records/client_record.h"
#include "liborvel_client/testing/identities.h"

namespace {

TEST(RemoteClient, IsSetUpFromAPlainThread) {
  RunningProcess process;
  orvel_client* client = remote_orvel_client_alloc(&process);
  remote_orvel_client_set_host(client, "vuz");
  remote_orvel_client_set_ident(client, "test", 1, 0, 0);
  const test_identity identity("1#a");
  unsigned char* cert = nullptr;
  unsigned char* key = nullptr;
  const int cert_size = i2d_X509(identity.certificate.get(), &cert);
  const int key_size = i2d_PrivateKey(identity.key.get(), &key);
  EXPECT_EQ(remote_orvel_client_load_auth_from_der_blobs(client, cert, cert_size, key, key_size, 6),
            0);
  EXPECT_EQ(orvel_client_get_homedir_url(client), "orvel://vuz/1#a");
  OPENSSL_free(cert);
  OPENSSL_free(key);

  run_in(process, [&] { orvel_client_set_tracer(client, &process); });
  EXPECT_EQ(client->session.tracer, &process);
  remote_orvel_client_put(client);
}

TEST(RemoteClientDeathTest, MigratingADirectoryIsFatal) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  for (const auto call : {remote_orvel_start_dir_migration, remote_orvel_finish_dir_migration}) {
    EXPECT_DEATH(
        {
          RunningProcess process;
          call(remote_orvel_client_alloc(&process));
        },
        "liborvel_client/admin.cc");
  }
}

}  // namespace
