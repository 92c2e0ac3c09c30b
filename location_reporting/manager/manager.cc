/*
 * Brings the manager to life, keeps the list of accounts that the host lets report, and takes
 * everything down again. A manager is handed out only when the host passes its checks and every
 * component exists; otherwise the destructor stops whatever was made. The host's choice, a change
 * of sign-ins and the deadline for choosing exclude one another through lock_, and the first two
 * share one path that compares the new list with the old. A change ends by queuing a new decision
 * on the manager's thread. The helpers at the end report errors and give requests for an account
 * their common checks.
 */
#include "location_reporting/manager/manager.h"

#include "location_reporting/rules/host_requirements.h"

namespace dulm {

constexpr Duration hostHasToChooseWithin = 10s;

std::shared_ptr<ULRManager> ULRManager::create(const std::string& identifyingURLScheme, const std::shared_ptr<SSOService>& ssoService) {
    ULRRequirements require(typeid(ULRManager));
    require(!identifyingURLScheme.empty(), "%@ requires an identifying URL scheme.");
    require(ssoService, "%@ requires an SSOService.");
    // Asked only after both requirements, so that a host lacking both hears of both.
    if (!require.met()) return nullptr;
    // Set-up is a step of its own because it hands out strong(this), which needs an owner that
    // doesn't exist yet during construction.
    const auto manager = make<ULRManager>(identifyingURLScheme, ssoService);
    return manager->mayExist() && manager->setUp() ? manager : nullptr;
}

bool ULRManager::mayExist() {
    auto& requirements = ULRHostRequirements::requirements();
    // The first check that fails ends the matter. The two warnings further down don't influence
    // the answer.
    if (!requirements.isFirstAppInstance(strong(this)) || !requirements.identifyingURLSchemeMeetsRequirements(identifyingURLScheme_) ||
        !requirements.appCanQueryRequiredURLSchemes() || !requirements.appMeetsLocalizedResourceRequirements() ||
        !requirements.appMeetsBackgroundLocationRequirements())
        return false;
    requirements.warnForAppKeychainRequirements();
    requirements.warnForLanguageRequirements();
    return true;
}

bool ULRManager::setUp() {
    const auto self = strong(this);
    // Comes first because the server, the accounts and both threads are given it.
    backgroundObserver_ = ULRBackgroundObserver::create(self);
    analyticsManager_ = make<ULRAnalyticsManager>();
    keychain_ = ULRKeychain::create(identifyingURLScheme_);
    ulrServer_ = ULRServer::create(self, {backgroundObserver_, ssoService_, analyticsManager_});
    // Stays null without a keychain. The completeness check below covers this through keychain_,
    // so a finished manager has its accounts_.
    if (keychain_) accounts_ = make<ULRReportedAccounts>(keychain_, ssoService_, backgroundObserver_, analyticsManager_);
    managerThread_ = ULRWorkThread::create("com.quemba.ULR.Management", backgroundObserver_);
    collectionThread_ = ULRWorkThread::create("com.quemba.ULR.Work", backgroundObserver_);

    // A region of an earlier launch may fire at once. What it tells has to wait on the manager's thread until everything is there.
    if (!managerThread_->performSynchronousBlock([this] { makeComponents(); })) return false;
    // That the block ran says nothing of its success: a component that couldn't be made is simply
    // null, and is found here.
    const bool isComplete = keychain_ && ulrServer_ && triggerManager_ && burstManager_ && basicLocationCollector_ &&
                            deferredLocationCollector_ && visitCollector_ && bleScanner_ && motionCollector_ && locationManager_;
    if (!isComplete) return false;

    // Waits until everything exists, since the handlers lead to work that uses the components
    // without checking for null.
    observeNotifications();
    // Held weakly, so that a pending deadline doesn't keep the manager alive for ten seconds.
    const auto overdue = weakly(this, [this] { ssoIdentitiesUnsetDeadlineExceeded(); });
    // RunLoop::current() has to be the loop of the manager's thread, so the timer is set from a
    // block there and not on the caller's thread.
    managerThread_->performBlock([overdue] { RunLoop::current().after(hostHasToChooseWithin, overdue); });
    updateReportingStateSoon();
    return true;
}

void ULRManager::makeComponents() {
    const auto self = strong(this);
    const ULRComponent::Setup setup{managerThread_, collectionThread_, backgroundObserver_, analyticsManager_, make<ULRPowerObserver>()};
    triggerManager_ = ULRComponent::create<ULRTriggerManager>(self, setup);
    burstManager_ = ULRComponent::create<ULRBurstManager>(self, setup);
    basicLocationCollector_ = ULRComponent::create<ULRBasicLocationCollector>(self, setup);
    deferredLocationCollector_ = ULRComponent::create<ULRDeferredLocationCollector>(self, setup);
    visitCollector_ = ULRComponent::create<ULRVisitCollector>(self, setup);
    bleScanner_ = ULRComponent::create<ULRBLEScanner>(self, setup);
    motionCollector_ = ULRMotionCollector::create(collectionThread_, analyticsManager_);
    (void)collectionThread_->performSynchronousBlock([&] {  // without it the manager isn't complete
        // The block borrows self by reference, which works only because the call waits for it.
        locationManager_ = ULRLocationManager::create(backgroundObserver_);
        locationManager_->setDelegate(self);
    });
}

void ULRManager::observeNotifications() {
    auto& center = NSNotificationCenter::defaultCenter();
    // The handlers capture a bare this, so shutdown has to remove them before the manager goes.
    // This one listens to its own ssoService_ only; those below take any sender.
    center.addObserver(this, kSSOAuthIdentityListDidChange, ssoService_,
                       [this](auto&) { onManagerThread([this] { ssoIdentitiesChanged(); }); });
    for (auto* changeOfTheApplication : {UIApplicationDidBecomeActiveNotification, UIApplicationWillResignActiveNotification,
                                         UIApplicationDidEnterBackgroundNotification, UIApplicationWillTerminateNotification})
        center.addObserver(this, changeOfTheApplication, nullptr, [this](auto&) { updateReportingStateSoon(); });
}

ULRManager::~ULRManager() {
    if (ULRProcessIsRunning()) shutdown();
}

/// Serves one that is only half made, too.
void ULRManager::shutdown() {
    // Notifications go first, so that they queue no more work while the rest stops. The threads go
    // last, after the collectors that were given them. The destructor calls this again after an
    // explicit shutdown, so each step has to bear repetition.
    NSNotificationCenter::defaultCenter().removeObserver(this);
    if (triggerManager_) triggerManager_->stopTriggers();
    if (basicLocationCollector_) (void)basicLocationCollector_->abortCollecting();
    if (deferredLocationCollector_) (void)deferredLocationCollector_->abortCollecting();
    if (visitCollector_) visitCollector_->stopCollecting();
    if (bleScanner_) (void)bleScanner_->abortScanning();
    if (collectionThread_) collectionThread_->stop();
    if (managerThread_) managerThread_->stop();
}

// Accounts that may report

Result<> ULRManager::setReportableSSOIdentities(const std::vector<Identity>& identities) {
    // updateReportableSSOIdentities takes lock_ again on the same thread, so it has to stay a
    // recursive lock.
    std::lock_guard guard(lock_);
    // An empty list is a choice too, and so is one that fails in part: the deadline no longer
    // applies.
    hostsChoice_ = HostsChoice::Made;
    return updateReportableSSOIdentities(identities);
}

/// An account whose records can't be read or written now stays among them, with what waits for its upload; the caller hears of it.
Result<> ULRManager::updateReportableSSOIdentities(const std::vector<Identity>& identities) {
    std::lock_guard guard(lock_);
    // Starts with everybody chosen before and loses those who stay. With users 7 and 8 before and
    // 8 and 9 now, 8 is erased and 7 is left for the clean-up at the end.
    auto noLongerReportable = accounts_->chosenByHost();
    ULRReportedAccounts::Identities reportable;
    Accounts accounts;
    ULRFirstError failure;
    bool areAllRead = true;
    for (auto& identity : identities) {
        // Whoever is skipped here and was chosen before remains in noLongerReportable, and is
        // cleaned up like one the host has dropped.
        if (!accounts_->isSignedIn(identity)) {
            failure.remember(report(ULRErrorNotAllowed, "%@ reportable SSO identity \"%@\" must be valid and signed in.", identity));
            continue;
        }
        const auto account = keychain_->identityForSSOIdentity(identity);
        // There are three outcomes: an account, a successful read that yields null, and a failed
        // read. Only the null one drops the identity; a failed read keeps it.
        if (account && *account) {
            accounts.push_back(*account);
            if ((*account)->serverSettings) announce(**account, *(*account)->serverSettings);  // an older version may have heard them
        } else {
            failure.remember(
                report(ULRErrorAccountUnavailable, "%@ could not convert SSO identity \"%@\" to ULR identity.", identity, account.error()));
            if (account) continue;  // nobody can understand it
            areAllRead = false;
        }
        reportable[identity->userID()] = identity;
        noLongerReportable.erase(identity->userID());
    }

    // The list has to be complete, because responsibilities for accounts outside it are given up.
    // One unreadable account therefore puts this off for all. A success passes an empty error to
    // remember.
    if (areAllRead) failure.remember(tellOtherApplicationsOf(accounts).error());
    // Stored before the clean-up, so that isReportable already says no for those who leave.
    accounts_->setChosenByHost(reportable);
    for (auto& [userID, identity] : noLongerReportable) cleanupApplicationStateForSSOIdentity(identity);
    updateReportingStateSoon();
    // Only the first failure is returned; the others have been reported as they occurred.
    return failure.error;
}

Result<> ULRManager::tellOtherApplicationsOf(const Accounts& accounts) {
    ULRFirstError failure;
    if (const auto disavowed = keychain_->disavowResponsibilitiesOtherThanIdentities(accounts); !disavowed) {
        failure.remember(report(ULRErrorResponsibility, format("%@ could not disavow obsolete identity reporting responsibilities.", isa()),
                                disavowed.error()));
        // A failed disavowal may leave responsibility for an account outside the list, so
        // everything is given up, including what belongs to the listed accounts.
        disavowAllResponsibilities();
    }
    // Tried even when the disavowal failed, as the two don't depend on each other.
    if (const auto registered = keychain_->registerReportingInterestForIdentities(accounts); !registered)
        failure.remember(report(ULRErrorReportingInterests, format("%@ could not update reporting interests for identities.", isa()),
                                registered.error()));
    return failure.error;
}

/// Who has been signed out can't report. Who has signed in waits for the host's word.
void ULRManager::ssoIdentitiesChanged() {
    // Held from reading the old choice to storing the new one, so that a choice by the host can't
    // slip in between and be overwritten. hostsChoice_ isn't touched: a change of sign-ins doesn't
    // count as the host's word.
    std::lock_guard guard(lock_);
    const auto signedIn = ssoService_->identitiesWithError();
    if (!signedIn) return;  // nobody knows
    std::vector<Identity> remaining;
    for (auto& [userID, identity] : accounts_->chosenByHost())
        if (signedIn->contains(userID)) remaining.push_back(identity);
    (void)updateReportableSSOIdentities(remaining);  // has reported what went wrong, and nobody else has asked
}

void ULRManager::ssoIdentitiesUnsetDeadlineExceeded() {
    std::lock_guard guard(lock_);  // so that the host's late choice isn't undone
    // The timer isn't cancelled when the host chooses, so it also fires after a timely choice and
    // ends here.
    if (hostsChoice_ != HostsChoice::Awaited) return;
    // Not final: a later setReportableSSOIdentities still turns this into Made.
    hostsChoice_ = HostsChoice::Overdue;
    ULRLog(ULRLogLevel::Error, "%@ deadline for setting reportable SSO identities exceeded, assuming no reportable identities.", isa());
    // A failure is only reported; the decision below is queued all the same.
    if (const auto removed = keychain_->removeReportingInterest(); !removed)
        report(ULRErrorReportingInterests, format("%@ failed to reset reporting interests at SSO identity deadline.", isa()),
               removed.error());
    updateReportingStateSoon();
}

void ULRManager::allowUserLocationAccess() {
    // Set before the update is queued, so that the update already finds the prompt allowed.
    ULRLocationManager::setLocationServicesPromptAllowed(true);
    updateReportingStateSoon();
}

void ULRManager::allowUserMotionActivityAccess() {
    ULRMotionActivityManager::setMotionActivityPromptAllowed(true);
    updateReportingStateSoon();
}

// Helpers

bool ULRManager::isOnManagerThread(const char* work) const {
    if (managerThread_->isCurrentThread()) return true;
    ULRLog(ULRLogLevel::Misuse, "%@ %@ not on manager thread.", isa(), work);
    return false;
}

void ULRManager::updateReportingStateSoon() {
    onManagerThread([this] { updateReportingState(); });
}

NSError ULRManager::report(int code, const std::string& text, const NSError& underlying, const char* function, int line) const {
    // The position comes from default arguments, which are filled in where the outermost call
    // stands. It has to be passed on, or the log would name this helper.
    return report(ULRError(code, text, underlying, function, line), function, line);
}

NSError ULRManager::report(const NSError& error, const char* function, int line) const {
    return ULRLogAndTrackError(analyticsManager_.get(), error, function, line);
}

NSError ULRManager::report(int code, const char* text, const Identity& identity, const NSError& underlying, const char* function,
                           int line) const {
    report(code, format(text, isa(), identity ? identity->userID() : ""), underlying, function, line);
    // Built separately and not reported, so the address in it doesn't reach the log from here. A
    // null identity leaves the name empty in both texts.
    return ULRError(code, format(text, isa(), identity ? identity->userEmail() : ""), underlying, function, line);
}

/// What every question and change for an account begins with.
Result<ULRManager::Account> ULRManager::accountForSSOIdentity(const Identity& identity, const std::string& purpose, const char* function,
                                                              int line) const {
    if (const auto may = ULRKeychain::appMeetsKeychainConstraints(); !may) return report(may.error(), function, line);
    if (!accounts_->isSignedIn(identity))
        return report(ULRErrorNotAllowed, format("%@ SSO identity must be valid and signed in to %@.", isa(), purpose), {}, function, line);
    const auto account = keychain_->identityForSSOIdentity(identity);
    // Success always means a non-null account, so callers may dereference it without another
    // check. A read that yields null is turned into an error below.
    if (account && *account) return account;
    return report(ULRErrorAccountUnavailable, format("%@ could not convert SSO identity to ULR identity to %@.", isa(), purpose),
                  account.error(), function, line);
}

}  // namespace dulm
