#include "libvornik/encryption.h"

#include "libvornik/archive/testing/items.h"
#include "libvornik/archive/testing/raw.h"
#include "libvornik/archive/testing/test_archive.h"
#include "libvornik/slice.h"
#include "libvornik/testing/content.h"
#include "tests/support/command.h"

namespace {

using testing::ElementsAre;

const Contents kSecrets = {{"secret name", Text(100'000)}, {"secret too", Text(100)}};

struct KeyPair {
  static std::string Run(const std::string& command) {
    return TestSupport::RunCommand(command + " 2>/dev/null").output;
  }
  static std::string Convert(const std::string& pem, const std::string& options) {
    return Run("echo " + TestSupport::ShellQuote(pem) + " | openssl pkey " + options);
  }

  std::string private_pem = Run("openssl genrsa 1024");
  std::string public_pem = Convert(private_pem, "-pubout");
};

void Encrypt(archive* ar, uint8_t alg = AR_ENCR_AES_256_GCM) {
  archive_set_pbkdf2_iter_log2(10);
  archive_encr_set_engine(ar, get_openssl_engine());
  ASSERT_EQ(archive_encr_set_alg(ar, alg), 0);
  ASSERT_EQ(archive_encr_set_passwd(ar, "ann", "ann's"), 0);
}

TestArchive Reader(const TestStorage& storage) {
  return TestArchive(storage, AR_MODE_READONLY,
                     [](archive* ar) { archive_encr_set_engine(ar, get_openssl_engine()); });
}

int TryToRead(archive* ar, uint32_t slice_id = 1) {
  std::string bytes;
  return Get(ar, "secret name", slice_id, &bytes);
}

std::vector<std::string> Users(archive* ar) {
  std::vector<std::string> users;
  ar_encr_user_list list;
  int found = archive_encr_user_list_start(ar, &list);
  for (; found > 0; found = archive_encr_user_list_next(&list)) users.push_back(list.name);
  archive_encr_user_list_release(&list);
  EXPECT_EQ(found, 0);
  return users;
}

CO_TEST(Encryption, OnlyThePasswordsOfPresentUsersOpenTheArchive) {
  for (const uint8_t alg : {AR_ENCR_AES_128_CBC, AR_ENCR_AES_256_GCM}) {
    TestStorage storage;
    {
      TestArchive ar(storage);
      ASSERT_EQ(archive_set_compr_lvl(ar, AR_COMPR_NONE), 0);
      Encrypt(ar, alg);
      for (const char* user : {"bob", "", "gone"}) {
        ASSERT_EQ(archive_encr_set_passwd(ar, user, "first"), 0);
      }
      BackUp(ar, kSecrets);
      ASSERT_EQ(archive_commit(ar), 0);
      ASSERT_EQ(archive_encr_set_passwd(ar, "bob", "bob's"), 0);
      ASSERT_EQ(archive_encr_rm_user(ar, "gone"), 0);
    }
    const std::string file = TestSupport::ReadFile(storage.Path(TestArchive::kName));
    for (const char* text : {"secret", "of the text", "ann's"}) {
      EXPECT_EQ(file.find(text), std::string::npos) << text;
    }

    // The page cache still holds all that the writer has written.
    TestArchive ar = Reader(storage);
    EXPECT_EQ(archive_encr_get_alg(ar), alg);
    EXPECT_THAT(Users(ar), ElementsAre("", "ann", "bob"));
    EXPECT_EQ(archive_encr_has_user(ar, "bob"), 1);
    EXPECT_EQ(archive_encr_has_user(ar, "gone"), 0);
    EXPECT_EQ(archive_encr_use_passwd(ar, "gone", "first", true), AR_ERR_NOT_FOUND);
    EXPECT_EQ(archive_encr_use_passwd(ar, "bob", "first", true), AR_ERR_PASSWORD_REQUIRED);
    EXPECT_FALSE(archive_encr_is_initialized(ar));
    EXPECT_EQ(TryToRead(ar), AR_ERR_PASSWORD_REQUIRED);

    EXPECT_EQ(archive_encr_use_passwd(ar, "bob", "bob's", true), 0);
    EXPECT_EQ(archive_encr_use_passwd(ar, "ann", "wrong", true), AR_ERR_PASSWORD_REQUIRED);
    EXPECT_EQ(Shown(ar), kSecrets);
  }
}

CO_TEST(Encryption, AnUnverifiedPasswordIsTriedOnceWhenAKeyIsNeeded) {
  TestStorage storage;
  {
    TestArchive ar(storage);
    Encrypt(ar);
    BackUp(ar, kSecrets);
  }
  TestArchive ar(storage, AR_MODE_APPEND);
  EXPECT_EQ(archive_encr_use_passwd(ar, "ann", "ann's", true), AR_ERR_INVALID_PARAMS);
  EXPECT_EQ(archive_encr_use_passwd(ar, "ann", "wrong", false), 0);
  EXPECT_EQ(TryToRead(ar), AR_ERR_INVALID_PARAMS) << "there is no engine";

  archive_encr_set_engine(ar, get_openssl_engine());
  EXPECT_TRUE(archive_encr_is_initialized(ar));
  EXPECT_EQ(archive_slice_create(ar, AR_SLICE_FULL), AR_ERR_PASSWORD_REQUIRED);
  EXPECT_FALSE(archive_encr_is_initialized(ar));

  EXPECT_EQ(archive_encr_use_passwd(ar, "ann", "ann's", false), 0);
  const kiv_co_ref other = spawn([&] { EXPECT_EQ(TryToRead(ar), 0); });
  EXPECT_EQ(TryToRead(ar), 0);
  kiv_co_join(other);
}

CO_TEST(Encryption, RefusesWhatCannotBeDone) {
  TestStorage storage;
  {
    TestArchive ar(storage);
    EXPECT_EQ(archive_encr_set_alg(ar, AR_ENCR_AES_128_GCM), AR_ERR_INVALID_PARAMS);
    archive_encr_set_engine(ar, get_openssl_engine());
    EXPECT_EQ(archive_encr_set_passwd(ar, "ann", ""), AR_ERR_INVALID_PARAMS);
    EXPECT_EQ(archive_encr_use_pub_keys(ar, ""), AR_ERR_INVALID_PARAMS);
    EXPECT_EQ(archive_encr_set_alg(ar, 9), AR_ERR_INTERNAL);
    EXPECT_EQ(archive_encr_get_alg(ar), AR_ENCR_NONE);

    Encrypt(ar, AR_ENCR_AES_128_GCM);
    EXPECT_EQ(archive_encr_set_alg(ar, AR_ENCR_AES_128_GCM), 0);
    EXPECT_EQ(archive_encr_set_alg(ar, AR_ENCR_AES_256_CBC), AR_ERR_INVALID_PARAMS);
    EXPECT_EQ(archive_encr_set_pub_keys(ar, " \n"), AR_ERR_INVALID_PARAMS);
    EXPECT_EQ(archive_encr_set_passwd(ar, std::string(40'000, 'x').c_str(), ""),
              AR_ERR_INVALID_PARAMS);
    EXPECT_EQ(archive_encr_set_passwd(ar, "bob", nullptr), AR_ERR_INVALID_PARAMS);
    EXPECT_EQ(archive_encr_use_passwd(ar, "ann", nullptr, false), AR_ERR_INVALID_PARAMS);
    EXPECT_EQ(archive_encr_set_passwd(ar, nullptr, "bob's"), AR_ERR_INVALID_PARAMS);
    EXPECT_EQ(archive_encr_use_passwd(ar, nullptr, "ann's", true), AR_ERR_INVALID_PARAMS);
    EXPECT_EQ(archive_encr_has_user(ar, nullptr), AR_ERR_INVALID_PARAMS);
    EXPECT_EQ(archive_encr_rm_user(ar, nullptr), AR_ERR_INVALID_PARAMS);
    EXPECT_THAT(Users(ar), ElementsAre("ann"));
  }
  TestArchive ar = Reader(storage);
  EXPECT_EQ(archive_encr_set_passwd(ar, "bob", ""), AR_ERR_READ_ONLY);
  EXPECT_EQ(archive_encr_rm_user(ar, "ann"), AR_ERR_READ_ONLY);
  EXPECT_EQ(archive_encr_use_pub_keys(ar, ""), AR_ERR_READ_ONLY);
}

CO_TEST(Encryption, APrivateKeyOpensWhatWasStoredForItsPublicKey) {
  const KeyPair first, second, stranger;
  TestStorage storage;
  {
    TestArchive ar(storage);
    Encrypt(ar);
    const std::string list = first.public_pem + second.private_pem + "\n\n";
    EXPECT_EQ(archive_encr_set_pub_keys(ar, (list + stranger.public_pem.substr(0, 99)).c_str()),
              AR_ERR_INVALID_PARAMS);
    EXPECT_THAT(Users(ar), ElementsAre("ann"));
    BackUp(ar, kSecrets);
  }
  const std::string locked = KeyPair::Convert(second.private_pem, "-aes128 -passout pass:phrase");
  for (const std::string& pem : {first.private_pem, locked}) {
    TestArchive ar = Reader(storage);
    EXPECT_EQ(archive_encr_use_priv_key(ar, stranger.private_pem.c_str(), nullptr),
              AR_ERR_NOT_FOUND);
    EXPECT_EQ(archive_encr_use_priv_key(ar, pem.c_str(), "phrase"), 0);
    EXPECT_EQ(Shown(ar), kSecrets);
    EXPECT_EQ(archive_encr_use_priv_key(ar, pem.c_str(), "phrase"), AR_ERR_INVALID_PARAMS);
  }
}

CO_TEST(Encryption, ARotatedKeyOpensOnlyForThePublicKeysThatGotIt) {
  const KeyPair first, second, left_out, stranger;
  const Contents later = {{"secret name", Text(100'000, 2)}};
  TestStorage storage;
  {
    TestArchive ar(storage);
    Encrypt(ar);
    const std::string all = first.public_pem + second.public_pem + left_out.public_pem;
    ASSERT_EQ(archive_encr_set_pub_keys(ar, all.c_str()), 0);
    BackUp(ar, kSecrets);
    EXPECT_EQ(archive_encr_use_pub_keys(ar, stranger.public_pem.c_str()), AR_ERR_PASSWORD_REQUIRED);
    const kiv_co_ref other =
        spawn([&] { EXPECT_EQ(archive_encr_use_pub_keys(ar, second.public_pem.c_str()), 0); });
    EXPECT_EQ(archive_encr_use_pub_keys(ar, first.public_pem.c_str()), 0);
    kiv_co_join(other);
    BackUp(ar, later);
  }
  for (const KeyPair* pair : {&first, &second, &left_out}) {
    EmptyPageCache();
    TestArchive ar = Reader(storage);
    ASSERT_EQ(archive_encr_use_priv_key(ar, pair->private_pem.c_str(), nullptr), 0);
    EXPECT_EQ(Shown(ar, 1), kSecrets);
    EXPECT_EQ(TryToRead(ar, 2), pair == &left_out ? AR_ERR_PASSWORD_REQUIRED : 0);
  }

  // What one archive object has decrypted into the shared cache, another does not get from there.
  TestArchive with_key = Reader(storage);
  ASSERT_EQ(archive_encr_use_priv_key(with_key, first.private_pem.c_str(), nullptr), 0);
  EXPECT_EQ(Shown(with_key, 2), later);
  TestArchive with_password = Reader(storage);
  ASSERT_EQ(archive_encr_use_passwd(with_password, "ann", "ann's", true), 0);
  EXPECT_EQ(TryToRead(with_password, 1), 0);
  EXPECT_EQ(TryToRead(with_password, 2), AR_ERR_PASSWORD_REQUIRED);
}

CO_TEST(Encryption, AKeyThatCouldNotBeStoredEncryptsNothing) {
  const KeyPair pair;
  ar_encr_engine engine = *get_openssl_engine();
  TestStorage storage;
  {
    TestArchive ar(storage);
    Encrypt(ar);
    ASSERT_EQ(archive_encr_set_pub_keys(ar, pair.public_pem.c_str()), 0);
    engine.wrap_key_pkey = [](auto...) -> int { return AR_ERR_INTERNAL; };
    archive_encr_set_engine(ar, &engine);
    ASSERT_EQ(archive_encr_use_passwd(ar, "ann", "ann's", true), 0);
    EXPECT_EQ(archive_encr_use_pub_keys(ar, pair.public_pem.c_str()), AR_ERR_INTERNAL);
    BackUp(ar, kSecrets);
  }
  TestArchive ar = Reader(storage);
  ASSERT_EQ(archive_encr_use_passwd(ar, "ann", "ann's", true), 0);
  EXPECT_EQ(Shown(ar), kSecrets);
}

CO_TEST(Encryption, NothingIsCommittedWhileNobodyHasTheKey) {
  const Contents plain = {{"plain", "text"}};
  ar_encr_engine broken = *get_openssl_engine();
  broken.wrap_key = [](auto...) -> int { return AR_ERR_INTERNAL; };
  TestStorage storage;
  TestArchive ar(storage);
  BackUp(ar, plain);
  ASSERT_EQ(archive_commit(ar), 0);
  archive_encr_set_engine(ar, &broken);
  ASSERT_EQ(archive_encr_set_alg(ar, AR_ENCR_AES_256_GCM), 0);
  EXPECT_EQ(archive_encr_set_passwd(ar, "ann", "ann's"), AR_ERR_INTERNAL);
  EXPECT_EQ(archive_slice_create(ar, AR_SLICE_INCREMENTAL), AR_ERR_PASSWORD_REQUIRED);
  EXPECT_EQ(ar.Close(), AR_ERR_PASSWORD_REQUIRED);

  ar.Reopen(AR_MODE_APPEND);
  EXPECT_EQ(Shown(ar), plain);
  const uint64_t commit_seq = archive_get_commit_seq(ar);
  archive_encr_set_engine(ar, get_openssl_engine());
  ASSERT_EQ(archive_encr_set_alg(ar, AR_ENCR_AES_256_GCM), 0);
  archive_set_autocommit_params(ar, 4096, 1, 0);
  WriteRawPages(ar, 1);
  kiv_co_sleep(20);
  EXPECT_EQ(archive_commit(ar), AR_ERR_PASSWORD_REQUIRED);
  EXPECT_EQ(archive_get_write_error(ar), 0);
  ASSERT_EQ(archive_encr_set_passwd(ar, "ann", "ann's"), 0);
  for (int waited = 0; waited < 30'000 && archive_get_commit_seq(ar) == commit_seq; ++waited) {
    kiv_co_sleep(1);
  }
  EXPECT_EQ(archive_get_commit_seq(ar), commit_seq + 1);
  ar.Abandon();

  ar.Reopen(AR_MODE_APPEND);
  archive_encr_set_engine(ar, get_openssl_engine());
  ASSERT_EQ(archive_encr_use_passwd(ar, "ann", "ann's", true), 0);
  EXPECT_EQ(Shown(ar), plain);
  ASSERT_EQ(archive_encr_rm_user(ar, "ann"), 0);
  EXPECT_EQ(archive_commit(ar), AR_ERR_PASSWORD_REQUIRED);
  ASSERT_EQ(archive_encr_set_passwd(ar, "bob", "bob's"), 0);
}

CO_TEST(Encryption, ACopiedSetUpOpensWithTheSourcesPasswords) {
  TestStorage source_storage, storage, late_storage;
  TestArchive source(source_storage);
  {
    TestArchive ar(storage);
    EXPECT_EQ(archive_copy_encr_setup(ar, source), 0);
    EXPECT_EQ(archive_encr_get_alg(ar), AR_ENCR_NONE);
    Encrypt(source);
    ASSERT_EQ(archive_copy_encr_setup(ar, source), 0);
    EXPECT_EQ(archive_copy_encr_setup(ar, source), AR_ERR_INVALID_PARAMS);
    EXPECT_EQ(archive_slice_create(ar, AR_SLICE_FULL), AR_ERR_PASSWORD_REQUIRED);
    archive_encr_set_engine(ar, get_openssl_engine());
    ASSERT_EQ(archive_encr_use_passwd(ar, "ann", "ann's", true), 0);
    BackUp(ar, kSecrets);
  }
  TestArchive ar = Reader(storage);
  EXPECT_EQ(TryToRead(ar), AR_ERR_PASSWORD_REQUIRED);
  ASSERT_EQ(archive_encr_use_passwd(ar, "ann", "ann's", true), 0);
  EXPECT_EQ(Shown(ar), kSecrets);

  TestArchive late(late_storage);
  ASSERT_EQ(archive_commit(late), 0);
  EXPECT_EQ(archive_copy_encr_setup(late, source), AR_ERR_INVALID_PARAMS);
}

// Whoever can write to the storage can store a key of his own for a public key that he has seen.
struct Planted {
  static inline std::vector<uint8_t> key;  // Wrapped under the intruder's password.
  static inline std::string seen;          // What was encrypted under it.

  static const ar_encr_engine* IntrudersEngine() {
    static ar_encr_engine engine = *get_openssl_engine();
    engine.generate_key = [](uint32_t ar_id, ar_encr_key** made, uint8_t alg) {
      const int result = get_openssl_engine()->generate_key(ar_id, made, alg);
      return result < 0 ? result : get_openssl_engine()->wrap_key(ar_id, *made, &key, "intruder's");
    };
    return &engine;
  }

  static const ar_encr_engine* OwnersEngine() {
    static ar_encr_engine engine = *get_openssl_engine();
    engine.encrypt = [](uint32_t ar_id, ar_encr_key* used, void* to, const void* from,
                        uint32_t size) {
      const ar_encr_engine& openssl = *get_openssl_engine();
      ar_encr_key* planted = nullptr;
      EXPECT_GE(openssl.unwrap_key(ar_id, &planted, key, "intruder's"), 0);
      if (openssl.keys_equal(used, planted)) seen.append(static_cast<const char*>(from), size);
      openssl.free_key(planted);
      return openssl.encrypt(ar_id, used, to, from, size);
    };
    return &engine;
  }
};

CO_TEST(Encryption, ANewKeyKeepsContentsFromWhoeverHasPlantedOne) {
  const KeyPair pair;
  const Contents later = {{"later name", Text(100'000, 2)}};
  for (const bool replaced : {false, true}) {
    for (const bool rotate : {false, true}) {
      SCOPED_TRACE(replaced ? "the whole archive is the intruder's" : "one key is");
      TestStorage storage;
      if (!replaced) {
        TestArchive ar(storage);
        Encrypt(ar);
        ASSERT_EQ(archive_encr_set_pub_keys(ar, pair.public_pem.c_str()), 0);
        BackUp(ar, kSecrets);
      }
      {
        TestArchive ar(storage);
        archive_encr_set_engine(ar, Planted::IntrudersEngine());
        if (replaced) {
          ASSERT_EQ(archive_encr_set_alg(ar, AR_ENCR_AES_256_GCM), 0);
          ASSERT_EQ(archive_encr_set_pub_keys(ar, pair.public_pem.c_str()), 0);
        } else {
          ASSERT_EQ(archive_encr_use_pub_keys(ar, pair.public_pem.c_str()), 0);
        }
        ASSERT_EQ(archive_commit(ar), 0);
      }
      Planted::seen.clear();
      {
        TestArchive ar(storage, AR_MODE_APPEND);
        ASSERT_EQ(archive_set_compr_lvl(ar, AR_COMPR_NONE), 0);
        archive_encr_set_engine(ar, Planted::OwnersEngine());
        ASSERT_EQ(archive_encr_use_priv_key(ar, pair.private_pem.c_str(), nullptr), 0);
        if (rotate) {
          ASSERT_EQ(archive_encr_use_pub_keys(ar, pair.public_pem.c_str()), 0);
        }
        BackUp(ar, later);
      }
      EXPECT_EQ(Planted::seen.find("of the text") == std::string::npos, rotate);
      EXPECT_EQ(Planted::seen.find("later name") == std::string::npos, !replaced);

      EmptyPageCache();
      TestArchive ar = Reader(storage);
      ASSERT_EQ(archive_encr_use_priv_key(ar, pair.private_pem.c_str(), nullptr), 0);
      EXPECT_EQ(Shown(ar), later);
    }
  }
}

}  // namespace
