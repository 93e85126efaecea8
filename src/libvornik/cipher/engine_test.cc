#include <gmock/gmock.h>
#include <openssl/err.h>

#include <algorithm>
#include <array>
#include <memory>
#include <set>
#include <thread>

#include "libkiv_io/format.h"
#include "libkiv_io/log.h"
#include "libvornik/base/hex.h"
#include "libvornik/cipher_engine.h"
#include "libvornik/error.h"
#include "tests/support/command.h"
#include "tests/support/temp_dir.h"

namespace {

using bytes = std::vector<uint8_t>;
using key_ptr = std::unique_ptr<ar_encr_key, void (*)(ar_encr_key*)>;
using pkey_ptr = std::unique_ptr<ar_encr_pkey, void (*)(ar_encr_pkey*)>;

const ar_encr_engine& engine = *get_openssl_engine();

constexpr char kNeedsGost[] = "needs OpenSSL's GOST engine, which not every Debian has";

bytes text_of(std::size_t size) {
  bytes text(size);
  for (std::size_t i = 0; i < size; ++i) text[i] = i * 131 + i / 251;
  return text;
}

bytes part(const bytes& whole, std::size_t from, std::size_t to) {
  return {whole.begin() + from, whole.begin() + to};
}

std::string hex(const bytes& data) { return hex_encode(data); }

key_ptr generate(uint8_t alg) {
  ar_encr_key* key = nullptr;
  EXPECT_EQ(engine.generate_key(1, &key, alg), 0);
  return {key, engine.free_key};
}

// The buffers are as small as the interface allows, for the sanitizers.
bytes encrypt(ar_encr_key* key, const bytes& text) {
  bytes payload(text.size() + engine.get_overhead(key));
  payload.resize(std::max(0, engine.encrypt(1, key, payload.data(), text.data(), text.size())));
  return payload;
}

int decrypt(const ar_encr_key* key, const bytes& payload, bytes& text) {
  text = bytes(payload.size());
  const int result = engine.decrypt(1, key, text.data(), payload.data(), payload.size());
  text.resize(std::max(0, result));
  return result;
}

class Cipher : public testing::Test {
 protected:
  Cipher() { archive_set_pbkdf2_iter_log2(10); }
  ~Cipher() override {
    archive_set_pbkdf2_iter_log2(18);
    EXPECT_EQ(ERR_peek_error(), 0u);
  }

  // Runs a command in the test's folder, where the file `in` holds `input`; gives its output.
  bytes run(const std::string& command, const bytes& input = {}) {
    TestSupport::WriteFile(dir_ / "in", std::string(input.begin(), input.end()));
    const auto result =
        TestSupport::RunCommand("cd " + TestSupport::ShellQuote(dir_.Path()) + " && " + command);
    EXPECT_EQ(result.status, 0) << command;
    return {result.output.begin(), result.output.end()};
  }

  std::string run_for_text(const std::string& command) {
    const bytes output = run(command);
    return {output.begin(), output.end()};
  }

  // Makes NAME.pem and NAME.pub, and gives the private key.
  pkey_ptr make_rsa(const std::string& name) {
    run(
        kiv_format("openssl genrsa -out %1$s.pem 1024 && openssl pkey -in %1$s.pem -pubout "
                   "-out %1$s.pub",
                   name.c_str()));
    return load(file(name + ".pem"), true);
  }

  std::string file(const std::string& name) { return TestSupport::ReadFile(dir_ / name); }

  static pkey_ptr load(const std::string& pem, bool is_private, const char* passphrase = nullptr) {
    ar_encr_pkey* pkey = nullptr;
    const char* position = pem.c_str();
    const int result = engine.load_pkey(1, &pkey, &position, is_private, passphrase);
    EXPECT_EQ(result, pkey != nullptr ? 0 : AR_ERR_INVALID_PARAMS);
    return {pkey, engine.free_pkey};
  }

  static bytes fingerprint(ar_encr_pkey* pkey) {
    bytes id(32);
    EXPECT_EQ(engine.get_pkey_id(1, pkey, id), 32);
    return id;
  }

  // The bytes of a key, as the `openssl` program finds them in a password record.
  bytes reveal(const ar_encr_key* key) {
    bytes record;
    EXPECT_GT(engine.wrap_key(1, key, &record, "sesame"), 20);
    const bytes derived =
        run(kiv_format("openssl kdf -binary -keylen 32 -kdfopt digest:SHA256 -kdfopt pass:sesame "
                       "-kdfopt hexsalt:%s -kdfopt iter:%d PBKDF2",
                       hex(part(record, 4, 20)).c_str(), 1 << record[2]));
    return run("openssl enc -d -aes-256-cbc -in in -K " + hex(derived) + " -iv " + hex(bytes(16)),
               part(record, 20, record.size()));
  }

  // A key of the given bytes, from a record that the `openssl` program has wrapped.
  key_ptr import_key(uint8_t alg, const bytes& raw) {
    const pkey_ptr rsa = make_rsa("import");
    bytes record =
        run("openssl pkeyutl -encrypt -pubin -inkey import.pub -in in "
            "-pkeyopt rsa_padding_mode:oaep",
            raw);
    record.insert(record.begin(), {2, alg, 0, 0});
    ar_encr_key* key = nullptr;
    EXPECT_EQ(engine.unwrap_key_pkey(1, &key, record, rsa.get()), 0);
    return {key, engine.free_key};
  }

  static bool lacks_gost() { return TestSupport::RunCommand("openssl engine gost").status != 0; }

  TestSupport::TempDir dir_;
};

TEST_F(Cipher, EveryAlgorithmRoundTripsWithItsStatedSizes) {
  const struct {
    uint8_t alg;
    const char* name;
    bool gcm;
    int record_size;
  } cases[] = {{1, "aes-128-cbc", false, 52}, {2, "aes-192-cbc", false, 52},
               {3, "aes-256-cbc", false, 68}, {5, "aes-128-gcm", true, 52},
               {6, "aes-192-gcm", true, 52},  {7, "aes-256-gcm", true, 68},
               {4, "gost2015", false, 68}};
  for (const auto& [alg, name, gcm, record_size] : cases) {
    if (alg == AR_ENCR_GOST2015 && lacks_gost()) GTEST_SKIP() << kNeedsGost;
    SCOPED_TRACE(name);
    EXPECT_STREQ(archive_encr_alg_get_str(alg), name);
    EXPECT_EQ(archive_encr_alg_from_str(name), alg);
    const key_ptr key = generate(alg);
    ASSERT_NE(key, nullptr);
    EXPECT_FALSE(engine.keys_equal(key.get(), generate(alg).get()));
    EXPECT_EQ(engine.get_overhead(key.get()), 32);

    bytes record;
    ASSERT_EQ(engine.wrap_key(1, key.get(), &record, ""), record_size);
    EXPECT_EQ(part(record, 0, 4), (bytes{1, alg, 10, 0}));
    ar_encr_key* unwrapped = nullptr;
    ASSERT_EQ(engine.unwrap_key(1, &unwrapped, record, ""), 0);
    const key_ptr twin(unwrapped, engine.free_key);
    EXPECT_TRUE(engine.keys_equal(key.get(), twin.get()));

    for (const std::size_t size : {1, 15, 16, 17, 4096, 1 << 20}) {
      const bytes text = text_of(size);
      const bytes payload = encrypt(key.get(), text);
      EXPECT_EQ(payload.size(), gcm ? size + 32 : size / 16 * 16 + 32);
      EXPECT_TRUE(payload != encrypt(twin.get(), text));
      bytes back;
      EXPECT_EQ(decrypt(twin.get(), payload, back), size);
      EXPECT_TRUE(back == text);
    }
  }
}

TEST_F(Cipher, OtherNumbersAndNamesAreNoAlgorithms) {
  for (const uint8_t alg : {0, 8, 255}) {
    ar_encr_key* key = nullptr;
    EXPECT_EQ(engine.generate_key(1, &key, alg), AR_ERR_INTERNAL);
  }
  EXPECT_STREQ(archive_encr_alg_get_str(0), "none");
  EXPECT_EQ(archive_encr_alg_get_str(8), nullptr);
  EXPECT_EQ(archive_encr_alg_from_str("AES-128-CBC"), 255);
  EXPECT_EQ(archive_encr_alg_from_str("gost"), 255);
}

TEST_F(Cipher, OtherProgramsDecryptOurPayloads) {
  const bytes text = text_of(1000);
  const key_ptr cbc = generate(AR_ENCR_AES_192_CBC);
  const std::string cbc_key = hex(reveal(cbc.get()));
  const bytes payload = encrypt(cbc.get(), text);
  EXPECT_EQ(
      run("openssl enc -d -aes-192-cbc -in in -K " + cbc_key + " -iv " + hex(part(payload, 0, 16)),
          part(payload, 16, payload.size())),
      text);

  const key_ptr gcm = generate(AR_ENCR_AES_256_GCM);
  const std::string script = R"(
import sys
from cryptography.hazmat.primitives.ciphers.aead import AESGCM
p = open("in", "rb").read()
sys.stdout.buffer.write(AESGCM(bytes.fromhex(sys.argv[1])).decrypt(p[:16], p[32:] + p[16:32], None))
)";
  const std::string gcm_key = hex(reveal(gcm.get()));
  EXPECT_EQ(run("/usr/bin/python3 -c " + TestSupport::ShellQuote(script) + " " + gcm_key,
                encrypt(gcm.get(), text)),
            text);
}

TEST_F(Cipher, RsaRecordsAndFingerprintsAreThoseOfTheOpensslProgram) {
  const pkey_ptr private_key = make_rsa("a");
  const pkey_ptr public_key = load(file("a.pub"), false);
  const bytes id = run("openssl pkey -in a.pem -pubout -outform DER | openssl sha256 -binary");
  EXPECT_EQ(fingerprint(private_key.get()), id);
  EXPECT_EQ(fingerprint(public_key.get()), id);
  bytes too_small(31);
  EXPECT_EQ(engine.get_pkey_id(1, public_key.get(), too_small), AR_ERR_INVALID_PARAMS);

  const key_ptr key = generate(AR_ENCR_AES_256_GCM);
  bytes record;
  ASSERT_EQ(engine.wrap_key_pkey(1, key.get(), &record, public_key.get()), 4 + 128);
  EXPECT_EQ(part(record, 0, 4), (bytes{2, 7, 0, 0}));
  const bytes raw =
      run("openssl pkeyutl -decrypt -inkey a.pem -in in -pkeyopt rsa_padding_mode:oaep",
          part(record, 4, record.size()));
  EXPECT_EQ(raw, reveal(key.get()));
  EXPECT_TRUE(engine.keys_equal(import_key(AR_ENCR_AES_256_GCM, raw).get(), key.get()));
  EXPECT_FALSE(engine.keys_equal(import_key(AR_ENCR_AES_256_CBC, raw).get(), key.get()));
}

TEST_F(Cipher, GostGivesTheVectorOfRfc7801) {
  if (lacks_gost()) GTEST_SKIP() << kNeedsGost;
  const auto from_hex = [&](const std::string& digits) {
    return run("printf " + digits + " | basenc -d --base16");
  };
  const key_ptr key =
      import_key(AR_ENCR_GOST2015,
                 from_hex("8899AABBCCDDEEFF0011223344556677FEDCBA98765432100123456789ABCDEF"));
  ASSERT_NE(key, nullptr);
  // Under this IV the vector's block decrypts to a whole payload: 15 zeros and their padding.
  bytes payload = from_hex("1122334455667700FFEEDDCCBBAA99887F679D90BEBC24305A468D42B9D4EDCD");
  payload[15] ^= 1;
  bytes text;
  EXPECT_EQ(decrypt(key.get(), payload, text), 15);
  EXPECT_EQ(text, bytes(15));
}

TEST_F(Cipher, WithoutTheGostEngineOnlyThatAlgorithmFails) {
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // A process that has not loaded it yet.
  const auto without_engine = [] {
    setenv("OPENSSL_ENGINES", "/nonexistent", 1);
    kiv_set_log_handler([](int, std::string_view line) { std::cerr << line << '\n'; });
    ar_encr_key* key = nullptr;
    return engine.generate_key(3, &key, AR_ENCR_GOST2015) == AR_ERR_INTERNAL &&
           generate(AR_ENCR_AES_128_CBC) != nullptr && ERR_peek_error() == 0;
  };
  EXPECT_EXIT((dir_.~TempDir(), _exit(without_engine() ? 0 : 1)), testing::ExitedWithCode(0),
              "ar#3: get_cipher_by_name: Failed to load gost engine");
}

TEST_F(Cipher, DamagedPayloadsAreCorrupted) {
  const key_ptr gcm = generate(AR_ENCR_AES_128_GCM);
  const bytes payload = encrypt(gcm.get(), text_of(20));
  bytes text;
  for (std::size_t at = 0; at < payload.size(); ++at) {
    bytes changed = payload;
    changed[at] ^= 0x10;
    EXPECT_EQ(decrypt(gcm.get(), changed, text), AR_ERR_CORRUPTED) << at;
    EXPECT_EQ(decrypt(gcm.get(), part(payload, 0, at), text), AR_ERR_CORRUPTED) << at;
  }
  for (const uint8_t alg : {AR_ENCR_AES_128_CBC, AR_ENCR_GOST2015}) {
    if (alg == AR_ENCR_GOST2015 && lacks_gost()) GTEST_SKIP() << kNeedsGost;
    const key_ptr cbc = generate(alg);
    const bytes whole = encrypt(cbc.get(), text_of(5));
    for (std::size_t size = 0; size < whole.size(); ++size) {
      EXPECT_EQ(decrypt(cbc.get(), part(whole, 0, size), text), AR_ERR_CORRUPTED) << size;
    }
  }
}

TEST_F(Cipher, PasswordRecordsOpenOnlyWholeAndWithTheirPassword) {
  bytes record;
  ASSERT_EQ(engine.wrap_key(1, generate(AR_ENCR_AES_256_CBC).get(), &record, "right"), 68);
  ar_encr_key* key = nullptr;
  EXPECT_EQ(engine.unwrap_key(1, &key, record, "wrong"), AR_ERR_PASSWORD_REQUIRED);
  for (std::size_t size = 0; size < record.size(); ++size) {
    EXPECT_EQ(engine.unwrap_key(1, &key, part(record, 0, size), "right"),
              size < 20 ? AR_ERR_CORRUPTED : AR_ERR_PASSWORD_REQUIRED);
  }
  const std::array<int, 3> changes[] = {{0, 2, AR_ERR_INTERNAL},
                                        {1, 0, AR_ERR_INTERNAL},
                                        {1, AR_ENCR_AES_128_CBC, AR_ERR_PASSWORD_REQUIRED},
                                        {2, 9, AR_ERR_CORRUPTED},
                                        {2, 25, AR_ERR_CORRUPTED}};
  for (const auto& [at, value, error] : changes) {
    bytes changed = record;
    changed[at] = value;
    EXPECT_EQ(engine.unwrap_key(1, &key, changed, "right"), error) << at;
  }
  EXPECT_EQ(key, nullptr);

  archive_set_pbkdf2_iter_log2(11);  // The record's own number of rounds counts.
  EXPECT_EQ(engine.unwrap_key(1, &key, record, "right"), 0);
  engine.free_key(key);
}

TEST_F(Cipher, RsaRecordsOpenOnlyWholeAndWithTheirPrivateKey) {
  const pkey_ptr owner = make_rsa("owner");
  bytes record;
  ASSERT_GT(engine.wrap_key_pkey(1, generate(AR_ENCR_AES_256_GCM).get(), &record, owner.get()), 0);
  ar_encr_key* key = nullptr;
  EXPECT_EQ(engine.unwrap_key_pkey(1, &key, record, make_rsa("stranger").get()),
            AR_ERR_PASSWORD_REQUIRED);
  for (std::size_t size = 0; size < record.size(); ++size) {
    EXPECT_EQ(engine.unwrap_key_pkey(1, &key, part(record, 0, size), owner.get()),
              size < 4 ? AR_ERR_CORRUPTED : AR_ERR_PASSWORD_REQUIRED);
  }
  record[1] = AR_ENCR_AES_128_GCM;
  EXPECT_EQ(engine.unwrap_key_pkey(1, &key, record, owner.get()), AR_ERR_PASSWORD_REQUIRED);
  EXPECT_EQ(key, nullptr);
}

TEST_F(Cipher, AListOfPemKeysIsReadBlockByBlock) {
  const bytes a = fingerprint(make_rsa("a").get());
  const bytes b = fingerprint(make_rsa("b").get());
  const std::string list = file("a.pub") + "\n" + file("b.pub");
  const char* position = list.c_str();
  ar_encr_pkey* pkey = nullptr;
  for (const bytes& expected : {a, b}) {
    ASSERT_EQ(engine.load_pkey(1, &pkey, &position, false, nullptr), 0);
    EXPECT_EQ(fingerprint(pkey_ptr(pkey, engine.free_pkey).get()), expected);
  }
  EXPECT_STREQ(position, "");
  EXPECT_EQ(engine.load_pkey(1, &pkey, &position, false, nullptr), AR_ERR_INVALID_PARAMS);

  // A key that is private or damaged is not passed over for the next one.
  if (const pkey_ptr first = load(file("a.pem") + file("b.pub"), false)) {
    EXPECT_EQ(fingerprint(first.get()), a);
  }
  EXPECT_EQ(load(file("a.pub").erase(40, 64) + file("b.pub"), false), nullptr);
  EXPECT_EQ(fingerprint(load(file("a.pub") + file("b.pem"), true).get()), b);
}

TEST_F(Cipher, AnEncryptedPrivateKeyNeedsItsPassphrase) {
  const bytes id = fingerprint(make_rsa("a").get());
  for (const std::string form : {"", "-traditional"}) {
    const std::string pem =
        run_for_text("openssl pkey -in a.pem -aes256 -passout pass:word " + form);
    EXPECT_EQ(load(pem, true), nullptr);
    EXPECT_EQ(load(pem, false), nullptr);
    EXPECT_EQ(load(pem, true, "other"), nullptr);
    EXPECT_EQ(fingerprint(load(pem, true, "word").get()), id);
  }
}

// Runs the test above on a terminal of its own, where nobody types.
TEST_F(Cipher, NobodyIsAskedForAPassphrase) {
  const std::string script = R"(
import os, pty, signal, sys
pid, terminal = pty.fork()
if pid == 0:
    os.execv(sys.argv[1], [sys.argv[1], "--gtest_filter=Cipher.AnEncryptedPrivateKeyNeeds*"])
signal.alarm(100)
try:
    while output := os.read(terminal, 4096):
        sys.stdout.buffer.write(output)
        if b"pass phrase" in output:
            os.kill(pid, signal.SIGKILL)
except OSError:
    pass
)";
  const std::string screen =
      run_for_text("python3 -c " + TestSupport::ShellQuote(script) + " " +
                   TestSupport::ShellQuote(TestSupport::ProgramPath("vornik_test")));
  EXPECT_THAT(screen, testing::HasSubstr("1 test."));
  EXPECT_THAT(screen, testing::Not(testing::ContainsRegex("pass phrase|FAILED")));
}

TEST_F(Cipher, ThreadsThatShareAGcmKeyNeverRepeatANonce) {
  constexpr std::size_t EACH = 5000;
  const key_ptr key = generate(AR_ENCR_AES_256_GCM);
  std::array<std::vector<bytes>, 8> nonces;
  {
    std::vector<std::jthread> threads;
    for (auto& mine : nonces) {
      threads.emplace_back([&key, mine = &mine] {
        while (mine->size() < EACH) mine->push_back(part(encrypt(key.get(), {1}), 0, 16));
      });
    }
  }
  std::set<bytes> distinct;
  for (const auto& some : nonces) distinct.insert(some.begin(), some.end());
  EXPECT_EQ(distinct.size(), nonces.size() * EACH);

  const bytes first = encrypt(key.get(), {1});
  const bytes second = encrypt(key.get(), {1});
  EXPECT_EQ(second[0], static_cast<uint8_t>(first[0] + 1));
  EXPECT_EQ(part(second, 8, 16), part(first, 8, 16));
}

}  // namespace
