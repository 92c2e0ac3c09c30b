#pragma once
#include "platform/url/url.h"
#include "ui/kit/dialogs/alert_view.h"

namespace dulm {

class FKRateAppView;

/// What follows from a choice is the delegate's matter; only the store is opened by the prompt itself.
class FKFeedbackPromptDelegate : public FUEAlertViewDelegate {
public:
    virtual void userTappedRateApp(FKRateAppView&) {}
    virtual void userTappedSendFeedback(FKRateAppView&) {}
    virtual void userTappedDismiss(FKRateAppView&) {}
};

/// Asks the user to rate the application in the store, or to send feedback instead. Its delegate is an `FKFeedbackPromptDelegate`.
/// Main thread.
class FKRateAppView : public FUEAlertView {
public:
    NSURL appStoreURL;

protected:
    void didMake() override;

private:
    void didTapRateNow();
    void tell(void (FKFeedbackPromptDelegate::*choice)(FKRateAppView&));
};

NSURL FKAppStoreURLForAppID(const std::string& storeId);  // where this system's store takes ratings; none for an empty id

void fk_presentFeedbackPromptWithURL(const NSURL& url, std::weak_ptr<FKFeedbackPromptDelegate> delegate);
inline void fk_presentFeedbackPromptWithAppStoreID(const std::string& storeId, std::weak_ptr<FKFeedbackPromptDelegate> delegate) {
    fk_presentFeedbackPromptWithURL(FKAppStoreURLForAppID(storeId), std::move(delegate));
}

}  // namespace dulm
