/*
 * Runs a table of user languages and locales through the three functions, setting the language in
 * the simulated region and the country through the locale's name.
 */
#include "foundation/config/vey_locale.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/text/region.h"

namespace dulm {
namespace {

TEST(VeyLocale, TakesTheLanguageFromTheUserAndTheCountryFromTheLocale) {
    // "en-GB" with "de_DE" gives "en_DE": the region inside the language tag is ignored. North
    // Korea has no assistant, and so no reminders either.
    const struct {
        const char *language, *locale, *forServer;
        bool hasAssistant, hasReminders;
    } cases[] = {{"en-GB", "de_DE", "en_DE", true, true},       {"en", "en_KP", "en_KP", false, false},
                 {"nb-NO", "nb_NO", "no_NO", true, false},      {"zh-Hans-CN", "en_US", "zh_CN", true, false},
                 {"zh-Hant-TW", "en_US", "zh_TW", true, false}, {"zh", "en_US", "zh_TW", true, false}};
    for (auto& one : cases) {
        // A new world for each case, built before the region is set.
        SimulatedWorld world;
        currentRegion() = Region{.languages = {one.language}};
        const NSLocale locale(one.locale);
        EXPECT_EQ(bxe_veyServerLocaleString(locale), one.forServer);
        EXPECT_EQ(bxe_isVeySupported(locale), one.hasAssistant) << one.locale;
        EXPECT_EQ(bxe_isRemindersSupported(locale), one.hasReminders) << one.language;
    }
}

}  // namespace
}  // namespace dulm
