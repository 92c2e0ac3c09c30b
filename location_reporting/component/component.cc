/*
 * Carries out the shared life of a component: checking what it was given, setting it up on the
 * work thread, and passing calls on to the delegate's thread or the main thread. Outgoing calls
 * share callWithTime, which ties each one to a background task and decides what happens when the
 * system gives no time. The delegate is held weakly throughout, and the monitor is looked up
 * through it anew for each call.
 */
#include "location_reporting/component/component.h"

namespace dulm {

bool ULRComponent::canBeMade(Class kind, bool hasDelegate, const Setup& setup, bool needsPowerObserver) {
    ULRRequirements require(kind);
    require(hasDelegate, "%@ requires a delegate.");
    require(setup.delegateThread, "%@ requires a delegate callback thread.");
    require(setup.workThread, "%@ requires a work thread.");
    require(setup.backgroundObserver, "%@ requires a background observer.");
    require(setup.analyticsManager, "%@ requires an analytics manager.");
    require(setup.powerObserver || !needsPowerObserver, "%@ requires a power observer.");
    return require.met();
}

ULRComponent::ULRComponent(std::weak_ptr<ULRMonitorableDelegate> delegate, const Setup& setup)
    : delegateThread_(setup.delegateThread),
      workThread_(setup.workThread),
      backgroundObserver_(setup.backgroundObserver),
      analyticsManager_(setup.analyticsManager),
      monitorSource_(std::move(delegate)) {}

// Kept out of the constructor because a virtual setUp called from there would not reach the
// derived class. The location manager comes first, as setUp may count on it.
bool ULRComponent::setUpOnWorkThread() {
    return workThread_->performSynchronousBlock([this] {
        locationManager_ = ULRLocationManager::create(backgroundObserver_);
        locationManager_->setDelegate(strong(this));
        setUp();
    });
}

bool ULRComponent::arrivedOnWorkThread(const char* message, const char* protocol) const {
    if (workThread_->isCurrentThread()) return true;
    ULRLog(ULRLogLevel::Misuse, "%@ %@ %@ not on work thread.", isa(), protocol, message);
    return false;
}

void ULRComponent::post(Job work) {
    workThread_->performBlock([self = strong(this), work = std::move(work)] { work(); });
}

ULRTaskHandle ULRComponent::backgroundTask(const char* suffix, Job expirationHandler) {
    // An empty handler stays empty, so that no wrapper is made around nothing.
    if (expirationHandler) expirationHandler = weakly(this, std::move(expirationHandler));
    return backgroundObserver_->backgroundTaskWithPurpose(purpose(suffix), std::move(expirationHandler));
}

void ULRComponent::tellDelegate(const char* suffix, std::string lineAtExpiry, WithoutTime rule, Job call) {
    // Only spares a background task when the delegate has already gone. It can still go before its
    // turn, so the call must lock its own reference.
    if (monitorSource_.expired()) return;
    const auto task = backgroundTask(suffix, [line = std::move(lineAtExpiry)] { ULRLog(ULRLogLevel::Error, "%@", line); });
    callWithTime(*delegateThread_, task, rule, std::move(call));
}

std::shared_ptr<ULRMonitor> ULRComponent::monitor() const {
    const auto source = monitorSource_.lock();
    return source ? source->monitor() : nullptr;
}

void ULRComponent::tellMonitor(const char* suffix, WithoutTime rule, std::function<void(ULRMonitor&)> call) {
    const auto listener = monitor();
    if (!listener) return;
    callWithTime(*ULRThread::mainThread(), backgroundTask(suffix), rule, [listener, call = std::move(call)] { call(*listener); });
}

void ULRComponent::callWithTime(ULRThread& thread, const ULRTaskHandle& task, WithoutTime rule, Job call) {
    // Time is checked twice: here for a refusal, and on the target thread for time that ran out in
    // the queue. A task granted but expired by then is skipped under Drop and still called under
    // Call; either way it is marked finished.
    if (rule == WithoutTime::Drop && !task.wasGranted()) return;
    thread.performBlock([self = strong(this), task, rule, call = std::move(call)] {
        if (rule == WithoutTime::Call || !task.isExpired()) call();
        task.markFinished();
    });
}

void ULRComponent::clearCacheOrReport(ULRPersistentCache& cache) const {
    if (const auto cleared = cache.clearCache(); !cleared) report(cleared.error());
}

// Codes have meaning only within their domain, so both are compared; the same number from another
// domain ends as Other.
ULRLocationFailure ULRLocationFailureOf(const NSError& error) {
    if (error.domain() == kCLErrorDomain && error.code() == kCLErrorLocationUnknown) return ULRLocationFailure::NotKnownYet;
    if (error.domain() == kCLErrorDomain && error.code() == kCLErrorDenied) return ULRLocationFailure::Denied;
    if (error.domain() == ULRErrorDomain && error.code() == ULRErrorLocationPromptNotAllowed) return ULRLocationFailure::PromptNotAllowed;
    return ULRLocationFailure::Other;
}

}  // namespace dulm
