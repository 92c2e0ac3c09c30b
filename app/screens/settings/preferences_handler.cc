/*
 * Sends reads and writes of the assistant's and mail's settings to the signed-in account: a key
 * that stands for a decision goes to the account itself, another to the account's assistant
 * preferences. Changes are counted, and a failed save is told once until a save succeeds again.
 * The rest serves the settings screens, with the dialog about maps and the footer that names the
 * first thing in the assistant's way.
 */
#include "app/screens/settings/preferences_handler.h"

#include "analytics/gateway/analytics.h"
#include "assistant/client/account_preferences.h"
#include "assistant/location/location_manager.h"
#include "assistant/notifications/permissions_manager.h"
#include "foundation/config/service_locator.h"
#include "platform/storage/file_manager.h"
#include "platform/storage/revocable_value.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/application.h"
#include "platform/system/bundle.h"
#include "platform/system/notification_center.h"
#include "platform/text/strings_table.h"
#include "platform_utils/device/device.h"
#include "ui/kit/dialogs/alert_view.h"
#include "ui/kit/dialogs/messages/refused_wish.h"

namespace dulm {

// Keys without a decision give nullopt, which sends valueForKey and setValue on to the assistant's
// preferences. Both rely on this one mapping, so a new decision has to be entered here.
static std::optional<JEUDecision> decisionWithKey(const std::string& key) {
    if (key == kJEUPrefQuembaVeyEnabled) return JEUDecision::VeyCards;
    if (key == kJEUPrefQuembaVeyLocationReporting) return JEUDecision::LocationReporting;
    if (key == kJEUPrefTessalineZirpoNotifications) return JEUDecision::MailCards;
    if (key == kJEUPrefTessalineBlockOtherEmailCards) return JEUDecision::OtherMailBlocked;
    return std::nullopt;
}

// Location reporting is asked of the location manager and not of the account's decision, so it can
// read differently from what setValue wrote. Signed out, the other decisions read false, while the
// assistant's keys read null, which means unknown and not off. The check for known settings also
// keeps the null result of ofAccount from being dereferenced.
Value BXEUserPreferencesQuembaHandler::valueForKey(const std::string& key) {
    const auto account = JEUAccount::currentAccount();
    const auto decision = decisionWithKey(key);
    if (decision == JEUDecision::LocationReporting) return JEULocationManager::currentAccountReportsLocation();
    if (decision) return account && account->hasAgreedTo(*decision);
    return areVeySettingsKnown() ? JEUVeyAccountPreferences::ofAccount(account)->objectForKeyedSubscript(key) : Value();
}

// Signed out, the value is dropped. Decisions take it as a boolean, the assistant's preferences as
// it is. Unlike reading, writing doesn't wait until the server's settings are known.
void BXEUserPreferencesQuembaHandler::setValue(const Value& value, const std::string& key) {
    const auto account = JEUAccount::currentAccount();
    if (!account) return;
    if (const auto decision = decisionWithKey(key))
        account->decide(*decision, value.boolean());
    else if (const auto preferences = JEUVeyAccountPreferences::ofAccount(account))
        preferences->setObject(value, key);
}

// Keys this handler keeps don't go through the user defaults, so only the others are synchronized
// here. A failed save of a decision is noticed by the observer set up in didMake.
void BXEUserPreferencesQuembaHandler::notifyPreferenceChange(const std::string& key, const Value&) {
    JEUAnalytics::settingsChanged(key);
    if (!shouldHandleKey(key)) tellUnless(NSUserDefaults::standardUserDefaults().synchronize());
}

void BXEUserPreferencesQuembaHandler::didMake() {
    NSNotificationCenter::defaultCenter().addObserver(this, kJEUAccountDecisionsDidChange, nullptr,
                                                      [this](auto&) { tellUnless(RevocableValue::areAllSaved()); });
}

/// Once, and not at each switch.
void BXEUserPreferencesQuembaHandler::tellUnless(bool isSaved) {
    // A good save arms the message again: refused, refused, saved, refused gives two messages.
    if (isSaved) return void(hasToldOfRefusal_ = false);
    const bool isSeen = UIApplication::sharedApplication().applicationState() != UIApplication::Background;
    // The background is tested first, so a refusal nobody could see leaves the flag alone and the
    // next one in the foreground is still told.
    if (isSeen && !hasToldOfRefusal_.exchange(true)) tellOfRefusedWish(RefusedWish::EndsWithProgram);
}

// The maps

bool BXEUserPreferencesQuembaHandler::shouldShowIncompatibleMapsWarningForKey(const std::string& key, const Value& value) {
    // Only turning the maps setting off calls for the warning.
    return key == kJEUPrefQuembaMapsEnabled && !value.boolean();
}

/// All four texts of the warning, in one language.
static std::optional<std::array<std::string, 4>> mapsDialogTexts() {
    // Languages are tried in the user's order. One whose file is missing, unreadable or short of a
    // text is passed over whole: with three of the four found, the next language gets its turn.
    for (const std::string& language : preferredLocalizations()) {
        const auto path = NSBundle::mainBundle().pathForResource("PreferencesPlist", "strings", language + ".lproj");
        const auto bytes = path ? NSFileManager::defaultManager().read(*path) : NSError("PreferencesPlist", 1);
        const auto table = bytes ? stringsTableFromText(bytes->view()) : bytes.error();
        if (!table) continue;
        std::array<std::string, 4> texts;
        // Texts are packed as they are found, so a missing one would shift those after it. That is
        // why the array counts only when all four are there. The order of the keys is the order in
        // which the dialog unpacks them.
        size_t found = 0;
        for (const char* key :
             {"SWITCH_BUTTON_TITLE", "CHANGE_MAPS_WARNING_DESCRIPTION", "SWITCH_MAPS_CONFIRM_BUTTON", "SWITCH_MAPS_USE_QUEMBA_BUTTON"})
            if (const auto text = table->find(key); text != table->end()) texts[found++] = text->second;
        if (found == texts.size()) return texts;
    }
    return std::nullopt;
}

bool BXEUserPreferencesQuembaHandler::didDisplayOptOutWarningWithUseQuembaMapsAction(std::function<void()> useQuembaMapsAction,
                                                                                     std::function<void()> useOtherMapsAction) {
    // On false no dialog has appeared and neither action will run, so the caller has to carry on
    // by itself.
    const auto texts = mapsDialogTexts();
    if (!texts) return false;
    const auto& [title, explanation, useOther, keep] = *texts;
    const auto dialog = FUEAlertView::dialog();
    dialog->setTitle(title);
    dialog->setSubtitle(explanation);
    dialog->addTitle(useOther, std::move(useOtherMapsAction));
    dialog->addTitle(keep, std::move(useQuembaMapsAction));
    dialog->show();
    return true;
}

// The assistant's page

bool areVeySettingsKnown() {
    const auto preferences = JEUVeyAccountPreferences::ofAccount(JEUAccount::currentAccount());
    return preferences && preferences->hasServerConfiguration();
}

// Key and text must change together, because the path through the system's settings differs:
// version 60000 is below 70000, so the key gets "_IOS6" and the older text goes with it.
static std::string footerText(const char* key, const char* newer, const char* older) {
    constexpr uint64_t firstWithItsOwnWays = 70000;  // 7.0
    const bool isOld = VRNDevice::currentDevice().iPhoneOSVersion() < firstWithItsOwnWays;
    return localizedStringForKey(format(isOld ? "%@_IOS6" : "%@", key), isOld ? older : newer, "PreferencesPlist");
}

// The first obstacle found wins, so the order matters. A first fetch under way is tested before
// unknown settings, since the settings are unknown during it too and the user would read of a
// missing connection instead of loading.
std::optional<std::string> notificationsFooter() {
    if (!JEUAccount::isSignedIn()) return localizedStringForKey("Sign in to use this.", "", "PreferencesPlist");
    auto& preferences = BXRUserPreferences::defaultUserPreferences();
    if (!preferences.valueForKey(kJEUPrefQuembaVeyEnabled).boolean()) return std::nullopt;
    const auto assistant = JEUVeyAccountPreferences::ofAccount(JEUAccount::currentAccount());
    if (assistant && assistant->isFirstFetchUnderWay()) return localizedStringForKey("VEY_SETTINGS_LOADING", "Loading…", "Vey");
    if (!areVeySettingsKnown())
        return localizedStringForKey("VEY_SETTINGS_UNAVAILABLE_TOAST_TEXT", "Quemba Vey requires an active internet connection", "Vey");
    if (!JEULocationManager::sharedLocationManager().isLocationServicesEnabled())
        return footerText("QUEMBA_VEY_NOTIFICATIONS_FOOTER_NO_LOCATION_SERVICES",
                          "To use Vey, you need to turn on Location Services. Open the Settings app, browse to Privacy, then Location "
                          "Services, then turn on Location Services and the Quemba app.",
                          "To use Vey, you need to turn on Location Services. Open the Settings app, browse to Privacy, then Location, "
                          "then turn on Location Services and the Quemba app.");
    const auto permissions = serviceInstance<JEUNotificationPermissionsManager>();
    // Without a permissions manager, notifications count as not allowed. The footer still appears
    // only if the user has them switched on in the assistant's settings.
    const bool isAllowed = permissions && permissions->currentStatus() == JEUNotificationPermissionsManager::Enabled;
    if (isAllowed || !preferences.valueForKey(kJEUPrefQuembaVeyNotificationsEnabled).boolean()) return std::nullopt;
    return footerText("QUEMBA_VEY_NOTIFICATIONS_FOOTER_NO_NOTIFICATIONS",
                      "Your device's settings may keep Quemba from notifying you. To fix this, open the Settings app, then the "
                      "Notifications Center, and turn on notifications for Quemba.",
                      "Your device's settings may keep Quemba from notifying you. To fix this, open the Settings app, then Notifications, "
                      "and turn on notifications for Quemba.");
}

}  // namespace dulm
