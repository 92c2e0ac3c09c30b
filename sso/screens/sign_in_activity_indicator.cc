/*
 * Counts the sign-in work under way and turns the count into what the user sees: a spinner after a
 * delay, and a slow-server notice that runs only while the view is in a window. Work comes in
 * through increment() and decrement(), called from outside or by the observers of the library's
 * fetch notifications. Each increment() needs one decrement() later, or the count never gets back
 * to zero.
 */
#include "sso/screens/sign_in_activity_indicator.h"

#include "sso/service.h"

namespace dulm {

constexpr double barSpinnerSide = 50, barSpinnerInset = 10;
constexpr Duration shortestShownActivity = 500ms;

SSOSignInActivityIndicator::SSOSignInActivityIndicator() : UIView({0, 0, barSpinnerSide, barSpinnerSide}) {
    activityIndicator_->setFrame(bounds().insetBy({barSpinnerInset, barSpinnerInset, barSpinnerInset, barSpinnerInset}));
    addSubview(activityIndicator_);
}

void SSOSignInActivityIndicator::didMake() {
    UIView::didMake();
    countFetchesBetween(kBVKSessionFetcherStartedNotification, kBVKSessionFetcherStoppedNotification);
    countFetchesBetween(kBVKSessionFetcherRetryDelayStartedNotification, kBVKSessionFetcherRetryDelayStoppedNotification);
}

/// One that began before this was there isn't counted, so its end mustn't be, either.
void SSOSignInActivityIndicator::countFetchesBetween(const char* start, const char* stop) {
    // Shared by both observers, with one set for each pair of notifications. The addresses are
    // only compared, never followed, so the set needn't keep a fetcher alive.
    const auto counted = std::make_shared<std::set<const NSObject*>>();
    auto& center = NSNotificationCenter::defaultCenter();
    center.addObserver(this, start, nullptr, [this, counted](const NSNotification& news) {
        const auto fetcher = std::dynamic_pointer_cast<BVKSessionFetcher>(news.object);
        if (fetcher && SSOService::isSSOFetcher(*fetcher) && counted->insert(fetcher.get()).second) increment();
    });
    center.addObserver(this, stop, nullptr, [this, counted](const NSNotification& news) {
        if (counted->erase(news.object.get())) decrement();
    });
}

/// The library may go on fetching when the page has gone, but nobody waits for that.
void SSOSignInActivityIndicator::didMoveToWindow() {
    UIView::didMoveToWindow();
    window() && activityCount_ > 0 ? slowServer_.begin() : slowServer_.end();
}

void SSOSignInActivityIndicator::increment() {
    if (++activityCount_ == 1 && window()) slowServer_.begin();
    // Looks at the count when the time is up, not now: work of 400 ms is back at zero by 500 ms
    // and shows nothing.
    mainQueue()->after(shortestShownActivity, weakly(this, [this] {
                           if (activityCount_ > 0) activityIndicator_->startAnimating();
                       }));
}

void SSOSignInActivityIndicator::decrement() {
    if (--activityCount_ > 0) return;
    activityIndicator_->stopAnimating();
    slowServer_.end();
}

}  // namespace dulm
