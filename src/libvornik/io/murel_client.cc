#include "libvornik/io/murel_client.h"

#include <dlfcn.h>

#include "libkiv_io/job.h"
#include "libkiv_io/log.h"
#include "libkiv_io/process.h"
#include "libkiv_io/waits.h"
#include "libvornik/io/murel_metrics.h"

namespace {

constexpr char kLibrary[] = "libmurel_client.so";

murel_entry_points entry_points;

bool find_entry_points(void* library) {
#define FIND(name)     \
  (entry_points.name = \
       reinterpret_cast<decltype(entry_points.name)>(dlsym(library, "ObjectStorage_" #name)))
  return FIND(CreateSession) && FIND(CloseSession) && FIND(DuplicateSession) && FIND(Cancel) &&
         FIND(CreateContainer) && FIND(Lock) && FIND(ReadObject) && FIND(WriteObject) &&
         FIND(DeleteObject) && FIND(CommitDeleteObjects) && FIND(DeleteObjectsByPrefix) &&
         FIND(StatObject) && FIND(ListObjects) && FIND(MemFree) && FIND(SetLogCallback) &&
         FIND(GetMetrics);
#undef FIND
}

bool load_library() {
  void* library = dlopen(kLibrary, RTLD_NOW | RTLD_GLOBAL);
  if (library == nullptr || !find_entry_points(library)) {
    kiv_log(KIV_LOG_ERROR, "unable to load %s: %s", kLibrary, dlerror());
    return false;
  }
  entry_points.SetLogCallback([](const char* text) { kiv_log(KIV_LOG_INFO, "%s", text); });
  return true;
}

// The library's thread writes the fields before it wakes the job; the waiter reads them afterwards.
struct answer {
  int result = 0;
  uint32_t http_status = 0;
  murel_text error_text;
  kiv_co_event arrived;
  kiv_job job;
};

void take_answer(void* context, int result, uint32_t http_status, char* error_text) {
  auto& awaited = *static_cast<answer*>(context);
  awaited.result = result;
  awaited.http_status = http_status;
  awaited.error_text.reset(error_text);
  kiv_job_wakeup(awaited.job);
}

kiv_err error_of_status(uint32_t http_status) {
  switch (http_status) {
    case 301:
    case 307:
      return KIV_ERR_MOVED;
    case 304:
    case 409:
    case 412:
      return KIV_ERR_LOCKED;
    case 400:
    case 411:
    case 416:
      return KIV_ERR_INVALID_PARAMS;
    case 403:
      return KIV_ERR_NOT_PERMITTED;
    case 404:
      return KIV_ERR_NOT_FOUND;
    case 405:
    case 501:
      return KIV_ERR_NOT_SUPPORTED;
    case 500:
    case 503:
      return KIV_ERR_SERVER;
    default:
      return KIV_ERR_NET;
  }
}

int report_failure(const answer& failed, const murel_subject& subject, ar_error* error) {
  if (failed.http_status != 0) murel_count_error_response(failed.http_status);
  std::string path(subject.path);
  if (subject.name != nullptr) path.append("/").append(subject.name);
  const char* text = failed.error_text.get();
  kiv_log(KIV_LOG_ERROR, "%s(\"%s\"): %s", subject.operation, path.c_str(), text);
  murel_record_failure(error, subject.operation, std::move(path), failed.http_status, text);
  return -error_of_status(failed.http_status);
}

}  // namespace

bool murel_load() {
  return kiv_co_filejob([] {
    static const bool loaded = load_library();
    return loaded;
  });
}

const murel_entry_points& murel() { return entry_points; }

int murel_request(murel_session& session, const murel_subject& subject, ar_error* error,
                  const std::function<void(murel_callback, void*)>& send) {
  for (;;) {
    if (const kiv_sys_result state = kiv_cancelable_prepare_wait(); state.failed())
      return state.to_err();
    const uint64_t cancellations = session.cancellations;
    answer awaited;
    kiv_job_init(kiv_current_process(), awaited.job,
                 [&awaited] { kiv_co_event_signal(awaited.arrived); });
    send(take_answer, &awaited);

    const kiv_sys_result waited = kiv_co_event_wait_cancelable(awaited.arrived);
    if (!kiv_co_event_is_signaled(awaited.arrived)) {
      ++session.cancellations;
      murel().Cancel(session.id);
      kiv_co_event_wait(awaited.arrived);
      return awaited.error_text ? waited.to_err() : awaited.result;
    }
    if (!awaited.error_text) return awaited.result;
    if (session.cancellations == cancellations) return report_failure(awaited, subject, error);
  }
}

void murel_record_failure(ar_error* error, const char* operation, std::string path,
                          uint32_t http_status, const char* text) {
  if (error == nullptr) return;
  *error = {.code = http_status != 0 ? static_cast<int32_t>(http_status) : -1,
            .kind = http_status != 0 ? AR_ERROR_KIND_HTTP : AR_ERROR_KIND_UNKNOWN,
            .message = text,
            .path = std::move(path),
            .operation = operation};
}
