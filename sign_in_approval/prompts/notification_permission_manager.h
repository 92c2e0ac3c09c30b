#pragma once
#include "platform/base/date.h"
#include "platform/base/object.h"

namespace dulm {

class VOBNotificationPermissionManager;

class VOBNotificationPermissionManagerDelegate {
public:
    virtual ~VOBNotificationPermissionManagerDelegate() = default;
    /// Has the last word, and puts the question when it says yes.
    virtual bool notificationPermissionManagerShouldAsk(VOBNotificationPermissionManager&) { return false; }
};

/// Says when to ask the user to allow notifications: three times at most, and again only after 30 days or with the fifth prompt. Counts
/// in the user defaults. One thread at a time.
class VOBNotificationPermissionManager : public NSObject {
public:
    std::weak_ptr<VOBNotificationPermissionManagerDelegate> delegate;

    bool tryToAskNotificationPermission();  // once for each prompt that comes
    bool shouldAskNotificationPermission();
    void notificationPermissionAsked();
    void notificationPermissionNotAsked();

    Date notificationPermissionLastAskedDate() const;
    int64_t numberOfPromptSinceNotificationPermissionLastAsked() const;
    uint64_t permissionsCount() const;
};

}  // namespace dulm
