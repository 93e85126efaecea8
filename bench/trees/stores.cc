#include "stores.h"

#include <leveldb/cache.h>
#include <leveldb/db.h>
#include <leveldb/write_batch.h>
#include <rocksdb/cache.h>
#include <rocksdb/db.h>
#include <rocksdb/table.h>

#include <cstdio>
#include <cstdlib>

#include "libvornik/trees/iterator.h"
#include "libvornik/trees/merge.h"

namespace {

class Tree : public Store {
 public:
  Tree(const std::string& folder, uint64_t cache_size) {
    ar_set_global_page_cache_limit(cache_size);
    Require(ar_io_set_temp_file(&io_, folder.c_str()) == 0, "open");
    lsm_init(tree_, &io_, {.name = "bench", .id = 'B', .key_len = kKeySize, .val_len = kValueSize});
    lsm_iter_init(tree_, iter_);
  }
  ~Tree() override {
    lsm_iter_release(iter_);
    lsm_fini(tree_);
    ar_io_fini(&io_, nullptr);
    ar_page_cache_purge(io_.cache);
  }

  void Put(std::string_view key, std::string_view value) override {
    Require(lsm_add(tree_, key, value) == 0, "add");
    if (waits_for_merges_) lsm_merge_wait_all(tree_);
  }
  void WaitForMerges() override { waits_for_merges_ = true; }
  void Flush() override {
    Require(lsm_merge(tree_, 0) == 0 && lsm_merge_wait_all(tree_) == 0, "merge");
    Require(ar_io_write_sync(&io_) == 0, "sync");
  }
  std::string_view Get(std::string_view key) override {
    const int found = lsm_lookup_eq(iter_, key);
    Require(found >= 0, "look-up");
    return found ? iter_.value.text() : "";
  }
  uint64_t Scan() override {
    uint64_t sum = 0;
    int found = lsm_lookup_ge(iter_, {});
    for (; found > 0; found = lsm_lookup_next(iter_)) sum += iter_.value.data[0];
    Require(found == 0, "scan");
    return sum;
  }

 private:
  ar_io io_;
  lsm tree_;
  lsm_iter iter_;
  bool waits_for_merges_ = false;
};

// What the two yardsticks, whose interfaces are twins, do alike.
template <class Db, class ReadOptions, class WriteOptions>
class Yardstick : public Store {
 public:
  void Put(std::string_view key, std::string_view value) override {
    Require(db_->Put(writing_, {key.data(), key.size()}, {value.data(), value.size()}).ok(), "put");
  }
  std::string_view Get(std::string_view key) override {
    const auto status = db_->Get(reading_, {key.data(), key.size()}, &value_);
    Require(status.ok() || status.IsNotFound(), "get");
    return status.ok() ? std::string_view(value_) : "";
  }
  uint64_t Scan() override {
    uint64_t sum = 0;
    auto* iter = db_->NewIterator(reading_);
    for (iter->SeekToFirst(); iter->Valid(); iter->Next()) sum += uint8_t(iter->value()[0]);
    Require(iter->status().ok(), "scan");
    delete iter;
    return sum;
  }

 protected:
  template <class Options>
  void Open(Options& options, const std::string& folder) {
    options.create_if_missing = true;
    Db* db = nullptr;
    Require(Db::Open(options, folder, &db).ok(), "open");
    db_.reset(db);
  }

  std::unique_ptr<Db> db_;
  ReadOptions reading_;
  WriteOptions writing_;
  std::string value_;
};

class LevelDb : public Yardstick<leveldb::DB, leveldb::ReadOptions, leveldb::WriteOptions> {
 public:
  LevelDb(const std::string& folder, uint64_t cache_size)
      : cache_(leveldb::NewLRUCache(cache_size)) {
    leveldb::Options options;
    options.block_cache = cache_.get();
    options.compression = leveldb::kSnappyCompression;
    Open(options, folder);
  }
  ~LevelDb() override { db_.reset(); }

  // It has no flush, and cannot do without its log: syncing that is enough.
  void Flush() override {
    leveldb::WriteBatch nothing;
    leveldb::WriteOptions synced;
    synced.sync = true;
    Require(db_->Write(synced, &nothing).ok(), "sync");
  }

 private:
  std::unique_ptr<leveldb::Cache> cache_;
};

class RocksDb : public Yardstick<rocksdb::DB, rocksdb::ReadOptions, rocksdb::WriteOptions> {
 public:
  RocksDb(const std::string& folder, uint64_t cache_size) {
    rocksdb::BlockBasedTableOptions table;
    table.block_cache = rocksdb::NewLRUCache(cache_size);
    rocksdb::Options options;
    options.table_factory.reset(rocksdb::NewBlockBasedTableFactory(table));
    options.compression = rocksdb::kLZ4Compression;
    writing_.disableWAL = true;
    Open(options, folder);
  }

  void Flush() override { Require(db_->Flush({}).ok(), "flush"); }
};

}  // namespace

std::unique_ptr<Store> OpenTree(const std::string& folder, uint64_t cache_size) {
  return std::make_unique<Tree>(folder, cache_size);
}
std::unique_ptr<Store> OpenLevelDb(const std::string& folder, uint64_t cache_size) {
  return std::make_unique<LevelDb>(folder, cache_size);
}
std::unique_ptr<Store> OpenRocksDb(const std::string& folder, uint64_t cache_size) {
  return std::make_unique<RocksDb>(folder, cache_size);
}

void Require(bool condition, const char* what) {
  if (condition) return;
  std::fprintf(stderr, "failed: %s\n", what);
  std::abort();
}
