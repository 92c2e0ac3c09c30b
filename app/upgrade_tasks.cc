/*
 * Brings what an earlier version stored in line with the running one, and counts launches.
 * performUpgradeTasks goes on only if the preferences report a first launch since an upgrade; it
 * then hands the previous version to one migration after another, and some of these act on a range
 * of versions only. The launch counter is set to 0 here and raised by
 * updateNumberOfLaunchesOfCurrentVersion, so for an upgrade launch to be counted, that call has to
 * come second.
 */
#include "app/upgrade_tasks.h"

#include "accounts/current_account_manager.h"
#include "accounts/web/cookie_jars.h"
#include "analytics/gateway/analytics.h"
#include "foundation/categories/locale_facts.h"
#include "foundation/config/file_paths.h"
#include "foundation/config/user_preferences.h"
#include "platform/storage/user_defaults.h"
#include "platform/text/unicode.h"

namespace dulm {

constexpr double secondsOfARatingDay = 86400;

static bool versionIsBefore(const std::string& a, const std::string& b) { return compare(a, b, kCFCompareNumerically) < 0; }
// Strictly later than 3.0.0, so 3.0.0 itself doesn't count. Digits compare as numbers, which puts
// 3.10 after 3.9.
static bool versionHadQuembaVey(const std::string& version) { return versionIsBefore("3.0.0", version); }
static bool versionHadBrowseMode(const std::string& version) { return versionIsBefore("4.0.0", version); }

static void scheduleRatingsRequest() {
    const Value rules = BXRUpdatableResource::updatableResourceFromFile("ShouldRequestRating.plist", [](auto&) {})->resourceData();
    const Value& rule = rules["SupportedLanguages"][bxr_preferredLanguage()];
    // A language without a rule leaves a date stored earlier as it is.
    if (rule.isNull()) return;
    const Date start = Date::now() + double(rule["DaysAfterLaunch"].int64()) * secondsOfARatingDay;
    NSUserDefaults::standardUserDefaults().setObject(start, kJEURatingsRequestStartDateKey);
}

static void resetToutSettingsOnUpgrade(const std::string& previous) {
    // True for 3.1 and 4.0.0, false for 3.0.0 and 4.0.1.
    if (versionHadQuembaVey(previous) && !versionHadBrowseMode(previous))
        NSUserDefaults::standardUserDefaults().setObject(false, kJEUPrefVeyShouldHideOptInToutKey);
}

static void removeRUPShortcutsData() {
    NSUserDefaults::standardUserDefaults().removeObject("kRUPShortcutsKey");
    NSUserDefaults::standardUserDefaults().synchronize();
    (void)NSFileManager::defaultManager().remove(BXRFilePaths::filePaths().libraryPathWithName("objects.db"));
}

static void upgradeResultFilterSettings(const std::string& previous) {
    if (!versionIsBefore(previous, "4.1")) return;
    auto& preferences = BXRUserPreferences::defaultUserPreferences();
    // Turns 2 into 1 and the rest into 0. A second run would turn that 1 into 0, which the version
    // check above prevents at later upgrades.
    preferences.setValue(preferences.valueForKey(kJEUPrefResultFilter).int64() == 2 ? 1 : 0, kJEUPrefResultFilter);
}

void performUpgradeTasks() {
    const BXRUserPreferences& preferences = BXRUserPreferences::defaultUserPreferences();
    NSUserDefaults& defaults = NSUserDefaults::standardUserDefaults();
    if (!preferences.isFirstLaunchSinceUpgrade()) return;
    JEUAnalytics::appUpgradedFrom(preferences.previousVersion());
    scheduleRatingsRequest();
    // A fresh install leaves before the migrations, but its ratings date has been set by then.
    if (preferences.isFirstLaunch()) {
        defaults.setObject(true, kJEUNeedToReportAppInstallByPing);
        return JEUAnalytics::appFirstLaunched();
    }
    const std::string previous = preferences.previousVersion().value_or("");
    defaults.setObject(0, kJEUNumberOfLaunchesOfCurrentVersion);
    resetToutSettingsOnUpgrade(previous);
    serviceInstance<JEUCurrentAccountManager>()->performUpgradeTasksFromVersion(previous);
    JEUCookieJars::jars().performUpgradeTasksFromPreviousVersion(previous);
    removeRUPShortcutsData();
    upgradeResultFilterSettings(previous);
}

void updateNumberOfLaunchesOfCurrentVersion() {
    NSUserDefaults& defaults = NSUserDefaults::standardUserDefaults();
    // The cap comes before the addition, so the count stays at INT64_MAX instead of overflowing.
    defaults.setObject(std::min(defaults.integerForKey(kJEUNumberOfLaunchesOfCurrentVersion), INT64_MAX - 1) + 1,
                       kJEUNumberOfLaunchesOfCurrentVersion);
}

}  // namespace dulm
