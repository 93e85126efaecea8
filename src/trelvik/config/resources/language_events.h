#pragma once

// Tells those who keep texts of the current language when to load them. The language does not
// change during a run, so each subscriber is called exactly once: when it subscribes.
namespace ResourceApi {

using LanguageCallback = void (*)();

// Registers `callback` and calls it, unless it is registered already. It runs under a recursive
// lock: it may subscribe others, and no other thread returns from here before it has ended.
void SubscribeLanguageEvents(LanguageCallback callback);

void UnsubscribeLanguageEvents(LanguageCallback callback);

}  // namespace ResourceApi
