// What happens to those who go on with an archive that has failed to open, or is closed.
#include <cstdio>
#include <cstdlib>

#include "libkiv_io/testing/co_test.h"
#include "libvornik/archive/testing/items.h"
#include "libvornik/encryption.h"
#include "libvornik/inspect.h"
#include "libvornik/local.h"
#include "libvornik/notary.h"
#include "libvornik/statistics.h"
#include "libvornik/upkeep.h"
#include "tests/support/temp_dir.h"

namespace {

struct Call {
  const char* text;
  std::function<int(archive* ar)> function;
};
// Calls without a result must not return.
#define CALL(expression)                                        \
  Call {                                                        \
#expression, [](archive * ar) -> int { return expression; } \
  }
#define VOID_CALL(expression) CALL((expression, 0))

// What the calls need beside the archive.
ar_item* item;
ar_item_info info;
ar_item_list names;
ar_item_versions_list versions{.name = "a"};
ar_item_link_list links;
ar_item_batch batch{1, {{.name = "a"}}};
ar_slice slice;
ar_slice_list slices;
ar_uuid uuid;
ar_encr_user_list users;
ar_space_usage usage;
const ar_export_request request{.slice_id = 1};
lsm_notary_proof* proof;
std::array<uint8_t, 32> hash;
uint8_t status;
uint32_t slice_id;
std::string name;
archive* Healthy();
ar_io_dir* dir;

const Call kCalls[] = {
    CALL(archive_open(ar, dir, "new", AR_MODE_APPEND | AR_OPEN_CREATE, nullptr)),
    CALL(archive_commit(ar)),
    CALL(archive_close(ar, nullptr)),
    CALL(archive_set_meta(ar, AR_META_TYPE, "x")),
    CALL(archive_set_compr_lvl(ar, AR_COMPR_LOW)),

    CALL(archive_slice_create(ar, AR_SLICE_FULL)),
    CALL(archive_slice_finish(ar)),
    CALL(archive_slice_start_chain(ar, AR_SLICE_FULL)),
    CALL(archive_slice_unfinished(ar)),
    CALL(archive_slice_query(ar, 1, &slice)),
    CALL(archive_slice_query_by_uuid(ar, &uuid, &slice)),
    CALL(archive_slice_query_prev_or_eq(ar, 1, &slice)),
    CALL(ar_slice_last(ar, &slice, true, false)),
    CALL(ar_slice_list_start(ar, &slices)),

    CALL(archive_item_open(ar, "a", 0, KIV_O_RDONLY, &item)),
    CALL(archive_item_add(ar, "a", 0, &item)),
    CALL(archive_item_query(ar, "a", 1, &item)),
    CALL(archive_item_query_info(ar, "a", 1, &info)),
    VOID_CALL(archive_item_open_by_info(ar, &info)),
    CALL(archive_item_link(ar, "b", "a")),
    CALL(archive_item_rename(ar, "b", "a")),
    CALL(archive_item_del(ar, "a", true)),
    CALL(archive_item_del_batch(ar, &batch, nullptr)),
    CALL(ar_item_list_start(ar, &names)),
    CALL(ar_item_list_versions_start(ar, &versions)),
    CALL(ar_item_link_list_start(ar, 1, 1, &links)),
    CALL(archive_item_exists(ar, "a", 1)),
    CALL(archive_item_query_slice_range(ar, "a", 1, 1, &slice_id)),
    CALL(archive_item_has_links(ar, 1, 1, 1)),
    CALL(archive_item_query_name_by_item_id(ar, 1, 1, &name)),

    CALL(archive_encr_set_alg(ar, AR_ENCR_AES_256_GCM)),
    CALL(archive_encr_set_passwd(ar, "user", "secret")),
    CALL(archive_encr_use_passwd(ar, "user", "secret", true)),
    CALL(archive_encr_has_user(ar, "user")),
    CALL(archive_encr_rm_user(ar, "user")),
    CALL(archive_encr_user_list_start(ar, &users)),
    CALL(archive_encr_set_pub_keys(ar, "")),
    CALL(archive_encr_use_priv_key(ar, "", nullptr)),
    CALL(archive_encr_use_pub_keys(ar, "")),
    CALL(archive_copy_encr_setup(ar, Healthy())),
    CALL(archive_copy_encr_setup(Healthy(), ar)),

    VOID_CALL(archive_notary_hash_size(ar)),
    VOID_CALL(archive_notary_hash_alg(ar)),
    CALL(archive_notary_item_query(ar, &info, hash)),
    CALL(archive_notary_tree_root(ar, hash)),
    CALL(archive_notary_tree_complete(ar, 1, {})),
    CALL(archive_notary_item_status_query(ar, &info, &status)),
    CALL(archive_notary_proof_query(ar, &info, &proof)),

    VOID_CALL(archive_get_space_usage(ar, &usage)),
    VOID_CALL(archive_stats_dump(0, ar, ~0U)),
    VOID_CALL(archive_describe(ar)),
    CALL(archive_resparse(ar)),
    CALL(archive_validate_trees(0, ar, nullptr)),
    CALL(archive_validate_segments(0, ar, 0, nullptr)),
    CALL(archive_slice_rm(ar, 1, nullptr)),
    CALL(archive_slice_cleanup(ar)),
    CALL(archive_punch_holes(ar)),
    CALL(archive_slice_export(ar, Healthy(), &request)),
    CALL(archive_slice_export(Healthy(), ar, &request)),
};

archive* OpenNew(const char* name) {
  archive* ar = archive_alloc();
  EXPECT_EQ(archive_open(ar, dir, name, AR_MODE_APPEND | AR_OPEN_CREATE, nullptr), 0);
  BackUp(ar, {{"a", "bytes"}});
  return ar;
}

archive* Healthy() { return OpenNew("healthy"); }

// Only an error or a report ends it with a line of its own.
void Misuse(const std::string& folder, bool after_close, const Call& call) {
  RunningProcess process;
  const int result = run_in(process, [&] {
    EXPECT_EQ(ar_io_open_local_dir(folder, nullptr, &dir, nullptr), 0);
    archive* ar = after_close ? OpenNew("closed") : archive_alloc();
    if (after_close) {
      EXPECT_EQ(archive_close(ar, nullptr), 0);
    } else {
      EXPECT_EQ(archive_open(ar, dir, "missing", AR_MODE_READONLY, nullptr), AR_ERR_FILE_NOT_FOUND);
    }
    return call.function(ar);
  });
  if (result < 0) std::fputs("the answer is an error\n", stderr);
  std::_Exit(1);
}

TEST(ArchiveLifeDeathTest, WhoUsesAnArchiveThatIsNotOpenIsToldSo) {
  for (const bool after_close : {false, true}) {
    for (const Call& call : kCalls) {
      SCOPED_TRACE(std::string(call.text) + (after_close ? " after a close" : " after a failure"));
      const TestSupport::TempDir folder;
      EXPECT_DEATH(Misuse(folder.Path(), after_close, call),
                   "the answer is an error|archive is (not open|opened twice)");
    }
  }
}

}  // namespace
