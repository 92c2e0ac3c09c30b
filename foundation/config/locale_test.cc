#include <gtest/gtest.h>

#include "foundation/config/quemba_locale.h"
#include "foundation/config/watch_locale.h"
#include "platform/dispatch/testing/world.h"
#include "platform/text/region.h"

namespace dulm {
namespace {

TEST(QuembaLocale, SpeaksTheServicesCodes) {
    SimulatedWorld world;
    struct Case {
        const char *language, *phone, *serviceLanguage, *locale, *country;
    };
    const Case cases[] = {
        {"pt", "pt_PT", "pt-PT", "pt_PT", "pt"},      {"pt", "en_US", "pt-BR", "pt_US", "us"},
        {"nb", "nb_NO", "no", "no_NO", "no"},         {"fr", "fr", "fr", "fr", "us"},
        {"zh-Hant", "en_HK", "zh-HK", "zh_HK", "hk"}, {"zh-Hant", "zh-Hant_TW", "zh-TW", "zh_TW", "tw"},
        {"en", "en_GB", "en", "en_GB", "uk"},         {"de", "de_CH@currency=CHF", "de", "de_CH", "ch"},
    };
    for (auto& one : cases) {
        currentRegion() = Region{.locale = one.phone, .languages = {one.language}};
        const auto locale = make<VRNLocale>();
        EXPECT_EQ(locale->language(), one.serviceLanguage);
        EXPECT_EQ(locale->locale(), one.locale);
        EXPECT_EQ(locale->countryCode(), one.country);
    }
    EXPECT_EQ(VRNLocale::legalDocsLanguageForPreferences({"xx"}), "en");
    EXPECT_EQ(VRNLocale::legalDocsLanguageForPreferences({"de-CH", "fr"}), "de");
}

TEST(WatchLocale, IsTheOneThatFitsThePhones) {
    SimulatedWorld world;
    const std::tuple<const char*, const char*, const char*> cases[] = {
        {"de-AT", "de_AT", "de-DE"}, {"fr-BE", "fr_BE", "fr-CA"}, {"fr", "fr_FR", "fr-FR"},    {"pt", "pt_BR", "pt-BR"},
        {"sv-SE", "sv_SE", "en"},    {"en-GB", "en_GB", "en"},    {"zh-HK", "en_US", "zh-HK"}, {"de", "de", "de-DE"},
    };
    for (auto& [language, locale, expected] : cases) {
        currentRegion() = Region{.locale = locale, .languages = {language}};
        EXPECT_EQ(BXRLocale::tessalineLocalizationID(), expected);
    }
    EXPECT_EQ(BXRLocale::countryCodeForLocalizationID(), "DE");
    currentRegion() = Region{.locale = "en_CH", .languages = {"it"}};
    EXPECT_EQ(BXRLocale::locale().localeIdentifier(), "it_CH");
}

}  // namespace
}  // namespace dulm
