/*
 * Turns the names found in settings entries into code: screens, list sources, conditions, computed
 * texts and analytics events. Each kind has a constant table that pairs a name with a function,
 * and meaningOf searches whichever table it is given. The public functions look a name up and call
 * what they find, or answer null or none, so an unknown name is no error here. Nothing is cached:
 * a condition or a text is computed anew at every call.
 */
#include "app/screens/settings/vocabulary.h"

#include "accounts/account.h"
#include "analytics/gateway/analytics.h"
#include "app/screens/settings/calendar_cards.h"
#include "app/screens/settings/feedback_form.h"
#include "app/screens/settings/http_logs.h"
#include "app/screens/settings/lists/followed.h"
#include "app/screens/settings/lists/multi_value_screen.h"
#include "app/screens/settings/location/location_settings.h"
#include "app/screens/settings/location/reporting_screens.h"
#include "app/screens/settings/muted_apps.h"
#include "app/screens/settings/oss_licenses.h"
#include "app/screens/settings/places/home_work_screen.h"
#include "app/screens/settings/preferences_handler.h"
#include "app/screens/settings/rich_email_cards.h"
#include "app/screens/settings/voice_language.h"
#include "foundation/config/user_preferences.h"
#include "foundation/config/vey_locale.h"

namespace dulm {

template <class Meaning>
struct Word {
    std::string_view name;
    Meaning meaning;
};

// Screens

using MakeScreen = std::shared_ptr<UIViewController> (*)(const Dictionary& entry);

// A constructor has no address to put into a table, so this wraps it in a plain function and
// returns the instance as its base class. Each Screen in the table therefore needs a constructor
// that accepts a Dictionary.
template <class Screen>
static std::shared_ptr<UIViewController> screen(const Dictionary& entry) {
    return make<Screen>(entry);
}

// The names are matched as text, independently of the classes beside them: when a class is
// renamed, its string has to stay as the entries spell it.
constexpr Word<MakeScreen> screens[] = {
    {"BXECalendarCardsSettingsViewController", screen<BXECalendarCardsSettingsViewController>},
    {"BXEMutedAppsSettingsViewController", screen<BXEMutedAppsSettingsViewController>},
    {"BXEMuteMoreAppsSettingsViewController", screen<BXEMuteMoreAppsSettingsViewController>},
    {"BXEOssLicensesViewController", screen<BXEOssLicensesViewController>},
    {"BXERichEmailCardsViewController", screen<BXERichEmailCardsViewController>},
    {"JEUHTTPLogsViewController", screen<JEUHTTPLogsViewController>},
    {"JEULocationSettingsViewController", screen<JEULocationSettingsViewController>},
    {"JEUSettingsFeedbackController", screen<JEUSettingsFeedbackController>},
    {"JEUSettingsMultistringViewController", screen<JEUSettingsMultistringViewController>},
    {"JEUULRLocationSettingsViewController", screen<JEUULRLocationSettingsViewController>},
    {"JEUVeyHomeWorkSelectionViewController", screen<JEUVeyHomeWorkSelectionViewController>},
    {"JEUVoiceSearchSettingsViewController", screen<JEUVoiceSearchSettingsViewController>},
};

// Sources of the lists that the user keeps: "DelegateClass"

using MakeListSource = std::shared_ptr<JEUSettingsMultistringDelegate> (*)();

template <class Source>
static std::shared_ptr<JEUSettingsMultistringDelegate> source() {
    return make<Source>();
}

constexpr Word<MakeListSource> listSources[] = {
    {"JEUSettingsMultistringSportsDelegate", source<JEUSettingsMultistringSportsDelegate>},
    {"JEUSettingsMultistringStockDelegate", source<JEUSettingsMultistringStockDelegate>},
    {"JEUSettingsMultistringTVLineupDelegate", source<JEUSettingsMultistringTVLineupDelegate>},
};

// Conditions

using Predicate = bool (*)(const Dictionary& entry);

// The key is a template parameter, so each preference gets a function of its own that captures
// nothing and fits the table's function pointer. The key is bound by reference and must be a
// constant with static storage. The preference is read at the call, so a change counts the next
// time.
template <const char* const& key>
static bool isOn(const Dictionary&) {
    return BXRUserPreferences::defaultUserPreferences().valueForKey(key).boolean();
}

// For conditions that are known but don't hold in this program. Without such a line
// evaluatePredicate would answer none, as for an unknown name, instead of false.
static bool notHere(const Dictionary&) { return false; }

// The lambdas capture nothing, since only such ones convert to function pointers. The condition
// for any what-to-watch card joins two preferences: with TV off and VOD on it holds. The calendar
// condition asks only whether an account is signed in, which makes it the exact opposite of
// IsSignedOut.
constexpr Word<Predicate> predicates[] = {
    {"JEUPreferencesPredicateIsRemindersSupported", [](auto&) { return bxe_isRemindersSupported(NSLocale::currentLocale()); }},
    {"JEUPreferencesPredicateIsVeyConfigurationKnown", [](auto&) { return areVeySettingsKnown(); }},
    {"JEUPreferencesPredicateIsSportsCardsEnabled", isOn<kJEUPrefQuembaVeySports>},
    {"JEUPreferencesPredicateIsStocksCardsEnabled", isOn<kJEUPrefQuembaVeyStocks>},
    {"JEUPreferencesPredicateIsWhatToWatchTVCardsEnabled", isOn<kJEUPrefQuembaVeyWhatToWatchTV>},
    {"JEUPreferencesPredicateIsWhatToWatchVODCardsEnabled", isOn<kJEUPrefQuembaVeyWhatToWatchVod>},
    {"JEUPreferencesPredicateIsAnyWhatToWatchCardsEnabled",
     [](auto& entry) { return isOn<kJEUPrefQuembaVeyWhatToWatchTV>(entry) || isOn<kJEUPrefQuembaVeyWhatToWatchVod>(entry); }},
    {"JEUPreferencesPredicateIsShakeFeedbackSupported", notHere},
    {"JEUPreferencesPredicateLaunchTimeSupported", notHere},
    {"JEUPreferencesPredicateNetLogSupported", notHere},
    {"JEUPreferencesPredicateIsQuembaCalendarEnabled", [](auto&) { return JEUAccount::isSignedIn(); }},
    {"JEUPreferencesPredicateIsSignedOut", [](auto&) { return !JEUAccount::isSignedIn(); }},
};

// Computed texts: "DynamicName"

using DynamicName = std::optional<std::string> (*)(const Dictionary& entry);

constexpr Word<DynamicName> dynamicNames[] = {
    {"JEUPreferencesDynamicNameNotificationsFooter", [](auto&) { return notificationsFooter(); }},
};

// What a tap counts as: "Analytics"

constexpr Word<JEUAnalytics::Plain> analyticsEvents[] = {
    {"manageWebHistory", JEUAnalytics::manageWebHistory},
    {"cookiesCleared", JEUAnalytics::cookiesCleared},
    {"everythingCleared", JEUAnalytics::everythingCleared},
    {"historyClearedFromSettings", JEUAnalytics::historyClearedFromSettings},
    {"openEULA", JEUAnalytics::openEULA},
    {"openMapsTOS", JEUAnalytics::openMapsTOS},
    {"openFeedback", JEUAnalytics::openFeedback},
    {"openHelpDiscussion", JEUAnalytics::openHelpDiscussion},
    {"openLegal", JEUAnalytics::openLegal},
    {"openMapsLegal", JEUAnalytics::openMapsLegal},
    {"openPrivacyPolicy", JEUAnalytics::openPrivacyPolicy},
    {"openWebPrefs", JEUAnalytics::openWebPrefs},
    {"remindersOpenedFromSettingsRoot", JEUAnalytics::remindersOpenedFromSettingsRoot},
    {"remindersOpenedFromSettingsMyStuff", JEUAnalytics::remindersOpenedFromSettingsMyStuff},
};

// Looking them up

template <class Words>
static auto meaningOf(const Words& words, const std::string& name) -> decltype(&std::begin(words)->meaning) {
    // A linear search for the exact name, case included; of two equal names the first would win.
    // The result points into a constant table, so it stays valid for the life of the program.
    const auto word = std::ranges::find_if(words, [&](auto& one) { return one.name == name; });
    return word == std::end(words) ? nullptr : &word->meaning;
}

// Searches without constructing the screen, so it can be asked about a name at no further cost.
bool isSettingsScreen(const std::string& viewController) { return meaningOf(screens, viewController) != nullptr; }

std::shared_ptr<UIViewController> makeSettingsScreen(const std::string& viewController, const Dictionary& entry) {
    const auto* make = meaningOf(screens, viewController);
    return make ? (*make)(entry) : nullptr;
}

bool isListSource(const std::string& delegateClass) { return meaningOf(listSources, delegateClass) != nullptr; }

std::shared_ptr<JEUSettingsMultistringDelegate> makeListSource(const std::string& delegateClass) {
    const auto* make = meaningOf(listSources, delegateClass);
    return make ? (*make)() : nullptr;
}

// Keeps three answers apart: JEUPreferencesPredicateNetLogSupported gives false through notHere,
// while a misspelt name gives none and runs no condition.
std::optional<bool> evaluatePredicate(const std::string& predicate, const Dictionary& entry) {
    const auto* holds = meaningOf(predicates, predicate);
    return holds ? std::optional((*holds)(entry)) : std::nullopt;
}

std::optional<std::string> dynamicName(const std::string& name, const Dictionary& entry) {
    const auto* compute = meaningOf(dynamicNames, name);
    return compute ? (*compute)(entry) : std::nullopt;
}

// A name that isn't in the table is dropped silently, so a misspelt one shows only as a missing
// event.
void logSettingsTap(const std::string& analytics) {
    if (const auto* event = meaningOf(analyticsEvents, analytics)) (*event)();
}

}  // namespace dulm
