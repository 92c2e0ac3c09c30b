#pragma once
#include "watch_link/data/data_item.h"

namespace dulm {

// What phone and watch say of the phone's applications, in data items of the watch's home application:
//
//     mutedapps/<application>                  either: it is kept from notifying the watch
//     mute_reason/<application>                the phone: why
//     NotificationTimeTracker/<application>    the watch: when it notified last
//     friendlyappnames/<application>           the watch: its name

/// One application of the phone as the watch knows it: whether its notifications are kept from the watch, and why. The records of the link
/// are the state, and an object like this only a view of them. Main thread.
class BXRAppPreferences : public NSObject {
public:
    enum MuteReason : uint64_t { NoReason = 0, BecauseOfRichMailCards = 1 };
    static constexpr Date never = Date::since1970(0);

    explicit BXRAppPreferences(const std::string& bundleId);
    BXRAppPreferences(std::string bundleId, const BXRDataItemRecord::Ref& reason);  // null for none

    const std::string& bundleId() const { return bundleId_; }
    std::string displayName() const;  // the watch's, else a name that we know, else the id
    Date lastNotifiedTime() const { return lastNotifiedTime_; }
    bool isMuted() const { return muteDataItemPath_.has_value(); }
    uint64_t muteReason() const { return muteReason_; }
    std::string muteReasonString() const;  // empty for most
    void setMuteReason(uint64_t reason);   // only while it is muted

private:
    friend struct BXRAppPreferencesUtil;
    void takeRecord(const BXRDataItemRecord& record);
    void writeMuteReason(uint64_t reason);
    void deleteMuteReasons();

    const std::string bundleId_;
    std::optional<std::string> displayName_;
    Date lastNotifiedTime_ = never;
    std::optional<std::string> muteDataItemPath_, muteReasonDataItemPath_;
    uint64_t muteReason_ = NoReason;
};

/// Blocks applications from notifying the watch, and lets them again. The watch learns of it as of any data item. What the disk refuses is
/// an error, and not done until there is room. Does nothing before the link is brought up. Main thread.
struct BXRAppPreferencesUtil {
    using App = std::shared_ptr<BXRAppPreferences>;

    static std::map<std::string, App> appRecordsByBundleId();                   // all that some record names
    static App appPreferenceByBundleId(const std::string& bundleId);            // null when none does
    static Result<> setMutedForApp(BXRAppPreferences& app, bool muted);         // unmuting removes the watch's own records, too
    static Result<> setMutedForAppBundleId(const std::string& id, bool muted);  // of an application that some record names
    static Result<> setMuted(bool muted, const std::string& forApp, uint64_t withReason);

    /// Mail of the phone's other applications would come to the watch twice beside rich mail cards. So they are blocked while somebody has
    /// the phone who wants both, and only those that the user hasn't blocked anyway. To be called when that may have changed.
    static Result<> blockOtherMailAppsBesideMailCards();

    static constexpr const char* mutes = "/mutedapps/";
    /// The application that a mute, a notification time or a name is about; none for other records, and where it can't be muted.
    static std::optional<std::string> appDescribedBy(const BXRDataItemRecord& record);
    static Date timeFromNotificationTimeTrackerRecord(const BXRDataItemRecord& record);  // `never` where it has none
    static bool isMutableAppId(const std::string& bundleId);
};

}  // namespace dulm
