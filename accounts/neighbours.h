#pragma once
#include "platform/url/url.h"
#include "sso/identity.h"
#include "sso/oauth2/errors.h"

namespace dulm {

// What the accounts need of the features and screens above them. They find the four protocols at the end of each section through the
// service locator, and do without those that nobody has bound. All are called on the main thread.

class JEUAccount;

// The assistant

class JEUVeyAccountPreferencesProtocol {
public:
    virtual ~JEUVeyAccountPreferencesProtocol() = default;
    virtual void fetchSettings() = 0;
    virtual void saveAccountConfigurationIfNeeded() = 0;
};

class JEUReminderManagerProtocol {
public:
    virtual ~JEUReminderManagerProtocol() = default;
    virtual void setAutoRefreshEnabled(bool enabled) = 0;
    virtual void setEnabled(bool enabled) = 0;
};

/// Makes what an account keeps for the assistant. The account owns all of it, so none may own the account.
class JEUAccountAssistant {
public:
    virtual ~JEUAccountAssistant() = default;
    virtual std::shared_ptr<JEUVeyAccountPreferencesProtocol> makeVeyPreferences(const std::shared_ptr<JEUAccount>& account) = 0;
    virtual std::shared_ptr<JEUReminderManagerProtocol> makeReminderManager() = 0;
    virtual std::shared_ptr<NSObject> makeGeofenceManager() = 0;
    virtual std::shared_ptr<NSObject> makeNotificationManager(const std::shared_ptr<NSObject>& geofenceManager) = 0;
    virtual std::shared_ptr<NSObject> parsePlaceSuggestion(const Data& data) = 0;  // an HXBPlaceSuggestion; null when it is none
};

// The search

struct JEUSearchDomainCheckResponse : NSObject {
    JEUSearchDomainCheckResponse(NSURL searchURL, std::vector<std::string> userIDs)
        : searchURL(std::move(searchURL)), userIDs(std::move(userIDs)) {}
    const NSURL searchURL;
    const std::vector<std::string> userIDs;  // whom the host sees in the request's cookies
};

/// Posted by the search on the main thread after each check of its own, with the response.
inline constexpr const char* kSearchDomainCheckResponseNotification = "kSearchDomainCheckResponseNotification";
inline constexpr const char* kSearchDomainCheckResponseUserInfoKey = "kSearchDomainCheckResponseUserInfoKey";

class JEUAccountSearch {
public:
    virtual ~JEUAccountSearch() = default;
    virtual std::shared_ptr<NSObject> makeActionsManager() = 0;
    virtual std::string quembaSearchBaseURLString() = 0;  // ends with "/"
    virtual std::string quembaSearchHost() = 0;
    /// Sends the shared cookies along, and answers on the main queue.
    virtual void fetchSearchDomainCheckWithHost(const std::string& host,
                                                ResultCallback<std::shared_ptr<JEUSearchDomainCheckResponse>> completion) = 0;
};

// Web views and dialogs

/// The newer web views have cookies of their own, so they are signed in apart from the application.
class JEUAccountWebViews {
public:
    virtual ~JEUAccountWebViews() = default;
    /// In place of whoever was to be signed in before; null: nobody is any more.
    virtual void signInToIdentity(const SSOIdentity::Ref& identity) = 0;
    virtual void deleteLocalStorage() = 0;
};

/// Asks before something is destroyed: an alert with the error icon, a destructive button and a cancel button.
class JEUAccountDialogs {
public:
    struct Confirmation {
        std::string subtitle, destructiveTitle;
        std::string destructiveAutomationIdentifier, cancelAutomationIdentifier;
        std::function<void()> destructiveAction;
    };
    virtual ~JEUAccountDialogs() = default;
    virtual void show(Confirmation confirmation) = 0;
};

}  // namespace dulm
