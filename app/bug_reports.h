#pragma once
#include "feedback/screens/form_controller.h"
#include "foundation/async/pending_call.h"
#include "watch_link/data/data_service.h"
#include "watch_link/transport/connection_listener.h"

namespace dulm {

/// The application's ear for data items: of the watch's, only bug reports concern it. The watch can't send these itself: it writes them,
/// and screenshots, as data items. Each opens the feedback form with its files, one after the other, and stays until the user has sent or
/// declined it: one that the end of the program leaves undecided comes again. Those of one user are not for the next. Main thread.
class BXEQuembaDataServiceListener : public NSObject,
                                     public BXRDataItemListener,
                                     public BXRConnectionListener,
                                     public FBKFeedbackViewControllerDelegate {
public:
    void dataItemDidChange(const BXRDataItemRecord::Ref& record) override;
    void onPeerConnected() override;
    void onPeerDisconnected() override { watchTellsAll_.cancel(); }

private:
    void didMake() override;
    void showNextBugReport();
    void dropBugReports();
    bool viewControllerDidSendFeedbackReport(UIViewController&, FKFeedbackReport&) override;
    bool viewControllerDidCancelFeedbackReport(FBKFeedbackViewController&) override;
    void bugReportIsDecided();
    void removeBugReport(const BXRDataItemInternal::Ref& decided, const std::shared_ptr<UIViewController>& form);

    std::weak_ptr<UIViewController> form_;
    BXRDataItemInternal::Ref shown_;  // in that form
    Retry removing_{Retry::disk};
    PendingCall watchTellsAll_;
};

}  // namespace dulm
