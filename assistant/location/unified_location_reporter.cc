#include "assistant/location/unified_location_reporter.h"

#include "accounts/current_account_manager.h"
#include "foundation/logging/log.h"
#include "platform/system/notification_center.h"

namespace dulm {

static SSOIdentity::Ref identityThatMayReport() {
    const auto account = JEUAccount::currentAccount();
    return account && account->isOptedInToVey() ? account->identity() : nullptr;
}

void JEUUnifiedLocationReporter::didMake() {
    auto& center = NSNotificationCenter::defaultCenter();
    center.addObserver(this, kJEUCurrentAccountDidChange, nullptr, [this](auto&) { currentAccountDidChange(); });
    center.addObserver(this, kJEUCurrentAccountVeyOptInStateDidChange, nullptr, [this](auto&) { veyOptInStateChange(); });
}

const std::shared_ptr<ULRManagerProtocol>& JEUUnifiedLocationReporter::unifiedReporter() {
    if (!unifiedReporter_) unifiedReporter_ = serviceForProtocol<ULRManagerProtocol>();
    return unifiedReporter_;
}

void JEUUnifiedLocationReporter::currentAccountDidChange() {
    logInfo("Current account changed, updating location reporting state");
    makeCurrentSSOIdentityReportable();
}

void JEUUnifiedLocationReporter::veyOptInStateChange() {
    const auto account = JEUAccount::currentAccount();
    if (!account || !account->isOptedInToVey()) makeCurrentSSOIdentityReportable();
}

void JEUUnifiedLocationReporter::optUserIn() {
    performWithSignedInIdentity([this](const Identity& identity) {
        if (!identity) return logError("Could not sign user in, aborting opt in");
        unifiedReporter()->onboardingFlowEnableHistoryAndReportingForSSOIdentity(identity, true, [](const NSError& error) {
            if (error) logError("Error onboarding user for location reporting: %@", error);
        });
    });
}

void JEUUnifiedLocationReporter::performWithSignedInIdentity(std::function<void(const Identity&)> block) {
    if (!block) block = [](auto&) {};
    if (const auto identity = identityThatMayReport()) {
        const auto signedIn = [this, identity, block](const Result<Identity>& result) { block(makeReportable(identity, result)); };
        return serviceInstance<JEUAuthService>()->signInIdentityIfNecessary(identity, weakly(this, signedIn));
    }
    if (unifiedReporter()) (void)setReportable({}, "Error clearing reportable identities: %@");
    block(nullptr);
}

/// The library writes it to the keychain, which may refuse.
bool JEUUnifiedLocationReporter::setReportable(const std::vector<Identity>& identities, const char* complaint) {
    const auto set = unifiedReporter()->setReportableSSOIdentities(identities);
    if (set) {
        retry_.stop();
        return true;
    }
    logError(complaint, set.error());
    retry_.later(mainQueue(), weakly(this, [this] { makeCurrentSSOIdentityReportable(); }));
    return false;
}

SSOIdentity::Ref JEUUnifiedLocationReporter::makeReportable(const Identity& identity, const Result<Identity>& signedIn) {
    if (!signedIn) {
        logError("Could not authenticate %@. Error: %@", identity->userID(), signedIn.error());  // no address in the log
        return nullptr;
    }
    // While the sign-in took its time, the user may have opted out or made way for another.
    if (*signedIn != identityThatMayReport() || !unifiedReporter()) return nullptr;
    return setReportable({*signedIn}, "Error setting reportable identity: %@") ? *signedIn : nullptr;
}

void JEUUnifiedLocationReporter::setLocationHistoryEnabled(bool enabled, const Identity& identity, ErrorCallback completionHandler) {
    const auto& library = unifiedReporter();
    if (!library) return;
    if (enabled)
        library->enableLocationHistoryForSSOIdentity(identity, true, std::move(completionHandler));
    else
        library->disableLocationHistoryForSSOIdentity(identity, std::move(completionHandler));
}

void JEUUnifiedLocationReporter::setLocationReportingEnabled(bool enabled, const Identity& identity, ErrorCallback completionHandler) {
    const auto& library = unifiedReporter();
    if (!library) return;
    if (enabled)
        library->enableLocationReportingForSSOIdentity(identity, true, std::move(completionHandler));
    else
        library->disableLocationReportingForSSOIdentity(identity, std::move(completionHandler));
}

void JEUUnifiedLocationReporter::requestReportingStateForSSOIdentity(const Identity& identity,
                                                                     ULRManagerProtocol::StateCompletion completionHandler) {
    if (const auto& library = unifiedReporter()) library->requestReportingStateForSSOIdentity(identity, std::move(completionHandler));
}

}  // namespace dulm
