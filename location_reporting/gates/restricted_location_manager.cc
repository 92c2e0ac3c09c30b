/*
 * Keeps the location updates of restricted managers from running in the background. Starts and
 * stops end in a state object attached to the manager, which passes them on to the system or
 * refuses them. Notifications of the application then pause the updates and bring them back, while
 * pause_ goes from None to Paused to Resuming and back to None. A shared LocationRestriction
 * supplies the lock for these states and tells whether the restriction is general. A thread that
 * holds this lock may take it again, so it has to be recursive.
 */
#include "location_reporting/gates/restricted_location_manager.h"

#include "location_reporting/runtime/description.h"
#include "location_reporting/runtime/errors.h"
#include "location_reporting/runtime/logger.h"
#include "location_reporting/runtime/thread.h"
#include "platform/system/application.h"
#include "platform/system/notification_center.h"
#include "platform/system/process_info.h"

namespace dulm {

namespace {

// Both tables below fill this by position, so their texts must keep this order. A text gets the
// manager for its %p, and pausingWithStack also the call stack for its %@.
struct RestrictionTexts {
    const char *refused, *stoppedWhilePaused, *pausing, *pausingWithStack, *resuming;
};
constexpr RestrictionTexts textsOfOneRestriction = {
    "ULRRestrictedLocationManager %p cannot be started in the background.",
    "ULRRestrictedLocationManager %p stopped after it was paused.",
    "ULRRestrictedLocationManager %p pausing foreground location updates.",
    "ULRRestrictedLocationManager %p pausing foreground location updates, originally started from: %@",
    "ULRRestrictedLocationManager %p resuming foreground location updates.",
};
constexpr RestrictionTexts textsOfGeneralRestriction = {
    "ULRRestrictedLocationManager will not allow CLLocationManager %p to be started in the background.",
    "ULRRestrictedLocationManager saw CLLocationManager %p stopped after it was paused.",
    "ULRRestrictedLocationManager pausing CLLocationManager %p foreground location updates.",
    "ULRRestrictedLocationManager pausing CLLocationManager %p foreground location updates, originally started from: %@",
    "ULRRestrictedLocationManager resuming CLLocationManager %p foreground location updates.",
};

struct LocationRestriction : NSObject {
    // Once the restriction is general, a ULRRestrictedLocationManager is logged with the general
    // texts too.
    const RestrictionTexts& texts() const { return isInstalled ? textsOfGeneralRestriction : textsOfOneRestriction; }
    Lock lock;  // also guards the state of every manager; before the location service's
    bool isInstalled = false, logsPausedCallStacks = false;
};

/// Attached to its manager, so whatever calls it later keeps the manager alive meanwhile.
class ULRRestrictedLocationManagerState {
public:
    static ULRRestrictedLocationManagerState& of(CLLocationManager& manager) {
        // The address of key identifies the attachment; its value means nothing. The state is made
        // at the first call for a manager, and the reference returned stays good because the
        // attachment goes on holding it.
        static constexpr char key = 0;
        const auto state = manager.attachment(&key, [&] { return std::make_shared<ULRRestrictedLocationManagerState>(manager); });
        return *static_cast<ULRRestrictedLocationManagerState*>(state.get());
    }
    explicit ULRRestrictedLocationManagerState(CLLocationManager& manager) : manager_(manager) {}

    void start(bool unrestricted) {
        std::lock_guard guard(restriction_->lock);
        // The exemption sticks: a later start(false) doesn't take it away, but stop() does. It is
        // noted before the early return, so start(false) and then start(true) in the foreground
        // spare the manager the next pause.
        isUnrestricted_ = isUnrestricted_ || unrestricted;
        if (startThread_) return;
        if (!isUnrestricted_ && UIApplication::sharedApplication().applicationState() == UIApplication::Background) return refuse();
        observeApplication();
        startThread_ = ULRThread::currentThread();
        if (!isUnrestricted_) recordCallStack();
        manager_.systemStartUpdatingLocation();
    }

    void stop() {
        std::lock_guard guard(restriction_->lock);
        if (pause_ != Pause::None) ULRLog(ULRLogLevel::Event, restriction_->texts().stoppedWhilePaused, &manager_);
        // Clearing these also disarms blocks that are still queued: logPause() returns when there
        // is no start thread, and resume() returns unless it finds Resuming.
        startThread_ = nullptr;
        isUnrestricted_ = false;
        pause_ = Pause::None;
        manager_.systemStopUpdatingLocation();
    }

private:
    enum class Pause { None, Paused, Resuming };

    void refuse() {
        const std::string text = format(restriction_->texts().refused, &manager_);
        ULRLog(ULRLogLevel::Error, "%@", text);
        const auto delegate = manager_.delegate.get().lock();
        if (!delegate) return;
        // The lock is held here and the caller is still inside its start, so the delegate is told
        // from the thread's loop. The block owns both manager and delegate, which therefore last
        // until then.
        ULRThread::currentThread()->performBlock([manager = strong(&manager_), delegate, text] {
            delegate->locationManagerDidFailWithError(*manager, ULRErrorCreate(kCLErrorDomain, kCLErrorLocationUnknown, text));
        });
    }

    void recordCallStack() {
        startCallStack_ = callStackSymbols();
        // Drops the two leading entries, so that the log begins nearer to whoever asked for the
        // start. A stack of one or two entries is kept whole.
        if (startCallStack_.size() > 2) startCallStack_.erase(startCallStack_.begin(), startCallStack_.begin() + 2);
    }

    void observeApplication() {
        // Registered once and kept through stops, so the handlers must find out for themselves
        // whether there is anything to pause or resume.
        if (std::exchange(observesApplication_, true)) return;
        auto& center = NSNotificationCenter::defaultCenter();
        center.addObserver(&manager_, UIApplicationDidEnterBackgroundNotification, nullptr, [this](auto&) { pause(); });
        center.addObserver(&manager_, UIApplicationWillEnterForegroundNotification, nullptr, [this](auto&) { resumeSoon(); });
    }

    void pause() {
        std::lock_guard guard(restriction_->lock);
        if (!startThread_ || isUnrestricted_) return;
        manager_.systemStopUpdatingLocation();
        // This may also overwrite Resuming. Background, foreground, background without a turn of
        // the loop gives Paused, Resuming, Paused, and the queued resume() then does nothing.
        pause_ = Pause::Paused;
        startThread_->performBlock(weakly(&manager_, [this] { logPause(); }));
    }

    void logPause() {
        std::lock_guard guard(restriction_->lock);
        if (!startThread_ || isUnrestricted_) return;
        if (restriction_->logsPausedCallStacks && !startCallStack_.empty())
            ULRLog(ULRLogLevel::Event, restriction_->texts().pausingWithStack, &manager_, ulrEntabbedDescription(startCallStack_));
        else
            ULRLog(ULRLogLevel::Event, restriction_->texts().pausing, &manager_);
    }

    void resumeSoon() {
        std::lock_guard guard(restriction_->lock);
        // Paused implies a start thread: pause() demands one, and stop() clears both under the
        // lock. That is why startThread_ is used below without a check.
        if (pause_ != Pause::Paused) return;
        pause_ = Pause::Resuming;
        startThread_->performBlock(weakly(&manager_, [this] { resume(); }));
    }

    void resume() {
        std::lock_guard guard(restriction_->lock);
        if (pause_ != Pause::Resuming) return;  // stopped meanwhile, or the user has left again
        // When two resumes are queued, the first one sets None and the second returns above, so
        // the system is started once.
        pause_ = Pause::None;
        ULRLog(ULRLogLevel::Event, restriction_->texts().resuming, &manager_);
        manager_.systemStartUpdatingLocation();
    }

    CLLocationManager& manager_;
    // A share of its own, so that the lock lasts as long as this state.
    const std::shared_ptr<LocationRestriction> restriction_ = strong(&shared<LocationRestriction>());
    bool observesApplication_ = false, isUnrestricted_ = false;
    Pause pause_ = Pause::None;
    std::shared_ptr<ULRThread> startThread_;  // null while it isn't started
    std::vector<std::string> startCallStack_;
};

}  // namespace

void ULRRestrictedLocationManager::startUpdatingLocation() { ULRRestrictedLocationManagerState::of(*this).start(false); }
void ULRRestrictedLocationManager::stopUpdatingLocation() { ULRRestrictedLocationManagerState::of(*this).stop(); }

void ulr_restrictAllLocationManagers() {
    auto& restriction = shared<LocationRestriction>();
    std::lock_guard guard(restriction.lock);
    if (std::exchange(restriction.isInstalled, true)) return;
    CLLocationManager::interceptUpdates({
        .start = [](CLLocationManager& manager) { ULRRestrictedLocationManagerState::of(manager).start(false); },
        .stop = [](CLLocationManager& manager) { ULRRestrictedLocationManagerState::of(manager).stop(); },
    });
}

void ulr_startUpdatingLocationUnrestricted(CLLocationManager& manager) {
    auto& restriction = shared<LocationRestriction>();
    // Held over both the check and the start, so that the general restriction can't be installed
    // between them.
    std::lock_guard guard(restriction.lock);
    if (restriction.isInstalled || dynamic_cast<ULRRestrictedLocationManager*>(&manager))
        ULRRestrictedLocationManagerState::of(manager).start(true);
    else
        manager.startUpdatingLocation();
}

// This also applies to managers that are running already: start() records the stack of a
// restricted manager whatever this says, and logPause() looks at the flag when it writes.
void ulr_setPausedLocationManagersCallStackLogging(bool logs) {
    auto& restriction = shared<LocationRestriction>();
    std::lock_guard guard(restriction.lock);
    restriction.logsPausedCallStacks = logs;
}

}  // namespace dulm
