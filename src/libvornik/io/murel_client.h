// The object-storage client library: its entry points, and its requests as blocking calls.
#pragma once

#include <sys/uio.h>

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "libvornik/error.h"

// Called once for each request, on any thread. An error text means failure, and is ours to free.
using murel_callback = void (*)(void* context, int result, uint32_t http_status, char* error_text);

// Each is the library's "ObjectStorage_" + its name.
struct murel_entry_points {
  void (*CreateSession)(uint32_t storage_type, void* settings, uint32_t value, const char* location,
                        uint32_t* session, char** path, char** error_text);
  void (*CloseSession)(uint32_t session);
  void (*DuplicateSession)(uint32_t session, const char* name, uint32_t* copy, char** path);
  void (*Cancel)(uint32_t session);
  void (*CreateContainer)(uint32_t session, murel_callback, void* context);
  void (*Lock)(uint32_t session, int kind, murel_callback, void* context);
  void (*ReadObject)(uint32_t session, const char* name, const iovec* pieces, uint32_t count,
                     uint64_t offset, murel_callback, void* context);
  void (*WriteObject)(uint32_t session, const char* name, const iovec* pieces, uint32_t count,
                      murel_callback, void* context);
  void (*DeleteObject)(uint32_t session, const char* name, murel_callback, void* context);
  void (*CommitDeleteObjects)(uint32_t session, murel_callback, void* context);
  void (*DeleteObjectsByPrefix)(uint32_t session, const char* prefix, murel_callback,
                                void* context);
  void (*StatObject)(uint32_t session, const char* name, murel_callback, void* context);
  void (*ListObjects)(uint32_t session, const char* continuation, char** names,
                      char** next_continuation, murel_callback, void* context);
  void (*MemFree)(void* block);
  void (*SetLogCallback)(void (*log)(const char* text));
  int (*GetMetrics)(void* snapshot, uint32_t size);
};

// Whether the library is there and whole. The first call loads it, for good; a failure is final
// too, and is logged once.
bool murel_load();
// After `murel_load` has said yes.
const murel_entry_points& murel();

struct murel_deleter {
  void operator()(char* block) const { murel().MemFree(block); }
};
// Memory that the library has handed out.
using murel_text = std::unique_ptr<char, murel_deleter>;

// What a request's failure is reported under.
struct murel_subject {
  const char* operation;  // A literal.
  std::string_view path;
  const char* name = nullptr;  // Of an object below `path`.
};

struct murel_session {
  uint32_t id = 0;
  uint64_t cancellations = 0;
};

// Has `send` make one request with the callback and context that it is given, and waits for the
// answer: the library's result, or a negated runtime error number. The library uses the request's
// buffers until it has answered, so a cancellation is passed on to it and then waits for that too.
// The library then ends all requests of the session; those of others are sent again.
int murel_request(murel_session& session, const murel_subject& subject, ar_error* error,
                  const std::function<void(murel_callback, void*)>& send);

// Replaces what the record (or null) holds. The status is 0 where there is none.
void murel_record_failure(ar_error* error, const char* operation, std::string path,
                          uint32_t http_status, const char* text);
