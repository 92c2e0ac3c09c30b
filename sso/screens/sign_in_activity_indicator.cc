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
    countFetches(kBVKSessionFetcherStartedNotification, &SSOSignInActivityIndicator::increment);
    countFetches(kBVKSessionFetcherStoppedNotification, &SSOSignInActivityIndicator::decrement);
    countFetches(kBVKSessionFetcherRetryDelayStartedNotification, &SSOSignInActivityIndicator::increment);
    countFetches(kBVKSessionFetcherRetryDelayStoppedNotification, &SSOSignInActivityIndicator::decrement);
}

void SSOSignInActivityIndicator::countFetches(const char* notification, void (SSOSignInActivityIndicator::*count)()) {
    NSNotificationCenter::defaultCenter().addObserver(this, notification, nullptr, [this, count](const NSNotification& news) {
        const auto fetcher = std::dynamic_pointer_cast<BVKSessionFetcher>(news.object);
        if (fetcher && SSOService::isSSOFetcher(*fetcher)) (this->*count)();
    });
}

/// The library may go on fetching when the page has gone, but nobody waits for that.
void SSOSignInActivityIndicator::didMoveToWindow() {
    UIView::didMoveToWindow();
    window() && activityCount_ > 0 ? slowServer_.begin() : slowServer_.end();
}

void SSOSignInActivityIndicator::increment() {
    if (++activityCount_ == 1 && window()) slowServer_.begin();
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
