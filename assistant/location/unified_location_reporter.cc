#include "assistant/location/unified_location_reporter.h"

#include "accounts/current_account_manager.h"
#include "foundation/logging/log.h"
#include "platform/system/notification_center.h"

namespace dulm {

namespace {
/// In the place of a library that nobody has bound.
class MissingReportingManager : public ULRManagerProtocol {
    static NSError missing() {
        return {"kJEULocationReportingErrorDomain", 1, {{NSError::localizedDescriptionKey, "Location reporting is not available."}}};
    }
    static void refuse(ErrorCallback done) {
        if (done) Queue::current()->async([done] { done(missing()); });
    }

    Result<> setReportableSSOIdentities(const std::vector<Identity>& all) override { return all.empty() ? NSError() : missing(); }
    void onboardingFlowEnableHistoryAndReportingForSSOIdentity(const Identity&, bool, ErrorCallback done) override { refuse(done); }
    void enableLocationHistoryForSSOIdentity(const Identity&, bool, ErrorCallback done) override { refuse(done); }
    void disableLocationHistoryForSSOIdentity(const Identity&, ErrorCallback done) override { refuse(done); }
    void enableLocationReportingForSSOIdentity(const Identity&, bool, ErrorCallback done) override { refuse(done); }
    void disableLocationReportingForSSOIdentity(const Identity&, ErrorCallback done) override { refuse(done); }
    void requestReportingStateForSSOIdentity(const Identity&, StateCompletion done) override {
        if (done) refuse([done](const NSError& error) { done(0, 0, error); });
    }
};
}  // namespace

static SSOIdentity::Ref identityThatMayReport() {
    const auto account = JEUAccount::currentAccount();
    return account && account->isOptedInToVey() ? account->identity() : nullptr;
}

void JEUUnifiedLocationReporter::didMake() {
    auto& center = NSNotificationCenter::defaultCenter();
    center.addObserver(this, kJEUCurrentAccountDidChange, nullptr, [this](auto&) { currentAccountDidChange(); });
    center.addObserver(this, kJEUCurrentAccountVeyOptInStateDidChange, nullptr, [this](auto&) { veyOptInStateChange(); });
}

ULRManagerProtocol& JEUUnifiedLocationReporter::unifiedReporter() {
    if (!unifiedReporter_) unifiedReporter_ = serviceForProtocol<ULRManagerProtocol>();
    if (!unifiedReporter_) unifiedReporter_ = std::make_shared<MissingReportingManager>();
    return *unifiedReporter_;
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
        unifiedReporter().onboardingFlowEnableHistoryAndReportingForSSOIdentity(identity, true, [](const NSError& error) {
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
    if (const auto cleared = unifiedReporter().setReportableSSOIdentities({}); !cleared)
        logError("Error clearing reportable identities: %@", cleared.error());
    block(nullptr);
}

SSOIdentity::Ref JEUUnifiedLocationReporter::makeReportable(const Identity& identity, const Result<Identity>& signedIn) {
    if (!signedIn) {
        logError("Could not authenticate %@. Error: %@", identity, signedIn.error());
        return nullptr;
    }
    // While the sign-in took its time, the user may have opted out or made way for another.
    if (*signedIn != identityThatMayReport()) return nullptr;
    if (const auto set = unifiedReporter().setReportableSSOIdentities({*signedIn}); !set) {
        logError("Error setting reportable identity: %@", set.error());
        return nullptr;
    }
    return *signedIn;
}

void JEUUnifiedLocationReporter::setLocationHistoryEnabled(bool enabled, const Identity& identity, ErrorCallback completionHandler) {
    if (enabled)
        unifiedReporter().enableLocationHistoryForSSOIdentity(identity, true, std::move(completionHandler));
    else
        unifiedReporter().disableLocationHistoryForSSOIdentity(identity, std::move(completionHandler));
}

void JEUUnifiedLocationReporter::setLocationReportingEnabled(bool enabled, const Identity& identity, ErrorCallback completionHandler) {
    if (enabled)
        unifiedReporter().enableLocationReportingForSSOIdentity(identity, true, std::move(completionHandler));
    else
        unifiedReporter().disableLocationReportingForSSOIdentity(identity, std::move(completionHandler));
}

void JEUUnifiedLocationReporter::requestReportingStateForSSOIdentity(const Identity& identity,
                                                                     ULRManagerProtocol::StateCompletion completionHandler) {
    unifiedReporter().requestReportingStateForSSOIdentity(identity, std::move(completionHandler));
}

}  // namespace dulm
