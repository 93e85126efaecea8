#pragma once

#include <curl/curl.h>

#include <array>
#include <mutex>

#include "trelvik/core/non_copyable.h"

namespace Http::Curl {

// The cookies, resolved names, TLS sessions and open connections that the requests of one transport
// share. It must outlive the handles that use it.
class SharedCaches : Common::NonCopyable {
 public:
  // Throws kCannotInitializeCurl.
  SharedCaches();
  ~SharedCaches();

  CURLSH* Get() const { return share_; }

 private:
  static void LockCurlCache(CURL*, curl_lock_data data, curl_lock_access, void* self);
  static void UnlockCurlCache(CURL*, curl_lock_data data, void* self);
  // Null for a kind of cache that our libcurl headers do not know.
  std::mutex* LockOf(curl_lock_data data);

  std::array<std::mutex, CURL_LOCK_DATA_LAST> locks_;
  CURLSH* share_;
};

}  // namespace Http::Curl
