// The stand-in of the object-storage client library. Link the target `object_store`.
//
// It is written from the library's entry points and shares nothing with our binding of them; who
// writes the binding does not edit it.
//
// A session's location is a folder, and its objects are the files in there; a prefix is a folder
// inside. An object is replaced as a whole, is deleted only when the session commits its deletions,
// and is listed in pages of three. Requests complete on threads of the library's own. Locks hold
// between sessions and between processes, for each prefix: a writer stands beside readers, an
// exclusive lock alone.
//
// | status | for |
// | 404 | a missing object, also when it is deleted; a location that does not exist |
// | 409 | a lock that is in the way |
// | 416 | a read that begins at or behind an object's end; one that ends there is short |
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <span>
#include <string>

namespace TestSupport {

class ObjectStore {
 public:
  struct Request {
    std::string Operation;  // the entry point without "ObjectStorage_", such as "WriteObject"
    std::string Name;       // of the object or prefix, as given; a listing's continuation
    std::string Folder;     // of the session
  };

  // What happens to a request. The default carries it out.
  struct Fate {
    bool Fails = false;
    uint32_t Status = 503;       // of the failure; 0 for none
    bool CarriedOut = false;     // although it fails
    bool Stalls = false;         // first, until `Release` or until its session is cancelled
    bool IgnoresCancel = false;  // then it goes on, where otherwise it would fail
    bool EmptyPage = false;      // a listing's page has no names, only its continuation
    bool UnendedName = false;    // the last name of a listing's page lacks its NUL
  };

  // Is asked in the thread of the caller, for each request in their order, and for "CreateSession"
  // and "DuplicateSession", which can only fail.
  using Judge = std::function<Fate(const Request&)>;

  // Loads the library for the rest of the process, so that it is found by its name.
  static ObjectStore& Load();
  // Loads one in its place that lacks the last entry point.
  static void LoadIncomplete();

  virtual void SetJudge(Judge judge) = 0;
  // Lets the requests go that stall now.
  virtual void Release() = 0;
  virtual size_t Stalled() = 0;

  // What the library reports as its metrics; while there are no values, it refuses.
  virtual void SetMetrics(std::span<const uint64_t> values) = 0;
  // Has the library say a line through its log callback.
  virtual void Log(const std::string& line) = 0;

  // What its user has not given back.
  virtual size_t OpenSessions() = 0;
  virtual size_t UnfreedBlocks() = 0;

 protected:
  virtual ~ObjectStore() = default;
};

}  // namespace TestSupport
