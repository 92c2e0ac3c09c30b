/*
 * Tests the identity record together with what surrounds it: restrictions, archived settings,
 * device restrictions, countries and the check for installed applications. The fixture supplies a
 * valid set of fields and a fresh world for each test, and the tests change single fields or
 * settings and look at what `create` and the accessors then answer. Several expectations depend on
 * the localizations and the schemes set in the shared environment.
 */
#include "location_reporting/records/identity.h"

#include <gtest/gtest.h>

#include "location_reporting/records/device_restriction.h"
#include "location_reporting/rules/environment.h"
#include "location_reporting/rules/identifying_url_scheme.h"
#include "location_reporting/testing/reporting_world.h"
#include "location_reporting/testing/shared_keychain.h"
#include "platform/system/device.h"
#include "platform/system/telephony.h"

namespace dulm {
namespace {

using Local = ULRLocalReportingRestriction;
using Server = ULRServerReportingRestriction;

struct IdentityRecord : testing::Test {
    // Having only English and German decides the country cases below: "de" passes, whereas "fr"
    // and "kr" end as LocalizationUnavailable.
    IdentityRecord() { ULREnvironment::environment().textLocalizations = {"en", "de"}; }
    // A set that passes every check of `ULRIdentity::create`, so that a null after one change can
    // be put down to that change.
    static ULRIdentity::Fields fields(const std::shared_ptr<ULRWexdalSettings>& settings = nullptr) {
        return {.ssoIdentity = make<SampleSSOIdentity>("42"),
                .device = ULRDevice::create(-7),
                .serverSettings = settings,
                .lastModifiedDate = Date(1e9),
                .lastModifiedLibraryLevel = 10,
                .lastModifiedIdentifyingURLScheme = "alphaulr",
                .keychainMetadata = {{"libraryLevel", 10}},
                .keychainEntry = {{kSecAttrGeneric, Data("1")}}};
    }
    ReportingWorld world;
};

TEST_F(IdentityRecord, IsRestrictedByTheServerOrByItsCountry) {
    // Each row gives the settings, the restriction expected from the server, the one expected from
    // the country, and the text for that local restriction. In the first nine rows or so the two
    // sides vary separately: "accountPurged" restricts an account whose country is fine, and "cn"
    // restricts one to which the server doesn't object.
    const struct {
        Dictionary settings;
        Server server;
        Local local;
        const char* toldToServer;
    } cases[] = {
        {{{"legalCountryCode", "DE"}}, Server::None, Local::None, "noRestriction"},
        {{{"legalCountryCode", "de"}, {"source", "user"}, {"userRestriction", "ageUnder13"}}, Server::None, Local::None, "noRestriction"},
        {{{"legalCountryCode", "de"}, {"source", "restricted"}}, Server::Unrecognized, Local::None, "noRestriction"},
        {{{"legalCountryCode", "de"}, {"source", "restricted"}, {"userRestriction", "accountPurged"}},
         Server::AccountPurged,
         Local::None,
         "noRestriction"},
        {{{"legalCountryCode", "uk"}}, Server::None, Local::UnknownCountry, "unsupportedCountry"},
        {{}, Server::None, Local::UnknownCountry, "unsupportedCountry"},
        {{{"legalCountryCode", "cn"}}, Server::None, Local::BlacklistedCountry, "unsupportedCountry"},
        {{{"legalCountryCode", "aq"}}, Server::None, Local::UnwhitelistedCountry, "unsupportedCountry"},
        {{{"legalCountryCode", "fr"}}, Server::None, Local::LocalizationUnavailable, "unsupportedLanguage"},
        {{{"legalCountryCode", "kr"}}, Server::None, Local::LocalizationUnavailable, "unsupportedLanguage"},
    };
    for (auto& one : cases) {
        const auto identity = ULRIdentity::create(fields(settingsFromJSON(one.settings)));
        SCOPED_TRACE(identity->description());
        EXPECT_EQ(identity->serverRestriction(), one.server);
        EXPECT_EQ(identity->localRestriction(), one.local);
        // Either side alone is enough. Unrecognized counts as a restriction too, so a source
        // "restricted" without a known reason still blocks reporting.
        EXPECT_EQ(identity->isRestricted(), one.server != Server::None || one.local != Local::None);
        // The text depends on the local side only, which is why the "accountPurged" row still
        // expects "noRestriction".
        EXPECT_EQ(ULRWexdalDeviceRestrictionForLocalReportingRestriction(one.local), one.toldToServer);
    }
    // No settings at all is a different case from empty ones: the restriction is Unknown instead
    // of UnknownCountry, and the account isn't restricted.
    const auto unknown = ULRIdentity::create(fields());
    EXPECT_FALSE(unknown->restrictionsAvailable() || unknown->isRestricted());
    EXPECT_EQ(unknown->localRestriction(), Local::Unknown);
    EXPECT_EQ(unknown->cacheIdentifier(), "42--7");
}

TEST_F(IdentityRecord, NeedsNoSchemeButNoWrongOne) {
    auto some = fields();
    const auto first = ULRIdentity::create(some);
    // Only the keychain entry differs now, and neither equality nor hash may notice.
    some.keychainEntry = {{kSecAttrGeneric, Data("2")}};
    EXPECT_TRUE(first->isEqual(*ULRIdentity::create(some)));
    EXPECT_EQ(first->hash(), ULRIdentity::create(some)->hash());
    some.lastModifiedIdentifyingURLScheme = std::nullopt;
    EXPECT_TRUE(ULRIdentity::create(some));
    // Exactly one message: the creations above had a valid scheme and logged nothing, and the one
    // without a scheme at level 10 succeeded but was logged.
    EXPECT_EQ(world.logged("requires valid last modified identifying URL scheme"), 1u);
    // At level 1 no scheme is expected, so the nulls below must come from the rule that a scheme,
    // once given, has to be valid.
    some.lastModifiedLibraryLevel = 1;
    for (const char* scheme : {"", "Alpha", "1ulr", "+ulr", "a_ulr"}) {
        some.lastModifiedIdentifyingURLScheme = scheme;
        EXPECT_FALSE(ULRIdentity::create(some)) << scheme;
    }
    EXPECT_FALSE(ULRDevice::create(0));
}

TEST_F(IdentityRecord, SettingsKeepTheirNumbersInAnArchive) {
    // A double can't hold INT64_MAX and would round it up to 2^63, so a detour through floating
    // point in the archive would show here.
    const auto settings = settingsFromJSON({{"lastModifiedTimestampMs", INT64_MAX}, {"historyEnabled", true}, {"new", Array{1}}});
    const auto archive = NSKeyedArchiver::archivedData(settings);
    ULRRegisterArchivedRecords();
    const auto again = NSKeyedUnarchiver::unarchivedObject(*archive)->object<ULRWexdalSettings>();
    EXPECT_TRUE(settings->isEqual(*again));
    EXPECT_EQ(again->lastModifiedTimestampMS(), INT64_MAX);
    EXPECT_TRUE(again->isHistoryEnabled() && !again->isReportingEnabled());
    // A missing timestamp reads as the smallest number, which keeps it apart from a real 0 and
    // sorts it before any other.
    EXPECT_EQ(settingsFromJSON({})->lastModifiedTimestampMS(), INT64_MIN);
    EXPECT_FALSE(ULRWexdalSettings::create(nullptr));
}

TEST_F(IdentityRecord, ARestrictionKeepsTheWordsOfNewerLibrariesOnly) {
    ULRDeviceRestriction::Fields some{.identity = ULRIdentity::create(fields()),
                                      .identifyingURLScheme = "betaulr",
                                      .libraryLevel = 10,
                                      .lastUpdateDate = Date::now(),
                                      .localReportingRestriction = Local::None,
                                      .wexdalDeviceRestriction = "unsupportedMoon"};
    // The record is of the library's own level, so the odd text gives way to the one derived from
    // None. One level higher it is kept.
    EXPECT_EQ(ULRDeviceRestriction::create(some)->wexdalDeviceRestriction(), "noRestriction");
    some.libraryLevel = 11;
    EXPECT_EQ(ULRDeviceRestriction::create(some)->wexdalDeviceRestriction(), "unsupportedMoon");
    // None may go without a text; the same record with BlacklistedCountry may not.
    some.wexdalDeviceRestriction = "";
    EXPECT_TRUE(ULRDeviceRestriction::create(some));
    some.localReportingRestriction = Local::BlacklistedCountry;
    EXPECT_FALSE(ULRDeviceRestriction::create(some));
}

TEST_F(IdentityRecord, ACardTellsItsCountryInItsOwnWay) {
    // Makes an empty string of a null country, so an empty sum of two calls shows that neither
    // gave a code.
    const auto codeOf = [](const std::shared_ptr<ULRCountry>& country) { return country ? country->countryCode : ""; };
    // One card, two answers: its country text "UK" is understood as "gb", while its number 362
    // leads to "an". As a legal country code, "uk" is not accepted above.
    currentCarrier() = CTCarrier{"C", "UK", "362", "01"};
    EXPECT_EQ(codeOf(ULRCountry::simCountry()), "gb");
    EXPECT_EQ(codeOf(ULRCountry::mccCountry()), "an");
    currentCarrier() = CTCarrier{"C", "zz", "001", "01"};
    EXPECT_EQ(codeOf(ULRCountry::simCountry()) + codeOf(ULRCountry::mccCountry()), "");
    currentCarrier() = std::nullopt;
    EXPECT_EQ(codeOf(ULRCountry::simCountry()) + codeOf(ULRCountry::mccCountry()), "");
    // These counts pin the country tables; whoever adds or removes an entry has to change them
    // too.
    EXPECT_EQ(ULRCountry::ISO3166Dash1Alpha2CountryCodes().size(), 250u);
    EXPECT_EQ(ULRCountry::whitelistCountryLanguageMapping().size(), 134u);
    EXPECT_EQ(ULRCountry::whitelistRequiredLocalizationLanguages().size(), 36u);
}

TEST_F(IdentityRecord, NewerSystemsAnswerOnlyForListedSchemes) {
    using State = ULRAppInstallState;
    UIApplication::sharedApplication().knownSchemes.push_back("betaulr");
    EXPECT_EQ(ulrAppInstallStateForIdentifyingURLScheme("betaulr"), State::Installed);
    EXPECT_EQ(ulrAppInstallStateForIdentifyingURLScheme("gammaulr"), State::NotInstalled);
    EXPECT_EQ(ulrAppInstallStateForIdentifyingURLScheme(""), State::Unknown);
    // From here on an unlisted scheme can't be asked about. "betaulr" is still installed but
    // becomes Unknown, while the listed "gammaulr" can still be reported as NotInstalled.
    ULREnvironment::environment().onlyQueryableSchemesCanBeAsked = true;
    ULREnvironment::environment().queryableURLSchemes = {"gammaulr"};
    EXPECT_EQ(ulrAppInstallStateForIdentifyingURLScheme("betaulr"), State::Unknown);
    EXPECT_EQ(ulrAppInstallStateForIdentifyingURLScheme("gammaulr"), State::NotInstalled);
}

}  // namespace
}  // namespace dulm
