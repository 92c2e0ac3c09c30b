/*
 * Reads and writes the link's records about the phone's applications. Reading folds the mutes,
 * notification times and names that any device has written into one object per application and
 * adds the reason for its mute. Changes go out as data items, and an object takes on a new mute
 * state only when the write has succeeded. For mail beside rich cards, the records found are
 * compared with what the account wants, and blocks are set or lifted in one batch.
 */
#include "phone_sources/app_preferences.h"

#include "accounts/account.h"
#include "foundation/config/preference_keys.h"
#include "platform/base/retry.h"
#include "platform/base/text.h"
#include "platform/storage/user_defaults.h"
#include "platform/text/strings_table.h"
#include "watch_link/data/mirrored_items.h"
#include "watch_link/messages/data_bundle.h"
#include "watch_link/wearable_service.h"

namespace dulm {

constexpr const char *reasons = "/mute_reason/", *times = "/NotificationTimeTracker/", *names = "/friendlyappnames/";
constexpr const char *reasonField = "mute_reason", *timeField = "t";

// In the order in which they are muted.
constexpr const char* otherMailApps[] = {"com.apple.mobilemail", "com.quemba.Zirpo", "com.quemba.tovrina"};
constexpr const char* allOtherMail = "other_mail";  // has a reason for as long as they are to be blocked, whichever the user lets through

constexpr std::string_view appsThatAreNeverMuted[] = {
    "brisken",
    "com.brisken.shell",
    "com.quemba.brisken.hvq",
    "com.quemba.brisken.wearable.app",
    "com.quemba.brisken.apps.wearable.settings",
    "com.quemba.Dulm.enterprise",
    "com.quemba.Dulm.dev",
    "com.quemba.Dulm",
};

// Null until the link is brought up, which is why the public functions ask before they use it.
static std::shared_ptr<BXRDataService> items() { return BXRWearableService::sharedInstance().dataService(); }

static std::string ownPath(const char* area, const std::string& app) { return addressOfPhonesItem(area + app); }

// Which application a record is about

static std::string appOfRecord(const BXRDataItemRecord& record) {
    // "mutedapps/test.chat" gives "test.chat". A path without a second part gives an empty string,
    // which callers take for no application.
    const auto parts = split(record.dataItem()->relativePath(), "/");
    return parts.size() > 1 ? parts[1] : "";
}

std::optional<std::string> BXRAppPreferencesUtil::appDescribedBy(const BXRDataItemRecord& record) {
    const std::string app = appOfRecord(record);
    // Reasons are left out: a reason alone doesn't make an application known, so the entry for all
    // other mail doesn't turn up as one.
    const bool isDescription = isItemOf(record, mutes) || isItemOf(record, times) || isItemOf(record, names);
    return isDescription && !app.empty() && app != "(null)" && isMutableAppId(app) ? std::optional(app) : std::nullopt;
}

bool BXRAppPreferencesUtil::isMutableAppId(const std::string& bundleId) {
    return std::ranges::find(appsThatAreNeverMuted, bundleId) == std::end(appsThatAreNeverMuted);
}

// One application

static BXRDataItemRecord::Ref reasonOf(const std::string& app) {
    const auto found = items() ? items()->itemsOf({reasons + app + "/"}) : BXRDataService::Records();
    return found.empty() ? nullptr : found[0];
}

BXRAppPreferences::BXRAppPreferences(const std::string& bundleId) : BXRAppPreferences(bundleId, reasonOf(bundleId)) {}

// The path is kept even if the record has no readable content, so that deleteMuteReasons can still
// remove it.
BXRAppPreferences::BXRAppPreferences(std::string bundleId, const BXRDataItemRecord::Ref& reason) : bundleId_(std::move(bundleId)) {
    if (!reason) return;
    muteReasonDataItemPath_ = reason->dataItem()->path();
    if (const auto bundle = reason->dataItem()->data() ? reason->dataItem()->dataBundle() : nullptr)
        muteReason_ = uint32_t(valueInBundle(*bundle, reasonField)->valueInt());
}

std::string BXRAppPreferences::displayName() const {
    if (displayName_) return *displayName_;
    if (bundleId_ == "com.quemba.tovrina") return "Tovrina";
    if (bundleId_ == "com.quemba.Zirpo") return "ZIrpo";
    if (bundleId_ == "com.apple.mobilemail") return "Apple Mail";
    return bundleId_;
}

std::string BXRAppPreferences::muteReasonString() const {
    return muteReason_ == BecauseOfRichMailCards ? localizedStringForKey("MUTED_BECAUSE_OF_EMAIL", "Blocked to enable rich Zirpo cards")
                                                 : "";
}

void BXRAppPreferences::setMuteReason(uint64_t reason) {
    // The check is here and not in writeMuteReason, because setMuted has to write the reason while
    // the application isn't muted yet.
    if (isMuted()) writeMuteReason(reason);
}

void BXRAppPreferences::writeMuteReason(uint64_t reason) {
    // Comes first, as it clears both fields that are set next, and as the former reason may lie at
    // another path and would otherwise stay beside the new one.
    deleteMuteReasons();
    muteReasonDataItemPath_ = ownPath(reasons, bundleId_);
    muteReason_ = reason;
    const auto bundle = make<BFZDataBundle>();
    // Stored in 32 bits with a sign and read back through uint32_t, so a reason above 2^31 doesn't
    // return as a huge 64-bit number.
    bundle->fieldArray().add(BXRDataBundleUtil::buildIntFieldWithName(reasonField, int32_t(reason)));
    mirrorItem(*muteReasonDataItemPath_, *bundle);
}

void BXRAppPreferences::deleteMuteReasons() {
    muteReason_ = NoReason;
    // The path is emptied before the removal, so a second call, as setMuted makes when unmuting,
    // removes nothing more.
    if (const auto path = std::exchange(muteReasonDataItemPath_, {})) removeMirroredItem(*path);
}

void BXRAppPreferences::takeRecord(const BXRDataItemRecord& record) {
    const auto& data = record.dataItem()->data();
    if (isItemOf(record, BXRAppPreferencesUtil::mutes)) {
        // One live mute from any device is enough. A deleted one is skipped rather than clearing
        // the path, since another device's mute may have been seen already.
        if (!record.isDeleted()) muteDataItemPath_ = record.dataItem()->path();
    } else if (isItemOf(record, times)) {
        // With several watches the latest time counts, whatever the order of the records.
        lastNotifiedTime_ = std::max(lastNotifiedTime_, BXRAppPreferencesUtil::timeFromNotificationTimeTrackerRecord(record));
    } else if (isItemOf(record, names) && data && !data->empty()) {
        // The name ends at the first zero byte, if there is one. Bytes that aren't UTF-8 give no
        // name, and displayName falls back to its other choices.
        displayName_ = textFromUtf8(data->view().substr(0, data->view().find('\0')));
    }
}

Date BXRAppPreferencesUtil::timeFromNotificationTimeTrackerRecord(const BXRDataItemRecord& record) {
    const auto bundle = record.dataItem()->data() ? record.dataItem()->dataBundle() : nullptr;
    if (!bundle) return BXRAppPreferences::never;
    // Text that isn't a number counts as 0, which is the same moment as `never`.
    return Date::since1970(double(integerFromText(valueInBundle(*bundle, timeField)->valueString())));
}

// All of them

std::map<std::string, BXRAppPreferencesUtil::App> BXRAppPreferencesUtil::appRecordsByBundleId() {
    std::map<std::string, App> apps;
    if (!items()) return apps;
    std::map<std::string, BXRDataItemRecord::Ref> reasonsByApp;  // each question of its own would read the whole table, contacts and all
    for (const auto& record : items()->itemsOf({reasons})) reasonsByApp[appOfRecord(*record)] = record;
    // Deleted records are asked for as well, so an application whose only mute was lifted is still
    // listed, as not muted.
    for (const auto& record : items()->itemsOf({mutes, times, names}, true)) {
        const auto id = appDescribedBy(*record);
        if (!id) continue;
        App& app = apps[*id];
        // Looking up an application without a reason yields null, which the constructor takes for
        // none.
        if (!app) app = make<BXRAppPreferences>(*id, reasonsByApp[*id]);
        app->takeRecord(*record);
    }
    return apps;
}

// Reads the records of all applications to find one. Use the map itself when asking about several.
BXRAppPreferencesUtil::App BXRAppPreferencesUtil::appPreferenceByBundleId(const std::string& bundleId) {
    const auto apps = appRecordsByBundleId();
    const auto app = apps.find(bundleId);
    return app == apps.end() ? nullptr : app->second;
}

Result<> BXRAppPreferencesUtil::setMutedForApp(BXRAppPreferences& app, bool muted) {
    if (muted == app.isMuted() || !items()) return {};
    if (muted) {
        const std::string path = ownPath(mutes, app.bundleId());
        // The record's existence is the mute, so its content is empty.
        mirrorItem(path, *make<BFZDataBundle>());
        const Result<> written = mirroredItemIsWritten(path);
        // On failure the object still says that it isn't muted, so a repeated call tries again
        // instead of returning early.
        if (written) app.muteDataItemPath_ = path;
        return written;
    }
    Result<> written;
    // Goes by the records and not by the path in the object, which remembers one mute, while the
    // phone and several watches may each have written their own.
    for (const auto& record : items()->itemsOf({mutes})) {
        if (appOfRecord(*record) != app.bundleId()) continue;
        const std::string& path = record->dataItem()->path();
        removeMirroredItem(path);
        // The first error is kept, but the remaining mutes are removed all the same.
        if (written) written = mirroredItemIsWritten(path);
    }
    app.deleteMuteReasons();
    if (written) app.muteDataItemPath_.reset();
    return written;
}

// An application that no record names is left alone and reported as success, whereas setMuted
// creates an object for it.
Result<> BXRAppPreferencesUtil::setMutedForAppBundleId(const std::string& id, bool muted) {
    const App app = appPreferenceByBundleId(id);
    return app ? setMutedForApp(*app, muted) : Result<>();
}

Result<> BXRAppPreferencesUtil::setMuted(bool muted, const std::string& forApp, uint64_t withReason) {
    if (!items()) return {};
    const App known = appPreferenceByBundleId(forApp);
    const App app = known ? known : make<BXRAppPreferences>(forApp);
    if (muted) app->writeMuteReason(withReason);  // first, so that no block is ever without it
    // If the application is muted already this returns at once, and only the reason has changed.
    const Result<> written = setMutedForApp(*app, muted);
    if (!muted) app->deleteMuteReasons();  // also one whose block was never written
    return written;
}

// Beside rich mail cards

static BXRDataItemInternal::Ref reasonToBlock(const char* id) {
    const auto reason = make<BFZDataBundle>();
    reason->fieldArray().add(BXRDataBundleUtil::buildIntFieldWithName(reasonField, BXRAppPreferences::BecauseOfRichMailCards));
    const auto item = make<BXRDataItemInternal>(ownPath(reasons, id));
    item->setData(reason->data());
    return item;
}

/// Earlier versions kept it for whoever had the phone.
static void takeOverFormerChoice(JEUAccount* account) {
    auto& defaults = NSUserDefaults::standardUserDefaults();
    const Value former = defaults.objectForKey(kJEUPrefTessalineBlockOtherEmailCards);
    if (former.isNull()) return;
    if (former.boolean() && account && account->hasAgreedTo(JEUDecision::MailCards)) {
        // With this reason in place the caller finds blocking records and adds no blocks, so
        // applications that were let through under the former choice stay that way.
        mirrorItem(reasonToBlock(allOtherMail));
        account->decide(JEUDecision::OtherMailBlocked, true);
    }
    // Also done when the choice wasn't taken over, so it can't pass to an account that signs in
    // later.
    defaults.removeObject(kJEUPrefTessalineBlockOtherEmailCards);
}

namespace {
// Shared by the whole program, so that at most one repeated attempt is waiting.
struct Blocking : NSObject {
    Retry retry{Retry::disk};
};
}  // namespace

static Result<> blockOtherMailApps() {
    const auto apps = BXRAppPreferencesUtil::appRecordsByBundleId();
    std::vector records{reasonToBlock(allOtherMail)};
    for (const char* id : otherMailApps) {
        // What is muted already gets no reason from here. Lifting the blocks later goes by the
        // reason and so leaves the user's own mutes in place.
        if (const auto app = apps.find(id); app != apps.end() && app->second->isMuted()) continue;
        records.push_back(reasonToBlock(id));
        records.emplace_back(make<BXRDataItemInternal>(ownPath(BXRAppPreferencesUtil::mutes, id)))->setData(make<BFZDataBundle>()->data());
    }
    return items()->setDataItems(records, *appKeyProtoForHomeApp()).error();
}

/// All at once, here and there: a program that dies has done all or nothing.
Result<> BXRAppPreferencesUtil::blockOtherMailAppsBesideMailCards() {
    if (!items()) return {};
    const auto account = JEUAccount::currentAccount();
    // Must precede the next line, as it may record the very decision that is asked for there.
    takeOverFormerChoice(account.get());
    const bool isWanted = account && account->hasAgreedTo(JEUDecision::MailCards) && account->hasAgreedTo(JEUDecision::OtherMailBlocked);
    std::vector<std::string> blocking;
    for (const auto& reason : items()->itemsOf({reasons})) {
        const std::string app = appOfRecord(*reason);
        // Mutes without a reason, or with another one, are not among those to be lifted.
        if (app.empty() || make<BXRAppPreferences>(app, reason)->muteReason() != BXRAppPreferences::BecauseOfRichMailCards) continue;
        blocking.insert(blocking.end(), {reason->dataItem()->path(), ownPath(mutes, app)});
    }
    auto& retry = shared<Blocking>().retry;
    retry.stop();
    // Goes on in two cases: blocks are wanted and there are none, or they aren't wanted and there
    // are some. If they are wanted and any reason is left, nothing is blocked anew, even if the
    // user has since let one application through.
    if (isWanted != blocking.empty()) return {};
    const auto done = isWanted ? blockOtherMailApps() : items()->deleteDataItemsWithAppKey(*appKeyProtoForHomeApp(), blocking);
    // The whole function runs again later and decides afresh, so a wish that has changed by then
    // is respected. The stop above drops an attempt still waiting from an earlier call.
    if (!done) retry.later(mainQueue(), blockOtherMailAppsBesideMailCards);
    return done;
}

}  // namespace dulm
