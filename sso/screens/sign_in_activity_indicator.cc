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

void SSOSignInActivityIndicator::increment() {
    if (++activityCount_ == 1) slowServer_.begin();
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
