#pragma once
#include "platform/ui/controls/activity_indicator_view.h"
#include "ui/kit/dialogs/messages/slow_server_notice.h"

namespace dulm {

struct NSNotification;

/// The spinner in the bar of the embedded sign-in: it spins while the sign-in library fetches something or the page loads, but not for
/// anything shorter than half a second. Main thread.
class SSOSignInActivityIndicator : public UIView {
public:
    SSOSignInActivityIndicator();
    void increment();
    void decrement();
    int64_t activityCount() const { return activityCount_; }
    bool isAnimating() const { return activityIndicator_->isAnimating(); }
    void didMoveToWindow() override;

protected:
    void didMake() override;

private:
    void countFetchesBetween(const char* start, const char* stop);
    const std::shared_ptr<UIActivityIndicatorView> activityIndicator_ = make<UIActivityIndicatorView>(UIActivityIndicatorViewStyleGray);
    int64_t activityCount_ = 0;
    FUESlowServerNotice slowServer_;
};

}  // namespace dulm
