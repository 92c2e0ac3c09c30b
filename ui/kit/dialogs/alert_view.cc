/*
 * Builds an alert around the card of a modal view, centres it, springs it in and fades it out. The
 * factory functions build on one another and return an alert that isn't shown yet; show() then
 * places the card before it reveals it, and a dismissal tells the delegate before the fade starts.
 * keyboardHeight_ ties the parts together: show() and the keyboard observer set it, and
 * boundsForContainer() takes it off the room in which frameForDialog() centres the card. The last
 * part turns errors noted on other threads into such alerts.
 */
#include "ui/kit/dialogs/alert_view.h"

#include "foundation/logging/error_dialog.h"
#include "ui/kit/core/keyboard_watcher.h"
#include "ui/kit/dialogs/dialog_resources.h"
#include "ui/kit/table_model/cell_factory.h"

namespace dulm {

// The scale starts above 1, so the card shrinks into its place. The fade is shorter than the
// spring, so the card is opaque while it still swings.
constexpr double alertStartScale = 1.3F, alertSpringSeconds = 0.5, alertSpringDamping = 0.6F, alertFadeInSeconds = 0.2F;

FUEAlertView::FUEAlertView() {
    FUEDialogView& card = *dialogView();
    // With four flexible margins a change of the container's size moves the card without
    // stretching it, until reposition() sets the exact frame.
    card.autoresizingMask = UIViewAutoresizingFlexibleLeftMargin | UIViewAutoresizingFlexibleRightMargin |
                            UIViewAutoresizingFlexibleTopMargin | UIViewAutoresizingFlexibleBottomMargin;
    card.setActionLayoutStyle(FUEDialogActionLayoutStyleDialog);
    card.layer()->setCornerRadius(2);
    applyContainerShadowToLayer(*card.layer());
}

void FUEAlertView::didMake() {
    FUEModalView::didMake();
    FUEKeyboardWatcher::sharedKeyboardWatcher().addObserver(this, [this](const NSNotification& news) { keyboardUpdated(news.userInfo); });
}

// The common dialogs

FUEAlertView::Ref FUEAlertView::infoDialog(bool withDefaultAcknowledgeAction) {
    // With false the alert has no button yet, and the caller has to add one if the user is to
    // answer by button. The acknowledge button carries an empty job: it does nothing besides
    // closing.
    const auto alert = dialog();
    if (withDefaultAcknowledgeAction) alert->addTitle(dialogAcknowledgeString(), FUEDialogViewAcknowledgeButtonAutomationIdentifier, {});
    return alert;
}

FUEAlertView::Ref FUEAlertView::errorDialog(bool withDefaultAcknowledgeAction) {
    const auto alert = infoDialog(withDefaultAcknowledgeAction);
    alert->titleLabel()->setTextColor(dialogErrorColor());
    return alert;
}

FUEAlertView::Ref FUEAlertView::confirmationDialogWithAction(Job action, const std::string& actionTitle,
                                                             const std::string& automationIdentifier, bool showsCancelButton) {
    const auto alert = confirmationDialog();
    alert->addTitle(actionTitle, automationIdentifier, std::move(action));
    if (showsCancelButton) alert->addCancelButtonWithAction();
    return alert;
}

FUEAlertView::Ref FUEAlertView::dialogWithRetryAction(Job retry, Job abortAction) {
    const auto alert =
        confirmationDialogWithAction(std::move(retry), dialogTryAgainString(), FUEDialogViewTryAgainButtonAutomationIdentifier, false);
    alert->addCancelButtonWithAction(std::move(abortAction));
    return alert;
}

void FUEAlertView::addCancelButtonWithAction(Job action) { addTitleWithCancelAction(dialogCancelString(), std::move(action)); }

// The content

void FUEAlertView::setAttributedTextLinkDidTapBlock(std::function<void(const std::string&)> block) {
    dialogView()->attributedTextLinkDidTapBlock = std::move(block);
}

std::shared_ptr<UIView> FUEAlertView::customContentView() const {
    const auto& views = dialogView()->extraContentView()->subviews();
    return views.empty() ? nullptr : views.front();
}

void FUEAlertView::setCustomContentView(const std::shared_ptr<UIView>& view) {
    while (const auto old = customContentView()) old->removeFromSuperview();
    if (view) dialogView()->extraContentView()->addSubview(view);
}

std::shared_ptr<UITableView> FUEAlertView::tableViewWithModel(const std::shared_ptr<TableViewModel>& model,
                                                              const std::shared_ptr<TableViewActions>& actions,
                                                              const std::shared_ptr<UITableViewDelegate>& delegate) {
    const auto table = make<UITableView>();
    table->scrollEnabled = false;
    table->separatorStyle = UITableViewCellSeparatorStyleNone;
    table->setDataSource(model);
    // Without actions the delegate is set directly; with them it sits behind the object that
    // forwardingTo() returns.
    table->setDelegate(actions ? actions->forwardingTo(delegate) : delegate);
    return table;
}

std::shared_ptr<UITableView> FUEAlertView::tableViewWithModel(const std::shared_ptr<TableViewModel>& model,
                                                              const std::shared_ptr<TableViewActions>& actions) {
    // The alert itself becomes the delegate, so the row heights come from its own
    // tableViewHeightForRow().
    return tableViewWithModel(model, actions, strong(this));
}

std::optional<double> FUEAlertView::tableViewHeightForRow(UITableView& table, const NSIndexPath& path) {
    const auto model = std::dynamic_pointer_cast<TableViewModel>(table.dataSource());
    // A table whose data source is no TableViewModel gets rows of height 0, not an empty optional.
    return model ? CellFactory::heightForRow(table, path, *model) : 0;
}

// The place

CGRect FUEAlertView::boundsForContainer() const {
    // The keyboard takes room at the bottom only, which moves the centre up. With bounds 568 high,
    // a margin of 20 and a keyboard of 216, the room starts at 20 and is 568 - 40 - 216 = 312
    // high, so its centre is at 176.
    return bounds().insetBy({minimumVerticalMargin, 0, minimumVerticalMargin + keyboardHeight_, 0});
}

CGRect FUEAlertView::frameForDialog() const {
    const CGSize wanted = dialogView()->sizeThatFits(bounds().size());
    const CGRect room = boundsForContainer();
    // Only the height is limited to the room; a width greater than the room would give a negative
    // offset. The floor below keeps the offset inside the room whole: a card 137 high in a room of
    // 528 starts at 20 + floor(195.5) = 215.
    const double height = std::min(wanted.height, room.height);
    return {room.x + std::floor((room.width - wanted.width) / 2), room.y + std::floor((room.height - height) / 2), wanted.width, height};
}

void FUEAlertView::reposition() {
    dialogView()->setFrame(frameForDialog());
    dialogView()->setNeedsLayout();  // its texts may have changed
    setNeedsLayout();
}

void FUEAlertView::didRotateFromInterfaceOrientation(UIInterfaceOrientation from) {
    reposition();
    FUEModalView::didRotateFromInterfaceOrientation(from);
}

/// The keyboard that goes because the alert comes was never counted, so it moves nothing.
void FUEAlertView::keyboardUpdated(const Dictionary& userInfo) {
    const double height = FUEKeyboardWatcher::sharedKeyboardWatcher().keyboardOffset();
    // The order of the tests matters: the height is stored only for a shown alert that allows text
    // input, so other alerts keep the value from show(). When 216 arrives after 0, it is stored
    // and the card moves; a second 216 equals the stored value and ends here without an animation.
    if (!allowsTextInput || !isShown() || std::exchange(keyboardHeight_, height) == height) return;
    FUEKeyboardWatcher::animateWithKeyboard(userInfo, [&] { reposition(); });
}

// Coming and going

void FUEAlertView::show() {
    if (!prepareToShow()) return;
    // This must come before reposition(), which reads the height. The keyboard stays open in this
    // case, so the card has to start above it.
    if (shouldPreserveKeyboard) keyboardHeight_ = FUEKeyboardWatcher::sharedKeyboardWatcher().keyboardOffset();
    // Without animation, or a surrounding animation block would make the card travel from its old
    // frame.
    performWithoutAnimation([&] { reposition(); });
    // Takes the focus from a text field behind, which closes its keyboard. With
    // shouldPreserveKeyboard, canBecomeFirstResponder() says no and the field keeps it.
    becomeFirstResponder();
    revealDialog();
}

void FUEAlertView::revealDialog() {
    FUEDialogView& card = *dialogView();
    // The scaling is combined with the transform the card already has, and the spring ends at
    // exactly that one, so a transform set earlier survives the entrance.
    const CGAffineTransform atRest = card.transform();
    performWithoutAnimation([&] {
        setAlpha(1);
        card.setAlpha(0);
        card.setTransform(CGAffineTransform::scaling(alertStartScale, alertStartScale).then(atRest));
    });
    animateWithDuration(alertFadeInSeconds, [&] { card.setAlpha(1); });
    animateWithDuration(
        alertSpringSeconds, 0, alertSpringDamping, 0, 0, [&] { card.setTransform(atRest); },
        weakly(this, [this](bool) { dialogView()->flashScrollIndicators(); }));
    // The first notification has VoiceOver speak the alert string, the second moves its focus to
    // the element the card chooses.
    UIAccessibilityPostNotification(UIAccessibilityScreenChangedNotification, dialogAccessibilityAlertString());
    UIAccessibilityPostNotification(UIAccessibilityLayoutChangedNotification, card.accessibilityElementForVoiceOverPresentation());
}

void FUEAlertView::dismissWithCancelAction(bool cancel) {
    // A dismissal that isn't accepted, such as a second one, stops here, so the delegate isn't
    // told again.
    if (!beginDismissal()) return;
    // The delegate may drop the last outside reference to the alert; this one keeps it valid until
    // the function returns.
    const auto alive = strong(this);
    if (const auto told = delegate.lock()) {
        told->alertViewDidDisappear(*this);
        told->alertViewDidDisappear(*this, cancel);
    }
    const Changes fade = [&] { addKeyframe(0, 1, [&] { setAlpha(0); }); };
    // With VoiceOver running there are no changes to animate, so the alert goes without the fade.
    dismissWithAnimations(UIAccessibilityIsVoiceOverRunning() ? nullptr : fade);
}

// For the folders below

namespace {

/// Errors happen on any thread, so it only takes notes; the alert is made on the main one.
class AlertAsErrorDialog : public ErrorDialog {
public:
    explicit AlertAsErrorDialog(bool withAcknowledgeAction) : withAcknowledgeAction_(withAcknowledgeAction) {}
    void setTitle(const std::string& title) override { title_ = title; }
    void setSubtitle(const std::string& subtitle) override { subtitle_ = subtitle; }
    void addTitle(const std::string& title, Job action) override { buttons_.push_back({title, std::move(action), false}); }
    void addCancelTitle(const std::string& title, Job action) override { buttons_.push_back({title, std::move(action), true}); }
    void show() override {
        // Copies the notes into the job, so the dialog may be gone by the time the main queue runs
        // it. What is set after show() doesn't reach this alert.
        mainQueue()->perform([notes = *this] { notes.makeAlert()->show(); });
    }

private:
    FUEAlertView::Ref makeAlert() const {
        const auto alert = FUEAlertView::errorDialog(withAcknowledgeAction_);
        alert->setTitle(title_);
        alert->setSubtitle(subtitle_);
        // Both kinds of button share one list, so they are added in the order in which they were
        // noted, after the acknowledge button if there is one.
        for (const Button& button : buttons_) {
            if (button.cancels)
                alert->addTitleWithCancelAction(button.title, button.action);
            else
                alert->addTitle(button.title, button.action);
        }
        return alert;
    }

    struct Button {
        std::string title;
        Job action;
        bool cancels;
    };
    const bool withAcknowledgeAction_;
    std::string title_, subtitle_;
    std::vector<Button> buttons_;
};

}  // namespace

void showErrorsInAlertViews() {
    // Installs a factory in the shared ErrorDialogs; each request for an error dialog then gets a
    // fresh set of notes.
    shared<ErrorDialogs>().errorDialog = [](bool withAcknowledgeAction) {
        return std::make_shared<AlertAsErrorDialog>(withAcknowledgeAction);
    };
}

}  // namespace dulm
