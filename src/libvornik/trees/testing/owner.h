#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "libvornik/testing/faulty_dir.h"
#include "libvornik/trees/lsm.h"

// What an archive is to its trees, for one tree in a folder. It keeps the superblock in a file,
// accounts every page through the space hooks, and reuses a freed page only after the next save.
// A hook that is called for a page in the wrong state fails the test. It lives in a coroutine.
class TreeOwner {
 public:
  // Makes the empty tree. The parameters have a name, an id and the hooks.
  using Factory = std::function<std::unique_ptr<lsm>(ar_io*, lsm_params)>;

  // Loads what was last saved in the folder, if anything. The cache is the owner's own, and cold.
  TreeOwner(std::string folder, Factory factory, uint64_t cache_limit = 32 << 20);
  TreeOwner(const TreeOwner&) = delete;
  TreeOwner& operator=(const TreeOwner&) = delete;
  ~TreeOwner() { Close(); }

  lsm& tree() { return *tree_; }
  lsm* get() { return tree_.get(); }

  // Merges of the deeper levels go on meanwhile.
  int Save();
  // Starts anew from what was last saved. Running merges are aborted.
  void Reload();
  // Waits for the merges. Then each page must belong to one node or filter, or have been freed.
  void CheckPages();

  // Asked first by the hooks "write", "persist" and "free", which give its failure.
  std::function<int(std::string_view hook)> fault;
  FaultyDir storage;  // Under the engine.
  uint64_t reused_pages = 0;

 private:
  enum class Page : char { kFree = '.', kWritten = 'w', kOwned = 'o', kFreed = 'f' };

  void Open();
  void Load();
  void Close();
  int Sync();
  int Write(pagevec& pages);
  int Move(std::string_view hook, uint64_t first, uint32_t count, Page from, Page to);
  std::vector<Page> PagesOfTheTree();

  const std::string folder_;
  const Factory factory_;
  const uint64_t cache_limit_;
  std::unique_ptr<ar_io> io_;
  std::unique_ptr<lsm> tree_;
  std::vector<Page> pages_;
  kiv_co_mutex write_or_sync_;
};
