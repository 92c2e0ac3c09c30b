#pragma once
#include "feedback/screens/form_controller.h"

namespace dulm {

/// The short way to a form, for an application that wants no say in it. Main thread.
class FKFeedbackService : public NSObject {
public:
    /// Without a fetcher service it has one of its own.
    FKFeedbackService(std::shared_ptr<BVKSessionFetcherService> fetcherService, FKFeedbackReport& report);

    const std::shared_ptr<BVKSessionFetcherService> fetcherService;
    const std::shared_ptr<FKFeedbackReport> report;
    std::weak_ptr<FKFeedbackServiceDelegate> delegate;
    std::optional<UIColor> headerColor;  // none: blue

    virtual std::shared_ptr<UIViewController> createViewController() { return nullptr; }  // the caller presents it
};

class FKBosquoneFeedbackService : public FKFeedbackService {
public:
    using FKFeedbackService::FKFeedbackService;
    std::shared_ptr<UIViewController> createViewController() override;
};

}  // namespace dulm
