#include "trelvik/config/resources/language_events.h"

#include <algorithm>
#include <vector>

#include "trelvik/core/threads/lock_guard.h"
#include "trelvik/core/threads/mutex.h"

namespace ResourceApi {
namespace {

struct LanguageSwitchData {
  Mutex Lock;
  std::vector<LanguageCallback> Subscribers;
};

LanguageSwitchData& SwitchData() {
  static auto* const data = new LanguageSwitchData;
  return *data;
}

}  // namespace

void SubscribeLanguageEvents(LanguageCallback callback) {
  auto& [mutex, subscribers] = SwitchData();
  const Common::LockGuard lock(mutex);
  if (std::find(subscribers.begin(), subscribers.end(), callback) != subscribers.end()) return;
  // Registered first, so that a callback which comes back here is not called again.
  subscribers.push_back(callback);
  callback();
}

void UnsubscribeLanguageEvents(LanguageCallback callback) {
  auto& [mutex, subscribers] = SwitchData();
  const Common::LockGuard lock(mutex);
  std::erase(subscribers, callback);
}

}  // namespace ResourceApi
