// The library's entry points: sessions, the threads of their requests, and the memory handed out.

#include <algorithm>
#include <condition_variable>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <map>
#include <memory>
#include <set>
#include <thread>

#include "tests/object_store/bucket.h"
#include "tests/object_store/object_store.h"

namespace TestSupport {
namespace {

constexpr size_t kNamesPerPage = 3;

using Callback = void (*)(void* context, int result, uint32_t status, char* error);

// What a real library would answer with undefined behaviour.
[[noreturn]] void Misuse(const char* what) {
  std::fprintf(stderr, "object store: %s\n", what);
  std::abort();
}

struct Session {
  Bucket Objects;
  uint64_t Cancels = 0;
};

class Library final : public ObjectStore {
 public:
  using Work = std::function<int(Bucket&, const Fate&)>;

  void SetJudge(Judge judge) override {
    const std::scoped_lock hold(mutex_);
    judge_ = std::move(judge);
  }

  void Release() override {
    const std::scoped_lock hold(mutex_);
    ++releases_;
    changed_.notify_all();
  }

  size_t Stalled() override {
    const std::scoped_lock hold(mutex_);
    return stalled_;
  }

  void SetMetrics(std::span<const uint64_t> values) override {
    const std::scoped_lock hold(mutex_);
    metrics_.assign(values.begin(), values.end());
  }

  void Log(const std::string& line) override { LogCallback(line.c_str()); }

  size_t OpenSessions() override {
    const std::scoped_lock hold(mutex_);
    return sessions_.size();
  }

  size_t UnfreedBlocks() override {
    const std::scoped_lock hold(mutex_);
    return blocks_.size();
  }

  int GetMetrics(void* buffer, uint32_t size) {
    const std::scoped_lock hold(mutex_);
    if (metrics_.empty() || metrics_.size() * sizeof(uint64_t) != size) return -1;
    std::memcpy(buffer, metrics_.data(), size);
    return 0;
  }

  // Exactly these bytes, so that a sanitizer sees whoever reads on.
  char* HandOut(std::string_view bytes) {
    const std::scoped_lock hold(mutex_);
    char* block = *blocks_.insert(new char[bytes.size()]).first;
    bytes.copy(block, bytes.size());
    return block;
  }

  char* HandOutText(const std::string& text) { return HandOut({text.c_str(), text.size() + 1}); }

  void TakeBack(char* block) {
    const std::scoped_lock hold(mutex_);
    if (block != nullptr && blocks_.erase(block) == 0) Misuse("freeing what is not ours");
    delete[] block;
  }

  Fate FateOf(const Request& request) {
    std::unique_lock hold(mutex_);
    const Judge judge = judge_;
    hold.unlock();
    return judge ? judge(request) : Fate();
  }

  uint32_t Open(const std::string& container, const std::string& folder) {
    const std::scoped_lock hold(mutex_);
    sessions_[++last_session_].reset(new Session{{container, folder}});
    return last_session_;
  }

  std::shared_ptr<Session> Find(uint32_t id) {
    const std::scoped_lock hold(mutex_);
    if (!sessions_.contains(id)) Misuse("no such session");
    return sessions_[id];
  }

  void Close(uint32_t id) {
    if (Find(id).use_count() > 2) Misuse("closing a session with a request under way");
    const std::scoped_lock hold(mutex_);
    sessions_.erase(id);
  }

  void Cancel(uint32_t id) {
    const std::shared_ptr<Session> session = Find(id);
    const std::scoped_lock hold(mutex_);
    ++session->Cancels;
    changed_.notify_all();
  }

  void Start(uint32_t id, const char* operation, const char* name, Callback callback, void* context,
             Work work) {
    std::shared_ptr<Session> session = Find(id);
    const Fate fate = FateOf({operation, name, session->Objects.Folder()});
    const std::scoped_lock hold(mutex_);
    std::thread([=, this, session = std::move(session), cancels = sessions_[id]->Cancels,
                 releases = releases_]() mutable {
      int result = 0;
      Refusal refusal{};
      try {
        if (fate.Stalls && Stall(*session, cancels, releases) && !fate.IgnoresCancel) {
          throw Refusal{0, "cancelled"};
        }
        if (!fate.Fails || fate.CarriedOut) result = work(session->Objects, fate);
        if (fate.Fails) throw Refusal{fate.Status, "failed on request"};
      } catch (const Refusal& thrown) {
        refusal = thrown;
      } catch (const std::filesystem::filesystem_error& error) {
        refusal = {500, error.what()};
      }
      session.reset();
      if (refusal.Text.empty()) return callback(context, result, 0, nullptr);
      callback(context, 0, refusal.Status, HandOutText(refusal.Text));
    }).detach();
  }

  void (*LogCallback)(const char*) = nullptr;

 private:
  // Whether it was a cancel that ended it.
  bool Stall(const Session& session, uint64_t cancels, uint64_t releases) {
    std::unique_lock hold(mutex_);
    ++stalled_;
    changed_.wait(hold, [&] { return session.Cancels != cancels || releases_ != releases; });
    --stalled_;
    return session.Cancels != cancels;
  }

  std::mutex mutex_;
  std::condition_variable changed_;
  Judge judge_;
  std::map<uint32_t, std::shared_ptr<Session>> sessions_;
  uint32_t last_session_ = 0;
  std::set<char*> blocks_;
  std::vector<uint64_t> metrics_;
  uint64_t releases_ = 0;
  size_t stalled_ = 0;
};

// Never destroyed: a request's thread may outlive `main`.
Library& library = *new Library;

int ListPage(const Bucket& objects, const ObjectStore::Fate& fate, const char* continuation,
             char** page, char** next) {
  // A continuation is ">" and the last name given.
  std::string last = continuation != nullptr ? continuation + 1 : "";
  const std::vector<std::string> names = objects.NamesAfter(last);
  const size_t count = fate.EmptyPage ? 0 : std::min(names.size(), kNamesPerPage);
  std::string bytes;
  for (size_t i = 0; i < count; ++i) bytes += (last = names[i]) + '\0';
  if (fate.UnendedName && count != 0) bytes.pop_back();
  *page = library.HandOut(bytes);
  *next = count < names.size() ? library.HandOutText(">" + last) : nullptr;
  return static_cast<int>(bytes.size());
}

// For the requests whose only result is that they succeed.
void Start(uint32_t session, const char* operation, const char* name, Callback callback,
           void* context, const std::function<void(Bucket&)>& work) {
  library.Start(session, operation, name, callback, context, [=](Bucket& objects, const auto&) {
    work(objects);
    return 0;
  });
}

}  // namespace

extern "C" {

ObjectStore* StandIn_Control() { return &library; }

void ObjectStorage_CreateSession(uint32_t /*type*/, void* /*opaque*/, uint32_t /*value*/,
                                 const char* location, uint32_t* session, char** path,
                                 char** error) {
  if (*location == '\0' || library.FateOf({"CreateSession", "", location}).Fails) {
    *error = library.HandOutText("the location is refused");
    return;
  }
  *session = library.Open(location, location);
  *path = library.HandOutText(location);
  *error = nullptr;
}

void ObjectStorage_CloseSession(uint32_t session) { library.Close(session); }

void ObjectStorage_DuplicateSession(uint32_t session, const char* name, uint32_t* duplicate,
                                    char** path) {
  const Bucket& parent = library.Find(session)->Objects;
  if (library.FateOf({"DuplicateSession", name, parent.Folder()}).Fails) return;
  *duplicate = library.Open(parent.Container(), parent.PathOf(name));
  *path = library.HandOutText(parent.PathOf(name));
}

void ObjectStorage_Cancel(uint32_t session) { library.Cancel(session); }

void ObjectStorage_CreateContainer(uint32_t session, Callback callback, void* context) {
  Start(session, "CreateContainer", "", callback, context, &Bucket::CreateContainer);
}

void ObjectStorage_Lock(uint32_t session, int kind, Callback callback, void* context) {
  Start(session, "Lock", "", callback, context, [=](Bucket& objects) { objects.Lock(kind); });
}

void ObjectStorage_ReadObject(uint32_t session, const char* name, const iovec* pieces,
                              uint32_t count, uint64_t offset, Callback callback, void* context) {
  library.Start(session, "ReadObject", name, callback, context, [=](Bucket& objects, const auto&) {
    return objects.Read(name, {pieces, count}, offset);
  });
}

void ObjectStorage_WriteObject(uint32_t session, const char* name, const iovec* pieces,
                               uint32_t count, Callback callback, void* context) {
  library.Start(session, "WriteObject", name, callback, context, [=](Bucket& objects, const auto&) {
    return objects.Write(name, {pieces, count});
  });
}

void ObjectStorage_DeleteObject(uint32_t session, const char* name, Callback callback,
                                void* context) {
  Start(session, "DeleteObject", name, callback, context,
        [=](Bucket& objects) { objects.Delete(name); });
}

void ObjectStorage_CommitDeleteObjects(uint32_t session, Callback callback, void* context) {
  Start(session, "CommitDeleteObjects", "", callback, context, &Bucket::CommitDeletions);
}

void ObjectStorage_DeleteObjectsByPrefix(uint32_t session, const char* prefix, Callback callback,
                                         void* context) {
  Start(session, "DeleteObjectsByPrefix", prefix, callback, context,
        [=](Bucket& objects) { objects.DeletePrefix(prefix); });
}

void ObjectStorage_StatObject(uint32_t session, const char* name, Callback callback,
                              void* context) {
  Start(session, "StatObject", name, callback, context,
        [=](Bucket& objects) { objects.Stat(name); });
}

void ObjectStorage_ListObjects(uint32_t session, const char* continuation, char** page, char** next,
                               Callback callback, void* context) {
  library.Start(session, "ListObjects", continuation != nullptr ? continuation : "", callback,
                context, [=](Bucket& objects, const ObjectStore::Fate& fate) {
                  return ListPage(objects, fate, continuation, page, next);
                });
}

void ObjectStorage_MemFree(void* block) { library.TakeBack(static_cast<char*>(block)); }

void ObjectStorage_SetLogCallback(void (*callback)(const char*)) { library.LogCallback = callback; }

#ifndef WITHOUT_METRICS
int ObjectStorage_GetMetrics(void* buffer, uint32_t size) {
  return library.GetMetrics(buffer, size);
}
#endif

}  // extern "C"

}  // namespace TestSupport
