#include "foundation/config/assistant_resources.h"

#include <gmock/gmock.h>

#include "foundation/categories/locale_facts.h"
#include "foundation/config/testing/config_folder.h"

namespace dulm {

TEST(AssistantResources, AsShippedTheyCoverAPhoneThatNobodyHasChanged) {
    SimulatedWorld world;
    EXPECT_THAT(JEUVeyResourcesList::sharedList().supportedLocales(), testing::Contains(NSLocale::currentLocale().countryCode()));
    EXPECT_TRUE(JEURemindersConfig::sharedList().supportedLanguages().contains(bxr_preferredLanguage()));
}

TEST(AssistantResources, EachReminderPhraseFallsBackByItself) {
    for (const bool listed : {true, false}) {
        SimulatedWorld world;
        const Dictionary languages{{listed ? bxr_preferredLanguage() : "tlh", Dictionary{{"QueryPrefix", "nudge me to"}}}};
        ConfigFolder().add("Reminders.plist", {{"SupportedLanguages", languages}});
        EXPECT_EQ(JEURemindersConfig::sharedList().queryPrefixString(), listed ? "nudge me to" : "remind me to");
        EXPECT_EQ(JEURemindersConfig::sharedList().zeroSuggestString(), "remind me to…");
    }
}

}  // namespace dulm
