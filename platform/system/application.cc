/*
 * Plays the part of the phone's system towards the application: launch, going behind and coming
 * back, background tasks, midnight and opened links. A change of state goes to the delegate first
 * and then to observers, through tell. The shared application is created when first asked for,
 * from the one chosen before or else as a plain UIApplication. The states change on the main
 * queue, while the table of background tasks has a lock because other threads use it.
 */
#include "platform/system/application.h"

#include "platform/base/text.h"
#include "platform/system/application_delegate.h"
#include "platform/system/bundle.h"
#include "platform/system/notification_center.h"
#include "platform/system/other_applications.h"
#include "platform/text/calendar.h"
#include "platform/text/region.h"

namespace dulm {

namespace {

// Holds the chosen application only until SharedApplication is made and takes it over.
struct ChosenApplication : NSObject {
    std::shared_ptr<UIApplication> application;
};

struct SharedApplication : NSObject {
    SharedApplication() : application(std::exchange(shared<ChosenApplication>().application, nullptr)) {
        if (!application) application = make<UIApplication>();
    }
    std::shared_ptr<UIApplication> application;
};

}  // namespace

UIApplication& UIApplication::sharedApplication() { return *shared<SharedApplication>().application; }

void UIApplication::setSharedApplication(std::shared_ptr<UIApplication> application) {
    shared<ChosenApplication>().application = application;
    // Asking at once makes the choice final. If the shared application existed already, its
    // constructor doesn't run again, the addresses differ and the program fails.
    if (&sharedApplication() != application.get()) fail("the application was asked for before its class was chosen");
}

static void post(const char* name, Dictionary userInfo = {}) {
    NSNotificationCenter::defaultCenter().post(name, strong(&UIApplication::sharedApplication()), std::move(userInfo));
}

void UIApplication::tell(void (UIApplicationDelegate::*event)(UIApplication&), const char* notification) {
    // The local pointer keeps the delegate alive during the call, even if its owner lets go of it
    // meanwhile.
    if (const auto told = delegate()) ((*told).*event)(*this);
    post(notification);
}

// A launch in front goes from Inactive through both delegate calls and the notification to Active.
// One in the background stops after the notification, and becomes active only through
// enterForeground.
void UIApplication::finishLaunching(bool inBackground, Dictionary launchOptions) {
    livesOn(mainQueue());
    Process::current().whenEnding(weakly(this, [this] { terminate(); }));
    waitForMidnight();
    // The work is handed to the main queue, so the timer is replaced and the notification posted
    // there, wherever the zone was changed.
    NSNotificationCenter::defaultCenter().addObserver(this, NSSystemTimeZoneDidChangeNotification, nullptr,
                                                      [this](auto&) { mainQueue()->perform(weakly(this, [this] { tellOfNewTime(); })); });
    // Set before the delegate is told, so that it can see in applicationState why it was launched.
    if (inBackground) state_ = Background;
    if (const auto told = delegate()) {
        told->applicationWillFinishLaunchingWithOptions(*this, launchOptions);
        told->applicationDidFinishLaunchingWithOptions(*this, launchOptions);
    }
    post(UIApplicationDidFinishLaunchingNotification, std::move(launchOptions));
    if (inBackground) return;
    state_ = Active;
    tell(&UIApplicationDelegate::applicationDidBecomeActive, UIApplicationDidBecomeActiveNotification);
}

// The calendar gives the day's real length, so the timer is right on days of 23 or 25 hours too.
// The old timer goes first, or a change of zone would leave two running.
void UIApplication::waitForMidnight() {
    if (midnight_) midnight_->invalidate();
    const auto today = NSCalendar::gregorian(NSTimeZone::defaultTimeZone()).rangeOfUnit(NSCalendarUnitDay, Date::now());
    midnight_ = mainQueue()->at(today.start + today.length, weakly(this, [this] { tellOfNewTime(); }));
}

void UIApplication::tellOfNewTime() {
    // The next midnight is set here, which keeps the chain going from day to day and reckons it
    // anew after a change of zone.
    waitForMidnight();
    post(UIApplicationSignificantTimeChangeNotification);
}

void UIApplication::enterBackground() {
    livesOn(mainQueue());
    if (state_ == Background) return;
    tell(&UIApplicationDelegate::applicationWillResignActive, UIApplicationWillResignActiveNotification);
    state_ = Background;
    // Set before the delegate hears of the background, so backgroundTimeRemaining already counts
    // down from 180 seconds when it asks.
    tasksExpireAt_ = Process::current().engine.now() + backgroundTimeLimit;
    tell(&UIApplicationDelegate::applicationDidEnterBackground, UIApplicationDidEnterBackgroundNotification);
    expiry_ = mainQueue()->after(backgroundTimeLimit, weakly(this, [this] { expireTasks(); }));
}

void UIApplication::enterForeground() {
    livesOn(mainQueue());
    if (state_ != Background) return;
    // Without this the timer would still run out and expire tasks while the application is in
    // front.
    if (auto expiry = std::exchange(expiry_, nullptr)) expiry->invalidate();
    tasksExpireAt_ = never;
    tell(&UIApplicationDelegate::applicationWillEnterForeground, UIApplicationWillEnterForegroundNotification);
    // During applicationWillEnterForeground the state is still Background; it is Active by the
    // time of applicationDidBecomeActive.
    state_ = Active;
    tell(&UIApplicationDelegate::applicationDidBecomeActive, UIApplicationDidBecomeActiveNotification);
}

void UIApplication::receiveMemoryWarning() {
    tell(&UIApplicationDelegate::applicationDidReceiveMemoryWarning, UIApplicationDidReceiveMemoryWarningNotification);
}
void UIApplication::terminate() { tell(&UIApplicationDelegate::applicationWillTerminate, UIApplicationWillTerminateNotification); }

void UIApplication::setBackgroundRefreshStatus(UIBackgroundRefreshStatus status) {
    livesOn(mainQueue());
    // exchange returns the former status, so setting the same one again posts nothing.
    if (backgroundRefreshStatus_.exchange(status) != status) post(UIApplicationBackgroundRefreshStatusDidChangeNotification);
}

double UIApplication::backgroundTimeRemaining() const {
    // Read once, because another thread may see it change between the comparison and the
    // subtraction. 50 seconds after leaving, the result is 130; past the end it stays at 0.
    const Duration end = tasksExpireAt_;
    return end == never ? std::numeric_limits<double>::max() : std::max(0.0, seconds(end - Process::current().engine.now()));
}

UIApplication::BackgroundTask UIApplication::beginBackgroundTask(std::string name, Job expirationHandler) {
    if (!grantsBackgroundTime) return UIBackgroundTaskInvalid;
    std::lock_guard guard(lock_);
    // The count goes up before it is used, so the first task is 1 and 0 stays free for
    // UIBackgroundTaskInvalid. Numbers aren't reused, which lets endBackgroundTask notice a second
    // end.
    tasks_[++tasksBegun_] = {std::move(name), std::move(expirationHandler)};
    return tasksBegun_;
}

void UIApplication::endBackgroundTask(BackgroundTask task) {
    // Declared before the guard and so destroyed after it: whatever the handler holds may use
    // background tasks as it goes.
    decltype(tasks_)::node_type ended;  // dies outside the lock
    std::lock_guard guard(lock_);
    ended = tasks_.extract(task);
    if (!ended && task != UIBackgroundTaskInvalid) complain("a background task was ended twice, or never begun: " + std::to_string(task));
}

size_t UIApplication::backgroundTasks() {
    std::lock_guard guard(lock_);
    return tasks_.size();
}

// Handlers are taken out under the lock but called without it, since they usually call
// endBackgroundTask, which locks too. Each is called at most once, as a null takes its place. The
// task itself stays in the table until it is ended.
void UIApplication::expireTasks() {
    std::vector<Job> handlers;
    {
        std::lock_guard guard(lock_);
        for (auto& [id, task] : tasks_)
            if (task.expirationHandler) handlers.push_back(std::exchange(task.expirationHandler, nullptr));
    }
    for (auto& handler : handlers) handler();
}

bool UIApplication::canOpenURL(const std::string& url) const {
    if (url.find(':') == std::string::npos) return false;
    // Schemes are compared in lower case, so "TEL:1" matches "tel". Entries of knownSchemes have
    // to be lower case to be found.
    const std::string scheme = lowercaseAscii(url.substr(0, url.find(':')));
    return std::count(knownSchemes.begin(), knownSchemes.end(), scheme) || NSBundle::mainBundle().urlSchemes().contains(scheme);
}

bool UIApplication::openURL(const std::string& url) {
    livesOn(mainQueue());
    if (!canOpenURL(url)) return false;
    // Opening means being recorded here and announced to observers; a link that canOpenURL turns
    // down leaves no trace.
    openedURLs.push_back(url);
    post(OtherApplicationDidOpenURLNotification, {{"url", url}});
    return true;
}

}  // namespace dulm
