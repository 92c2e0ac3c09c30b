#pragma once
#include <deque>

#include "accounts/untold_decisions.h"
#include "assistant/card_rules/configuration.h"
#include "assistant/client/tarnwell_client.h"
#include "foundation/async/pending_call.h"
#include "messages/assistant/location.proto.h"
#include "platform/base/retry.h"

namespace dulm {

// Notifications, with the preferences as sender. A change of a list, of home or of work is told by `kJEUPrefDidChangeNotification`.
inline constexpr const char* JEUVeyAccountPreferencesDidChangeNotification = "JEUVeyAccountPreferencesDidChangeNotification";  // fetched
inline constexpr const char* kJEUVeyConfigurationPendingChangesNotification = "kJEUVeyConfigurationPendingChangesNotification";

/// One account's settings of the assistant, by the keys that begin with `kJEUPrefQuembaVey`. The server keeps them; here, only
/// what it hasn't got yet outlasts the program. A change shows at once, and waits for the next request to take it along. Home and work go
/// out by themselves, and are taken back when that fails.
///
/// Only one request about the settings is on its way at a time, so that no change overtakes another and no answer undoes one. What
/// hasn't got through is tried again after a while, at once when the network changes or the user leaves the application, returns to it, or
/// returns to this account, and at the next launch. An opt-in or -out goes out in the same row, and only once: the user may have opted out
/// on another device since. Lives on the main thread.
class JEUVeyAccountPreferences : public NSObject, public JEUVeyAccountPreferencesProtocol, public JEUDecisionMessenger {
public:
    static std::shared_ptr<JEUVeyAccountPreferences> ofAccount(const JEUAccount::Ref& account);  // null unless there is one, opted in
    explicit JEUVeyAccountPreferences(const JEUAccount::Ref& account) : account_(account) {}

    bool hasServerConfiguration() const { return hasServerConfiguration_; }
    bool isFirstFetchUnderWay() const { return changesOnTheirWay_ && !hasServerConfiguration_ && !hasFailed_; }
    /// Null for what isn't set. Home and work are addresses, the line-up is its message, teams and stocks are lists of theirs.
    Value objectForKeyedSubscript(const std::string& key) const;
    void setObject(const Value& value, const std::string& key);

    // Teams and stocks; for any other key there are none. The server keeps the newest first, so only index 0 outlasts its answer.
    size_t preferenceCountForKey(const std::string& key) const { return listForKey(key).size(); }
    Value preferenceForKey(const std::string& key, size_t index) const;                    // null past the end
    void insertPreference(const Value& preference, const std::string& key, size_t index);  // unless it is followed already
    void removePreferenceForKey(const std::string& key, size_t index);

    void fetchSettings() override;  // which saves, too
    void saveAccountConfigurationIfNeeded() override;
    void notifyAndSave();  // in 15 seconds
    bool hasPendingChanges() const { return pendingChanges_->serializedSize() > 0; }

    /// For the client, which has to tell the answer to the function that it gets. It gets none when there is nothing to take along now.
    JEUTarnwellClient::Completion addPendingChangesToPayload(HXBRequestPayload& payload);

private:
    using Response = JEUTarnwellClient::Response;
    using Configuration = std::shared_ptr<HXBTarnwellConfiguration>;

    void didMake() override;
    bool maySendRequests() const;
    bool canTell(const JEUAccount& account, JEUDecision decision) override;
    void tell(const JEUAccount::Ref& account, const std::vector<JEUDecision>& decisions, ErrorCallback completion) override;
    Array listForKey(const std::string& key) const;
    void record(const HXBTarnwellConfiguration& change);
    void keepChanges() const;
    void restoreChanges();
    void postChangeOfKey(const std::string& key);

    std::optional<std::string> addressOfPlace(HXBLocation_Alias alias) const;
    void editPlace(HXBLocation_Alias alias, const std::string& address);
    void placeEditWasAnswered(const Response& response);

    void sendNextRequest();
    void addSettingsQuery(HXBRequestPayload& payload);
    Response withConfiguration(const Response& response) const;
    void takeAnswer(const Response& response);
    void takePlaces(const HXBEntryResponse& entries);

    const std::weak_ptr<JEUAccount> account_;
    bool hasServerConfiguration_ = false, wantsFetch_ = false, hasFailed_ = false;
    bool isOptInWaiting_ = false;                                     // for the answer to the request on its way
    Configuration configuration_ = make<HXBTarnwellConfiguration>();  // the server's, with all changes made
    Configuration pendingChanges_ = make<HXBTarnwellConfiguration>();
    Configuration changesOnTheirWay_;                      // not null exactly while a request is
    std::map<HXBLocation_Alias, std::string> places_;      // the server's
    std::deque<std::shared_ptr<HXBLocation>> placeEdits_;  // that it hasn't answered, the oldest first
    PendingCall delayedSave_;
    Retry retry_{Retry::service};
};

/// Tells the user, and the analytics, why home or work stays as it was.
void showPlaceEditError(const NSError& error);

}  // namespace dulm
