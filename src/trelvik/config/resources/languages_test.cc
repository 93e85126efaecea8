#include "trelvik/config/resources/languages.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "trelvik/config/resources/language_events.h"

namespace {

using Strings = std::vector<std::string>;

TEST(Languages, FollowTheEnvironment) {
  const std::pair<Strings, Strings> cases[] = {
      {{}, {"en"}},
      {{"TARVION_LANGUAGE_LIST=", "LANG=C.UTF-8"}, {"en"}},
      {{"TARVION_LANGUAGE_LIST=de-AT;zh-HK", "LANGUAGE=fr_FR:en_US"},
       {"de", "zh_TW", "zh", "fr", "en"}},
      {{"TARVION_LANGUAGE_LIST=es;pt-BR;es"}, {"es", "es_ES", "pt_BR", "pt"}},
      {{"TARVION_LANGUAGE_LIST=zh-Hant-TW;en_UK;en_GB;zh_Hans_CN"}, {"zh_TW", "zh", "en_GB", "en"}},
      {{"TARVION_LANGUAGE_LIST=e;" + std::string(500, 'x') + ';'}, {"", "xx"}},
      {{"LANGUAGE=", "LC_MESSAGES=es_MX.UTF-8", "LANG=de"}, {"es_MX", "es", "es_ES"}},
      {{"LC_ALL=POSIX", "LANG=de_DE@euro"}, {"en"}},
      {{"LANG=de_DE@euro"}, {"de"}},
  };
  for (const auto& [settings, expected] : cases) {
    for (auto name : {"TARVION_LANGUAGE_LIST", "LANGUAGE", "LC_ALL", "LC_MESSAGES", "LANG"}) {
      unsetenv(name);
    }
    for (const std::string& setting : settings) {
      const size_t split = setting.find('=');
      setenv(setting.substr(0, split).c_str(), setting.c_str() + split + 1, 1);
    }
    EXPECT_EQ(Common::MakeLanguageList(), expected) << testing::PrintToString(settings);
  }
}

int calls = 0;

void CountAndSubscribeAgain() {
  ++calls;
  ResourceApi::SubscribeLanguageEvents(CountAndSubscribeAgain);
}

TEST(Languages, ASubscriberIsCalledOncePerSubscription) {
  calls = 0;
  ResourceApi::SubscribeLanguageEvents(CountAndSubscribeAgain);
  ResourceApi::SubscribeLanguageEvents(CountAndSubscribeAgain);
  EXPECT_EQ(calls, 1);
  ResourceApi::UnsubscribeLanguageEvents(CountAndSubscribeAgain);
  ResourceApi::SubscribeLanguageEvents(CountAndSubscribeAgain);
  EXPECT_EQ(calls, 2);
  ResourceApi::UnsubscribeLanguageEvents(CountAndSubscribeAgain);
}

}  // namespace
