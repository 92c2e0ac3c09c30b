#include "app/screens/settings/feedback_form.h"

#include "foundation/config/service_locator.h"
#include "platform/ui/navigation/navigation_controller.h"
#include "ui/framework/additions/controllers.h"

namespace dulm {

struct UnsentFeedback : NSObject {
    std::string text;
};

JEUSettingsFeedbackController::JEUSettingsFeedbackController(const Dictionary&) {
    setTitle(userFeedbackLocalizedStringForId(FeedbackText::formTitle));
    setEdgesForExtendedLayout(UIRectEdgeNone);
}

void JEUSettingsFeedbackController::viewDidLoad() {
    JEUViewController::viewDidLoad();
    showNewForm();
}

void JEUSettingsFeedbackController::viewWillAppear(bool animated) {
    JEUViewController::viewWillAppear(animated);
    if (std::exchange(isSent_, false)) showNewForm();
}

void JEUSettingsFeedbackController::viewWillDisappear(bool animated) {
    JEUViewController::viewWillDisappear(animated);
    if (!isSent_) shared<UnsentFeedback>().text = form_->writtenText();
}

void JEUSettingsFeedbackController::showNewForm() {
    const auto source = serviceForProtocol<JEUFeedbackReportSource>();
    const auto old =
        std::exchange(form_, make<FKFeedbackViewController>(source ? source->currentFeedbackReport() : make<FKFeedbackReport>()));
    form_->delegate = weak(this);
    form_->setWrittenText(shared<UnsentFeedback>().text);
    if (old) {
        old->willMoveToParentViewController(nullptr);
        old->view()->removeFromSuperview();
        old->removeFromParentViewController();
    }
    addFillingChild(*this, form_);
    navigationItem()->setRightBarButtonItem(form_->navigationItem()->rightBarButtonItem());
}

std::shared_ptr<UIScrollView> JEUSettingsFeedbackController::navigationPrimaryScrollView() {
    (void)view();
    (void)form_->view();
    return form_->tableView();
}

void JEUSettingsFeedbackController::goBack() {
    const auto navigation = navigationController();
    if (!navigation) return;
    const auto stack = navigation->viewControllers();
    const auto place = std::ranges::find(stack, strong(this));
    if (place != stack.begin() && place != stack.end()) navigation->popToViewController(*(place - 1), true);
}

bool JEUSettingsFeedbackController::viewControllerDidSendFeedbackReport(UIViewController&, FKFeedbackReport&) {
    isSent_ = true;
    shared<UnsentFeedback>().text.clear();
    goBack();
    return true;
}

bool JEUSettingsFeedbackController::viewControllerDidCancelFeedbackReport(FKFeedbackViewController&) {
    goBack();
    return true;
}

}  // namespace dulm
