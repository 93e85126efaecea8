#include "trelvik/core/testing/error_codes.h"

#include <gtest/gtest.h>

#include "trelvik/bridge/storage/errors.h"
#include "trelvik/config/registry/reg_errors.h"
#include "trelvik/config/resources/temporary_directory.h"
#include "trelvik/core/command_line/parser.h"
#include "trelvik/core/command_line/token_enumerator.h"
#include "trelvik/core/random/guid.h"
#include "trelvik/core/threads/thread_pool.h"
#include "trelvik/core/uri/percent_coding.h"
#include "trelvik/core/uri/uri.h"
#include "trelvik/file/check_file_object.h"
#include "trelvik/file/file_error.h"
#include "trelvik/file/os_path.h"
#include "trelvik/network/account/errors.h"
#include "trelvik/network/errors.h"
#include "trelvik/network/http/errors.h"
#include "trelvik/network/registration/errors.h"
#include "trelvik/network/registration/xml_rpc.h"
#include "trelvik/network/rest/errors.h"
#include "trelvik/network/smb/errors.h"
#include "trelvik/tool/errors.h"

// Here, where all rooms can be seen.
TEST(ErrorCodes, KeepTheirValues) {
#define CODE(value, name) EXPECT_EQ(name, Common::ErrorCode(value));
#include "trelvik/core/testing/error_codes.inc"
#undef CODE
  EXPECT_EQ(OrvelStorage::kBridgeErrorModule, 0x29B);
}
