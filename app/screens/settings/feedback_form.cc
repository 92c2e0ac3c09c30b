/*
 * Hosts a feedback form as a child and keeps its unsent text in a shared slot, from which the next
 * form starts. `isOver_` says that the present form is done with: its text is then no longer
 * stored on leaving, and the next appearance makes a new form.
 */
#include "app/screens/settings/feedback_form.h"

#include "foundation/config/service_locator.h"
#include "platform/system/phone_user.h"
#include "platform/text/strings_table.h"
#include "ui/framework/additions/controllers.h"
#include "ui/kit/dialogs/messages/hud_manager.h"

namespace dulm {

// Lives apart from the controller, so that the text outlasts it.
struct UnsentFeedback : NSObject {
    Personal<std::string> text;
};

JEUSettingsFeedbackController::JEUSettingsFeedbackController(const Dictionary&) {
    setTitle(userFeedbackLocalizedStringForId(FeedbackText::formTitle));
    setEdgesForExtendedLayout(UIRectEdgeNone);
}

void JEUSettingsFeedbackController::didMake() {
    JEUViewController::didMake();
    PhoneUser::current().former.watch(this, [this](auto&, auto&) {
        // Set before leaving, so that `viewWillDisappear` doesn't put the form's text back into
        // the shared slot.
        isOver_ = true;
        leaveScreen(*this, false);
    });
}

void JEUSettingsFeedbackController::viewDidLoad() {
    JEUViewController::viewDidLoad();
    showNewForm();
}

void JEUSettingsFeedbackController::viewWillAppear(bool animated) {
    JEUViewController::viewWillAppear(animated);
    if (std::exchange(isOver_, false)) showNewForm();
}

void JEUSettingsFeedbackController::viewWillDisappear(bool animated) {
    JEUViewController::viewWillDisappear(animated);
    // Stores the text before the flag below can change. If another screen merely covers this one,
    // the flag stays false and the same form returns.
    if (!isOver_) *shared<UnsentFeedback>().text = form_->writtenText();
    if (isMovingFromParentViewController()) isOver_ = true;
}

void JEUSettingsFeedbackController::showNewForm() {
    const auto source = serviceForProtocol<JEUFeedbackReportSource>();
    // Without a source the form starts from an empty report. The first call finds no old form to
    // remove.
    const auto old =
        std::exchange(form_, make<FKFeedbackViewController>(source ? source->currentFeedbackReport() : make<FKFeedbackReport>()));
    form_->delegate = weak(this);
    form_->setWrittenText(*shared<UnsentFeedback>().text);
    if (old) {
        old->willMoveToParentViewController(nullptr);
        old->view()->removeFromSuperview();
        old->removeFromParentViewController();
    }
    addFillingChild(*this, form_);
    // The form is a child and not in the navigation stack itself, so its button has to be shown
    // through this screen's item.
    navigationItem()->setRightBarButtonItem(form_->navigationItem()->rightBarButtonItem());
}

// The order matters: loading this view runs `viewDidLoad`, which makes `form_`, and loading the
// form's view comes before its table is asked for.
std::shared_ptr<UIScrollView> JEUSettingsFeedbackController::navigationPrimaryScrollView() {
    (void)view();
    (void)form_->view();
    return form_->tableView();
}

bool JEUSettingsFeedbackController::viewControllerDidSendFeedbackReport(UIViewController&, FKFeedbackReport&) {
    // The flag and the cleared text both come before leaving; otherwise the text just sent would
    // be stored again as unsent.
    isOver_ = true;
    shared<UnsentFeedback>().text->clear();
    FUEHUDManager::showMessage(  // true also while there is no connection
        FUEHUDMessage::messageWithText(localizedStringForKey("FEEDBACK_THANKS", "Thank you for your feedback.")));
    leaveScreen(*this, true);
    return true;
}

// Leaves `isOver_` alone, so the text is stored on the way out and a later form begins with it.
bool JEUSettingsFeedbackController::viewControllerDidCancelFeedbackReport(FKFeedbackViewController&) {
    leaveScreen(*this, true);
    return true;
}

}  // namespace dulm
