// Encrypting an archive, and opening an encrypted one.
//
// Names and data are encrypted under data keys, which the archive stores wrapped under the password
// of each user and under each public key that may read it. Key 1 is made with the algorithm. After
// every open, install an engine (cipher_engine.h) and give a password or a private key; until then
// whatever needs a key fails with AR_ERR_PASSWORD_REQUIRED.
//
// All functions run in a coroutine of the archive's process and, but for `archive_encr_set_engine`,
// on an opened archive. They give 0 or an archive code: AR_ERR_READ_ONLY for a change to an archive
// that is only read, AR_ERR_INVALID_PARAMS without the algorithm or the engine that they need.
#pragma once

#include <cstdint>
#include <string>

#include "libvornik/cipher_engine.h"
#include "platform/export.h"

struct archive;

// Forgets the keys that were opened through the engine before. Accepts null.
TRELVIK_EXPORT void archive_encr_set_engine(archive* ar, const ar_encr_engine* engine);

// Makes key 1 and encrypts all that is written from now on; the algorithm never changes again. The
// key is stored only by a password or a public key. While there is none, a commit, and whatever
// begins with one, is AR_ERR_PASSWORD_REQUIRED and changes nothing; the automatic one waits.
TRELVIK_EXPORT int archive_encr_set_alg(archive* ar, uint8_t alg);
TRELVIK_EXPORT uint8_t archive_encr_get_alg(archive* ar);
// Whether a key is open, or a password waits to be tried.
TRELVIK_EXPORT bool archive_encr_is_initialized(archive* ar);

// Below, a null in place of a user or password is AR_ERR_INVALID_PARAMS; an empty text is one.

// Adds a user, or changes the password of one. Needs key 1.
TRELVIK_EXPORT int archive_encr_set_passwd(archive* ar, const char* user, const char* password);
// Opens key 1: AR_ERR_NOT_FOUND for an unknown user, AR_ERR_PASSWORD_REQUIRED for a wrong password.
// Without `verify` the password is tried only when the key is first needed, and only that once.
TRELVIK_EXPORT int archive_encr_use_passwd(archive* ar, const char* user, const char* password,
                                           bool verify);
// 1, 0 or an archive code.
TRELVIK_EXPORT int archive_encr_has_user(archive* ar, const char* user);
// The data keys stay as they are. Without the last user and any public key nothing is committed.
TRELVIK_EXPORT int archive_encr_rm_user(archive* ar, const char* user);

struct ar_encr_user_list {
  std::string name;
  archive* ar = nullptr;
};

// 1 with the next user's name in the list, 0 at the end, or an archive code.
TRELVIK_EXPORT int archive_encr_user_list_start(archive* ar, ar_encr_user_list* list);
TRELVIK_EXPORT int archive_encr_user_list_next(ar_encr_user_list* list);
TRELVIK_EXPORT void archive_encr_user_list_release(ar_encr_user_list* list);

// Stores key 1 for each RSA key of a PEM text, up to the first failure. Of a private key without a
// passphrase the public part is taken.
TRELVIK_EXPORT int archive_encr_set_pub_keys(archive* ar, const char* pem);
// From now on keys are opened with this private key; no key may be open yet. AR_ERR_NOT_FOUND if
// key 1 is not stored for it. `passphrase` may be null.
TRELVIK_EXPORT int archive_encr_use_priv_key(archive* ar, const char* pem, const char* passphrase);
// Makes a new key for the data written from now on and stores it for each public key of the text;
// no password opens it. Each of them must hold the key before it (AR_ERR_PASSWORD_REQUIRED), so one
// that was left out once cannot join again.
// Further calls on this archive object store the same new key for further public keys.
//
// Whoever can write to the storage can store a data key of his own for a public key that he knows,
// and the next backup would use that. So call this after each open, before you write.
TRELVIK_EXPORT int archive_encr_use_pub_keys(archive* ar, const char* pem);

// Gives an archive that was just created, and not committed yet, the algorithm and the wrapped keys
// of another. The same passwords and private keys then open it.
TRELVIK_EXPORT int archive_copy_encr_setup(archive* destination, archive* source);
