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
    tellServiceSoon();
}

// What the service is to hear

/// A consent decides more than one thing, which then go together.
void Reporter::tellServiceSoon() {
    if (!std::exchange(tellsServiceSoon_, true)) mainQueue()->async(weakly(this, [this] { tellService(); }));
}

void Reporter::tellService() {
    tellsServiceSoon_ = false;
    for (const auto& account : serviceInstance<JEUAccountsController>()->accounts())
        if (const auto identity = account->identity()) tellServiceOf(account, identity);
}

void Reporter::tellServiceOf(const JEUAccount::Ref& account, const Identity& identity) {
    // After a kill, a no has to be told if the service may have heard a yes. So a yes isn't, before the disk says that there was one.
    const bool isNoted = serviceInstance<JEUAccountsController>()->isSaved();
    if (!isNoted) diskRetry_.later(mainQueue(), weakly(this, [this] { tellService(); }));
    const auto isToTell = [&](JEUDecision decision) {
        const auto told = beingTold_.find({account->identityUserID(), decision});
        const bool yes = account->hasAgreedTo(decision);
        return account->isUntold(decision) && (isNoted || !yes) && (told == beingTold_.end() || *told->second != yes);
    };
    constexpr auto reporting = JEUDecision::LocationReporting, history = JEUDecision::LocationHistory;
    auto& library = *unifiedReporter();
    const bool reports = account->hasAgreedTo(reporting), hasHistory = account->hasAgreedTo(history);
    const bool tellsReporting = isToTell(reporting) && (!reports || identity == reportable_), tellsHistory = isToTell(history);

    if (tellsReporting && tellsHistory && reports && hasHistory)
        return library.onboardingFlowEnableHistoryAndReportingForSSOIdentity(identity, true, telling(account, {reporting, history}));
    if (tellsReporting && reports) library.enableLocationReportingForSSOIdentity(identity, true, telling(account, {reporting}));
    if (tellsReporting && !reports) library.disableLocationReportingForSSOIdentity(identity, telling(account, {reporting}));
    if (tellsHistory && hasHistory) library.enableLocationHistoryForSSOIdentity(identity, true, telling(account, {history}));
    if (tellsHistory && !hasHistory) library.disableLocationHistoryForSSOIdentity(identity, telling(account, {history}));
}

ErrorCallback Reporter::telling(const JEUAccount::Ref& account, const std::vector<JEUDecision>& decisions) {
    std::map<JEUDecision, std::shared_ptr<bool>> words;
    for (const JEUDecision decision : decisions)
        words[decision] = beingTold_[{account->identityUserID(), decision}] = std::make_shared<bool>(account->hasAgreedTo(decision));
    return weakly(this, [this, account, words](const NSError& error) {
        bool isLast = false;
        for (const auto& [decision, word] : words) {
            const auto told = beingTold_.find({account->identityUserID(), decision});
            if (told == beingTold_.end() || told->second != word) continue;  // a later one has taken its place
            isLast = true;
            beingTold_.erase(told);
            if (!error) account->wasTold(decision, *word);
        }
        if (!isLast) return;
        if (!error) return serviceRetry_.stop();
        logError("The service hasn't heard yet what a user has decided about locations: %@", error);
        serviceRetry_.later(mainQueue(), weakly(this, [this] { makeCurrentSSOIdentityReportable(); }));
    });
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
