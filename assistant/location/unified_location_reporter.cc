#include "assistant/location/unified_location_reporter.h"

#include "accounts/current_account_manager.h"
#include "foundation/logging/log.h"
#include "platform/system/notification_center.h"

namespace dulm {

using Reporter = JEUUnifiedLocationReporter;

void Reporter::didMake() {
    auto& center = NSNotificationCenter::defaultCenter();
    for (const char* change : {kJEUCurrentAccountDidChange, kJEUAccountDecisionsDidChange})
        center.addObserver(this, change, nullptr, [this](auto&) { makeCurrentSSOIdentityReportable(); });
    center.addObserver(this, ULRManagerServerSettingsDidChangeNotification, nullptr,
                       [this](const NSNotification& notification) { serverSettingsDidChange(notification); });
    JEUUntoldDecisions::all().add(strong(this));
}

const std::shared_ptr<ULRManagerProtocol>& Reporter::unifiedReporter() {
    if (!unifiedReporter_) unifiedReporter_ = serviceForProtocol<ULRManagerProtocol>();
    return unifiedReporter_;
}

void Reporter::optUserIn() {
    const auto account = JEUAccount::currentAccount();
    if (!account || !account->isOptedInToVey()) return logError("Could not sign user in, aborting opt in");
    account->decide(JEUDecision::LocationReporting, true);
    account->decide(JEUDecision::LocationHistory, true);
}

// Whom the library may report

/// Null for nobody; none while the disk can't say who it is.
static std::optional<SSOIdentity::Ref> identityThatMayReport() {
    const auto account = JEUAccount::currentAccount();
    if (!account && serviceInstance<JEUCurrentAccountManager>()->currentAccountID().empty()) return nullptr;
    const auto identity = account ? account->identity() : nullptr;
    if (!identity || !account->areDecisionsKnown()) return std::nullopt;
    // Once the service knows that there is to be no history, the library keeps none. Until then, nothing but this tells it.
    const bool endsHistory = !account->hasAgreedTo(JEUDecision::LocationHistory) && account->isUntold(JEUDecision::LocationHistory);
    const bool mayReport = account->isOptedInToVey() && account->hasAgreedTo(JEUDecision::LocationReporting) && !endsHistory;
    return mayReport ? identity : nullptr;
}

void Reporter::makeCurrentSSOIdentityReportable() {
    if (!unifiedReporter()) return;
    const auto identity = identityThatMayReport();
    if (!identity) {
        const bool isAnothers = reportable_ && reportable_->userID() != serviceInstance<JEUCurrentAccountManager>()->currentAccountID();
        if (isAnothers) setReportable(nullptr);  // else who may report still may
        return diskRetry_.later(mainQueue(), weakly(this, [this] { makeCurrentSSOIdentityReportable(); }));
    }
    if (!*identity) return setReportable(nullptr);
    const auto signedIn = [this, identity](const Result<Identity>& result) { makeReportable(*identity, result); };
    serviceInstance<JEUAuthService>()->signInIdentityIfNecessary(*identity, weakly(this, signedIn));
}

void Reporter::makeReportable(const Identity& identity, const Result<Identity>& signedIn) {
    if (!signedIn) {
        logError("Could not authenticate %@. Error: %@", identity->userID(), signedIn.error());  // no address in the log
        return serviceRetry_.later(mainQueue(), weakly(this, [this] { makeCurrentSSOIdentityReportable(); }));
    }
    // While the sign-in took its time, the user may have said no or made way for another.
    if (*signedIn == identityThatMayReport()) setReportable(*signedIn);
}

/// The library writes it to the keychain, which may refuse.
void Reporter::setReportable(const Identity& identity) {
    const auto set = unifiedReporter()->setReportableSSOIdentities(identity ? std::vector{identity} : std::vector<Identity>());
    reportable_ = set ? identity : nullptr;
    if (set) {
        diskRetry_.stop();
    } else {
        logError(identity ? "Error setting reportable identity: %@" : "Error clearing reportable identities: %@", set.error());
        diskRetry_.later(mainQueue(), weakly(this, [this] { makeCurrentSSOIdentityReportable(); }));
    }
    JEUUntoldDecisions::all().tellSoon();
}

// What the service is to hear

bool Reporter::canTell(const JEUAccount& account, JEUDecision decision) {
    if (!unifiedReporter()) return false;
    if (decision == JEUDecision::LocationHistory) return true;
    return decision == JEUDecision::LocationReporting && (!account.hasAgreedTo(decision) || account.identity() == reportable_);
}

void Reporter::tell(const JEUAccount::Ref& account, const std::vector<JEUDecision>& decisions, ErrorCallback completion) {
    auto& library = *unifiedReporter();
    const auto identity = account->identity();
    const bool yes = account->hasAgreedTo(decisions.front());
    if (decisions.size() == 2) return library.onboardingFlowEnableHistoryAndReportingForSSOIdentity(identity, true, completion);
    if (decisions.front() == JEUDecision::LocationReporting)
        return yes ? library.enableLocationReportingForSSOIdentity(identity, true, completion)
                   : library.disableLocationReportingForSSOIdentity(identity, completion);
    yes ? library.enableLocationHistoryForSSOIdentity(identity, true, completion)
        : library.disableLocationHistoryForSSOIdentity(identity, completion);
}

/// Reporting is this phone's: only a no from elsewhere counts here. The history is the account's.
void Reporter::serverSettingsDidChange(const NSNotification& notification) {
    const Value settings(notification.userInfo);
    const auto account = serviceInstance<JEUAccountsController>()->accountForIdentityID(settings[ULRManagerUserIDKey].string());
    if (!account) return;
    if (!settings[ULRManagerReportingKey].boolean()) account->wasDecidedElsewhere(JEUDecision::LocationReporting, false);
    account->wasDecidedElsewhere(JEUDecision::LocationHistory, settings[ULRManagerHistoryKey].boolean());
}

void Reporter::requestReportingStateForSSOIdentity(const Identity& identity, ULRManagerProtocol::StateCompletion completionHandler) {
    if (const auto& library = unifiedReporter()) library->requestReportingStateForSSOIdentity(identity, std::move(completionHandler));
}

}  // namespace dulm
