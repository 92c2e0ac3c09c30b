/*
 * Wires a report, an uploader over the given or its own fetcher service, and the host's settings
 * into a form ready to be shown. The delegate and headerColor are read in createViewController, so
 * set them before calling it.
 */
#include "feedback/screens/service.h"

#include "fetcher/session/fetcher_service.h"

namespace dulm {

FKFeedbackService::FKFeedbackService(std::shared_ptr<BVKSessionFetcherService> service, FKFeedbackReport& report)
    : fetcherService(service ? std::move(service) : make<BVKSessionFetcherService>()), report(strong(&report)) {}

std::shared_ptr<UIViewController> FKBosquoneFeedbackService::createViewController() {
    auto form = make<FBKFeedbackViewController>(report, make<FKFeedbackReportUploader>(fetcherService));
    form->serviceDelegate = delegate;
    fue_headerConfig(*form).backgroundColor = headerColor.value_or(BWLColorGroup::quembaBlueColors()->regularColor());
    return form;
}

}  // namespace dulm
