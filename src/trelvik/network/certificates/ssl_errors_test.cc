#include "trelvik/network/certificates/ssl_errors.h"

#include <gmock/gmock.h>
#include <openssl/err.h>
#include <openssl/pem.h>

#include "trelvik/network/errors.h"
#include "trelvik/network/testing/failures.h"

namespace Network {
namespace {

using TestSupport::Codes;
using TestSupport::CodesOf;
using TestSupport::TextOf;

void QueueTwoEntries() {
  OPENSSL_init_crypto(OPENSSL_INIT_LOAD_CRYPTO_STRINGS, nullptr);
  ERR_clear_error();
  ERR_raise(ERR_LIB_PEM, PEM_R_NO_START_LINE);
  ERR_raise_data(ERR_LIB_PEM, PEM_R_BAD_END_LINE, "detail");
}

TEST(SslErrors, TheNewestEntryHeadsAChainThatEndsWithTheGivenHead) {
  QueueTwoEntries();
  const Common::Error chain =
      RaiseSslError(Common::Error(LINE_TAG, kCannotLoadCertificate).AddPosixError(EIO));
  EXPECT_EQ(CodesOf(chain), (Codes{kSslError, kSslError, kCannotLoadCertificate}));
  EXPECT_EQ(TextOf(chain), "bad end line");
  EXPECT_EQ(TextOf(chain.Cause()), "no start line");
  EXPECT_EQ(chain.Head()->GetFieldList(), "SSLErrorCode,ErrorString,File,Line,Data,$module");
  EXPECT_EQ(chain.Head()->GetAString("Data"), "detail");
  EXPECT_EQ(ERR_peek_error(), 0u);
}

TEST(SslErrors, OneTextListsTheQueueAndAKnownFailureIsNeverSuccess) {
  QueueTwoEntries();
  EXPECT_THAT(TextOf(GetSslErrors("Step")),
              testing::MatchesRegex("Step: \nerror:.*no start line\nerror:.*bad end line\n"));
  EXPECT_FALSE(GetSslErrors("Step"));
  EXPECT_EQ(CodesOf(SslFailure("Step")), Codes{kSslError});
}

}  // namespace
}  // namespace Network
