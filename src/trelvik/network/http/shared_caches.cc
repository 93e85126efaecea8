#include "trelvik/network/http/shared_caches.h"

#include "trelvik/core/debug/assertion.h"
#include "trelvik/logging/log.h"
#include "trelvik/network/http/curl_handle.h"
#include "trelvik/network/http/errors.h"

namespace Http::Curl {

SharedCaches::SharedCaches() {
  InitializeLibrary();
  share_ = curl_share_init();
  if (share_ == nullptr) {
    throw Common::Error(LINE_TAG, kCannotInitializeCurl, "Failed to initialize curl share");
  }
  for (const curl_lock_data cache : {CURL_LOCK_DATA_COOKIE, CURL_LOCK_DATA_DNS,
                                     CURL_LOCK_DATA_SSL_SESSION, CURL_LOCK_DATA_CONNECT}) {
    curl_share_setopt(share_, CURLSHOPT_SHARE, cache);
  }
  curl_share_setopt(share_, CURLSHOPT_LOCKFUNC, LockCurlCache);
  curl_share_setopt(share_, CURLSHOPT_UNLOCKFUNC, UnlockCurlCache);
  curl_share_setopt(share_, CURLSHOPT_USERDATA, this);
}

SharedCaches::~SharedCaches() {
  if (const CURLSHcode result = curl_share_cleanup(share_); result != CURLSHE_OK) {
    Log(LOG_TAG, Logging::kError, "Failed to release curl cache, error %d", result);
  }
}

void SharedCaches::LockCurlCache(CURL*, curl_lock_data data, curl_lock_access, void* self) {
  if (std::mutex* lock = static_cast<SharedCaches*>(self)->LockOf(data)) lock->lock();
}

void SharedCaches::UnlockCurlCache(CURL*, curl_lock_data data, void* self) {
  if (std::mutex* lock = static_cast<SharedCaches*>(self)->LockOf(data)) lock->unlock();
}

std::mutex* SharedCaches::LockOf(curl_lock_data data) {
  if (data != CURL_LOCK_DATA_NONE && data < CURL_LOCK_DATA_LAST) return &locks_[data];
  SAFE_ASSERT_FAILED("data != CURL_LOCK_DATA_NONE && data < CURL_LOCK_DATA_LAST");
  return nullptr;
}

}  // namespace Http::Curl
