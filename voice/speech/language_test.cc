/*
 * Checks how languages are found and chosen, what the first request of a speech session says, and
 * how partial results are split. The choice is driven by changing the simulated region and the
 * stored preference in turn. The request is read back through its extensions, so the configuration
 * and the language lookup are covered together.
 */
#include <gmock/gmock.h>

#include "message_runtime/testing/from_text.h"
#include "platform/dispatch/testing/world.h"
#include "platform/text/region.h"
#include "voice/speech/language_choice.h"
#include "voice/speech/recognition_text.h"
#include "voice/speech/session_config.h"

namespace dulm {
namespace {

TEST(SpeechLanguages, FindsTheNearestOne) {
    SimulatedWorld world;
    auto& manager = PNTLanguageManager::defaultManager();
    // Columns are the identifier asked for, the locale that helps to settle it, and the result,
    // with "none" for null. A bare "fr" takes its region from the locale if there is such a
    // language (fr_CA gives fr-ca) and is fr-fr otherwise, as for fr_BE. A region in the
    // identifier outweighs the locale's: en-GB stays en-gb under en_US.
    const char* cases[][3] = {
        {"EN_us", "", "en-us"},
        {"fr", "fr_CA", "fr-ca"},
        {"fr", "fr_BE", "fr-fr"},
        {"en-GB", "en_US", "en-gb"},
        {"zh-Hant", "en_US", "cmn-hant-tw"},
        {"zh-Hant", "zh_HK", "yue-hant-hk"},
        {"cmn-Hans-CN", "", "cmn-hans-cn"},
        {"tlh", "en_US", "none"},
    };
    for (const auto& [identifier, locale, meant] : cases) {
        const auto found = manager.languageWithIdentifier(identifier, locale);
        EXPECT_EQ(found ? found->identifier : "none", meant) << identifier << " " << locale;
    }
    // Without this the loop below would pass on an empty list.
    ASSERT_FALSE(manager.availableLanguages().empty());
    for (const auto& language : manager.availableLanguages()) EXPECT_EQ(manager.languageWithIdentifier(language->identifier), language);
}

TEST(SpeechLanguages, FollowThePhoneUntilOneIsChosen) {
    SimulatedWorld world;
    auto& choice = PNTVoiceSearchPreferences::sharedPreferences();
    // No language is known for "tlh", so the automatic mode ends at the fallback.
    currentRegion() = Region{.languages = {"tlh"}};
    EXPECT_EQ(choice.voiceSearchLocale(), "en-us");
    currentRegion() = Region{.languages = {"de"}};
    EXPECT_EQ(choice.voiceSearchLocaleName(), "Deutsch");
    choice.setVoiceSearchLocale("it-it");
    EXPECT_EQ(choice.voiceSearchLocale(), "it-it");
    // Once chosen, the same unknown "tlh" has no fallback: the spoken language is null, and the
    // request's locale stays unset instead of empty.
    choice.setVoiceSearchLocale("tlh");
    EXPECT_FALSE(make<PNTSpeechSessionConfig>()->userInfo()->spokenLanguage()->hasLocale());
    choice.setAutomaticVoiceSearchLocaleSelection();
    // The region is still "de", and the stored "tlh" no longer counts because the flag is on
    // again.
    EXPECT_EQ(choice.voiceSearchLocale(), "de-de");
}

TEST(SpeechConfig, DerivesItsFirstRequestFromWhatASubclassSays) {
    struct Bilingual : PNTSpeechSessionConfig {
        std::optional<std::vector<PNTLanguage::Ref>> additionalSpokenLanguages() const override {
            // Two languages are listed, but the spoken one is left out of the additional ones, so
            // a single entry remains.
            return std::vector{spokenLanguage(), make<PNTLanguage>("sv_SE", "", "")};
        }
    };
    SimulatedWorld world;
    const auto request = make<Bilingual>()->initialRequest();
    const auto user = request->getExtension(messages::W6UserInfo::userInfo());
    const auto client = request->getExtension(messages::W6ClientInfo::clientInfo());
    EXPECT_EQ(request->service(), "multi-recognizer");
    ASSERT_EQ(user->additionalLanguagesArray().size(), 1U);
    EXPECT_EQ(user->additionalLanguagesArray()[0]->locale(), "sv-se");
    // Only the underscore of the user's locale is replaced, so its capitals stay, unlike in the
    // identifiers of spoken languages.
    EXPECT_EQ(user->userLocale()->locale(), "en-US");
    EXPECT_EQ(user->installId(), PNTSessionConfig::installId());
    EXPECT_EQ(client->applicationId(), "service-api");
    // The screen's height goes out as the width.
    EXPECT_EQ(client->deviceDisplayWidthPixels(), 667);
}

TEST(RecognitionText, IsStableUpToTheFirstDoubt) {
    const auto event = fromText<MBZRecognitionEvent>(
        R"(partial_result { part { text: "a" stability: 0.9 } part { text: "b" stability: 0.5 } part { text: "c" stability: 0.99 } })");
    // 0.9 just reaches the limit. The 0.5 of "b" ends the stable text, so "c" is unstable despite
    // its 0.99.
    EXPECT_EQ(partialPartsRankedByStability(*event).stable, "a");
    EXPECT_EQ(partialPartsRankedByStability(*event).unstable, "bc");
    // The event has only a partial result, so there is no hypothesis to append.
    EXPECT_EQ(stringByAppendingResultToPrefix(*event, "so far"), "so far");
}

}  // namespace
}  // namespace dulm
