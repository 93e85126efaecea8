#include "libvornik/trees/testing/owner.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <mutex>

#include "libvornik/engine/testing/rig.h"
#include "libvornik/trees/filters.h"
#include "libvornik/trees/merge.h"
#include "libvornik/trees/validate.h"
#include "tests/support/temp_dir.h"

TreeOwner::TreeOwner(std::string folder, Factory factory, uint64_t cache_limit)
    : storage(OpenFolder(folder).get()),
      folder_(std::move(folder)),
      factory_(std::move(factory)),
      cache_limit_(cache_limit) {
  Open();
}

void TreeOwner::Open() {
  io_ = std::make_unique<ar_io>();
  io_->cache = new ar_page_cache;
  ar_page_cache_init(io_->cache);
  io_->cache->size_limit = cache_limit_;
  ar_io_dir* dir = storage.get();
  ar_io_file* file = nullptr;
  KIV_ASSERT(dir->ops.open_file(dir, "pages", KIV_O_RDWR | KIV_O_CREAT, &file, nullptr) == 0);
  KIV_ASSERT(ar_io_set_file(io_.get(), AR_MODE_REWRITE, file) == 0);

  lsm_params params{.name = "owned", .id = 'O'};
  params.space.alloc_and_write = [this](pagevec& pages) { return Write(pages); };
  params.space.persist = [this](uint64_t first, uint32_t count) {
    return Move("persist", first, count, Page::kWritten, Page::kOwned);
  };
  params.space.free = [this](uint64_t first, uint32_t count) {
    return Move("free", first, count, Page::kOwned, Page::kFreed);
  };
  tree_ = factory_(io_.get(), params);
  pages_.assign(io_->file_size / AR_PAGE_SIZE, Page::kFree);
  if (std::filesystem::exists(folder_ + "/superblock")) Load();
}

// The file has the superblock's length, the superblock, and the record of the filters.
void TreeOwner::Load() {
  const std::string saved = TestSupport::ReadFile(folder_ + "/superblock");
  const std::span bytes = lsm_kv(saved).bytes().subspan(4);
  const uint32_t length = load_be32(saved.data());
  ASSERT_EQ(lsm_sb_read(*tree_, bytes.first(length)), 0);
  ASSERT_EQ(lsm_golomb_sb_parse(*tree_, bytes.subspan(length)), 0);
  pages_ = PagesOfTheTree();
  ar_page_cache_purge(io_->cache);
}

void TreeOwner::Close() {
  tree_.reset();
  ar_page_cache* cache = io_->cache;
  EXPECT_EQ(ar_io_fini(io_.get(), nullptr), 0);
  io_.reset();
  ar_page_cache_free(cache);
}

void TreeOwner::Reload() {
  Close();
  Open();
}

int TreeOwner::Sync() {
  const std::lock_guard guard(write_or_sync_);
  return ar_io_write_sync(io_.get());
}

int TreeOwner::Save() {
  if (const int result = lsm_flush(*tree_)) return result;
  const std::lock_guard guard(tree_->merge_mutex);
  std::vector<uint8_t> superblock;
  if (const int result = lsm_sb_create(*tree_, superblock)) return result;
  std::string saved(4, '\0');
  store_be32(saved.data(), superblock.size());
  saved += lsm_kv(superblock).text();
  saved += lsm_kv(lsm_golomb_sb_create(*tree_)).text();

  if (const int result = Sync()) return result;
  TestSupport::WriteFile(folder_ + "/superblock.new", saved);
  std::filesystem::rename(folder_ + "/superblock.new", folder_ + "/superblock");
  std::replace(pages_.begin(), pages_.end(), Page::kFreed, Page::kFree);
  return 0;
}

// Takes the lowest room, so that a page which was freed too early is soon overwritten.
int TreeOwner::Write(pagevec& pages) {
  const std::lock_guard guard(write_or_sync_);
  if (const int result = fault ? fault("write") : 0) return result;
  const uint64_t first =
      std::search_n(pages_.begin(), pages_.end(), pages.size(), Page::kFree) - pages_.begin();
  if (first == pages_.size()) {
    pages_.resize(first + pages.size());
    io_->allocated_size = pages_.size() * AR_PAGE_SIZE;
  } else {
    reused_pages += pages.size();
  }
  std::fill_n(&pages_[first], pages.size(), Page::kWritten);
  return pagevec_write(&pages, first * AR_PAGE_SIZE, LSM_IO_CLASS);
}

int TreeOwner::Move(std::string_view hook, uint64_t first, uint32_t count, Page from, Page to) {
  kiv_co_schedule();  // An archive's hooks wait.
  if (const int result = fault ? fault(hook) : 0) return result;
  for (uint64_t page = first; page < first + count; ++page) {
    if (page >= pages_.size() || pages_[page] != from) {
      ADD_FAILURE() << hook << " of page " << page << ", which is in another state";
      return AR_ERR_INTERNAL;
    }
    pages_[page] = to;
  }
  return 0;
}

std::vector<TreeOwner::Page> TreeOwner::PagesOfTheTree() {
  std::vector<Page> found(pages_.size(), Page::kFree);
  lsm_nodes nodes;
  EXPECT_EQ(lsm_validate(*tree_, nodes), 0);
  for (const auto& [first, count] : nodes) {
    for (uint64_t page = first; page < first + count; ++page) {
      EXPECT_TRUE(std::exchange(found.at(page), Page::kOwned) == Page::kFree)
          << "page " << page << " is used twice";
    }
  }
  return found;
}

void TreeOwner::CheckPages() {
  ASSERT_EQ(lsm_merge_wait_all(*tree_), 0);
  ASSERT_EQ(Sync(), 0);
  const std::vector<Page> found = PagesOfTheTree();
  for (size_t page = 0; page < pages_.size(); ++page) {
    const Page accounted = pages_[page] == Page::kFreed ? Page::kFree : pages_[page];
    ASSERT_EQ(static_cast<char>(accounted), static_cast<char>(found[page])) << "page " << page;
  }
}
