#pragma once
#include "fetcher/connection/http_fetcher_service.h"
#include "sso/oauth2/errors.h"
#include "voice/relay/voice_actions.h"

namespace dulm {

/// Posted on the main thread once the service has taken a new reminder, with a list of HXBMinimumDataVersion, which may be empty.
inline constexpr const char* kJEUReminderListUpdatedNotification = "kJEUReminderListUpdatedNotification";
inline constexpr const char* kJEUReminderUpdatedMinDataVersionsKey = "kJEUReminderUpdatedMinDataVersionsKey";

struct BXESearchActionsError {
    static constexpr const char* domain = "com.quemba.BXESearchActionsManager";
    enum Code : int64_t { UnreadableAnswer = 1, CannotExecute = 2, NoAutoSendInfo = 3, MissingExtra = 4, NoRecipients = 5 };
};

/// Does for one account what its user has asked for by voice: makes an action of the search's answer fit this phone before the watch shows
/// it, and carries it out once the user has agreed. A reminder is confirmed to the search; a mail is sent. Lives on the main thread.
class BXESearchActionsManager : public NSObject {
public:
    static std::shared_ptr<BXESearchActionsManager> ofCurrentAccount();  // null for the guest
    BXESearchActionsManager();                                           // for the account, which keeps it

    void processActionFromServer(OBRActionV2& action, Job done);              // which may come later, on the main thread
    void executeAction(const OBRActionV2& action, ErrorCallback completion);  // answers once, perhaps at once

private:
    using Answered = ResultCallback<Dictionary>;
    void executeModularAction(const OBRModularAction& modular, const OBRActionV2& action, ErrorCallback completion);
    void handleHttpExecutionInfo(const OBRHttpExecutionInfo& info, const OBRActionV2& action, ErrorCallback completion);
    void executeLegacyReminder(const OBRAddReminderAction& reminder, const OBRActionV2& action, ErrorCallback completion);
    void makeActionConfirmationRequestWithBasePath(const std::string& path, const OBRActionV2& action, Answered answered);
    std::shared_ptr<BVKHTTPFetcher> fetcherWithURL(const NSURL& url);
    void notifyRemindersUpdatedWithCompletionResponse(const Value& answer);

    const std::shared_ptr<BVKHTTPFetcherService> fetcherService_ = make<BVKHTTPFetcherService>();
    PBExtensionRegistry extensionRegistry_;
};

}  // namespace dulm
