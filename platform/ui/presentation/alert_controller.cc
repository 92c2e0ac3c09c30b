/*
 * Builds the view of an alert or a sheet from its texts and actions, and picks the presentation
 * that places it. An alert is one scroll view with texts and buttons; a sheet is a table with the
 * texts as its header and the cancel action as a button below. Buttons, rows, the escape gesture
 * and a tap beside a sheet all end in choose(), which dismisses the controller and passes the
 * action's handler along. The actions are laid out when the view loads, so they have to be
 * complete by then.
 */
#include "platform/ui/presentation/alert_controller.h"

#include "platform/ui/button.h"
#include "platform/ui/presentation/presentation_controller.h"
#include "platform/ui/table/table_view.h"

namespace dulm {

constexpr double alertWidth = 270, widestActionSheet = 355, alertPadding = 16, alertButtonHeight = 44;
// The part of a row's width that its title can't use; the row's height is worked out with it.
constexpr double besideAnswer = 30, besideChosenAnswer = 60;  // which has a mark
// Used both for measuring a row and for its label. If the two differed, titles would be cut off or
// leave a gap.
constexpr size_t longestAnswer = 3;                           // lines in a sheet

class AlertPresentation : public UIPanelPresentationController {
    UITransitionAnimator standardAnimator(bool comes) const override { return fadingAnimator(comes); }
};

class ActionSheetPresentation : public UIPanelPresentationController {
    CGRect frameOfPresentedViewInContainerView() const override {
        return placeOfContents(sizeOfPanel({}), containerView()->bounds().insetBy({0, 0, margin, 0}), UIViewContentModeBottom);
    }
    // Takes the way of the escape gesture, so the cancel action's handler runs. Without a cancel
    // action nothing happens and the sheet stays.
    void veilWasTapped() override { presentedViewController()->accessibilityPerformEscape(); }
};

static bool cancelsAlert(const UIAlertAction& action) { return action.style == UIAlertActionStyleCancel; }

static UIColor inkOf(const UIAlertAction& action, const UIView& paper) {
    return action.style == UIAlertActionStyleDestructive ? UIColor::colorWithRed(0.9, 0.2, 0.2) : paper.tintColor();
}

UIAlertController::UIAlertController(const std::string& title, std::string message, UIAlertControllerStyle style)
    : message_(std::move(message)), style_(style) {
    navigationItem()->title = title;
}

void UIAlertController::addAction(UIAlertAction action) {
    // Checked before the action is stored, so a raise leaves the list as it was. The searches
    // below take the first cancel action they find and rely on there being no other.
    if (cancelsAlert(action) && std::any_of(actions_.begin(), actions_.end(), cancelsAlert))
        throw NSException("NSInternalInconsistencyException", "an alert can have only one cancel action");
    actions_.push_back(std::move(action));
}

// Decides both the presentation and whether the sheet gets a cancel button, so the two must agree.
bool UIAlertController::isPopover() const {
    return style_ == UIAlertControllerStyleActionSheet &&
           UIScreen::mainScreen().traitCollection().horizontalSizeClass == UIUserInterfaceSizeClassRegular;
}

std::shared_ptr<UIPresentationController> UIAlertController::makePresentationController() {
    if (isPopover()) return popoverPresentationController();
    if (style_ == UIAlertControllerStyleAlert) return make<AlertPresentation>();
    return make<ActionSheetPresentation>();
}

/// It scrolls when the screen is too low for it.
void UIAlertController::loadView() {
    // A screen 320 wide leaves 300 for a sheet; from 375 on it stays at 355.
    const double room = std::min(UIDevice::current().screenWidth - 20, widestActionSheet);
    const double width = style_ == UIAlertControllerStyleAlert ? alertWidth : room;
    const auto paper = make<UIScrollView>(CGRect(0, 0, width, 0));
    // y is the lower edge of what has been placed so far. An empty text leaves it alone, so
    // without texts it is still 0 and no padding is added.
    double y = addText(*paper, title(), UIFont::boldSystemFontOfSize(17), 0);
    y = addText(*paper, message_, UIFont::systemFontOfSize(13), y);
    if (y > 0) y += alertPadding;
    if (style_ == UIAlertControllerStyleAlert) y = addButtons(*paper, y);
    paper->setFrame({0, 0, width, y});
    paper->setContentSize({width, y});
    setView(style_ == UIAlertControllerStyleAlert ? paper : sheetWith(paper));
    view()->setBackgroundColor(UIColor::colorWithWhite(0.97));
    // At least the height of one button, so that an alert with neither texts nor actions still has
    // a size.
    setPreferredContentSize({width, std::max(view()->frame().height, alertButtonHeight)});
}

/// The texts and the answers scroll; the cancel action stays below them.
std::shared_ptr<UIView> UIAlertController::sheetWith(const std::shared_ptr<UIView>& texts) {
    // Rows skip the cancel action, so a row's number isn't an action's index: with the cancel
    // action first, row 0 is action 1. The list is appended to, which relies on the view being
    // loaded once.
    for (size_t i = 0; i < actions_.size(); ++i)
        if (!cancelsAlert(actions_[i])) rows_.push_back(i);
    // A popover has no cancel button. The action is still reached through
    // accessibilityPerformEscape.
    const auto cancel = isPopover() ? actions_.end() : std::find_if(actions_.begin(), actions_.end(), cancelsAlert);
    const double cancelHeight = cancel == actions_.end() ? 0 : alertButtonHeight;
    const double width = texts->frame().width;
    list_ = make<UITableView>(CGRect(0, 0, width, 0));
    list_->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleHeight;
    list_->separatorInset = {};
    list_->setTableHeaderView(texts);
    list_->setDataSource(strong(this));
    list_->setDelegate(strong(this));
    // The lower edge of the only section, so header and rows together. The header, data source and
    // delegate have to be set before, or there would be nothing to measure.
    const double listHeight = list_->rectForSection(0).maxY();
    list_->setFrame({0, 0, width, listHeight});
    const auto sheet = make<UIView>(CGRect(0, 0, width, listHeight + cancelHeight));
    sheet->addSubview(list_);
    if (cancelHeight == 0) return sheet;
    addButton(*sheet, size_t(cancel - actions_.begin()), {0, listHeight, width, cancelHeight});
    // addButton has just put the button last. When the sheet is made lower than its contents, the
    // list gives way and scrolls, while the button keeps its height at the bottom.
    sheet->subviews().back()->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleTopMargin;
    return sheet;
}

std::optional<double> UIAlertController::tableViewHeightForRow(UITableView& list, const NSIndexPath& path) {
    const UIAlertAction& action = actions_[rows_[path.row()]];
    const UIFont font = UIFont::systemFontOfSize(17);
    const double width = list.bounds().width - (action.isChosen ? besideChosenAnswer : besideAnswer);
    const size_t lines = TextLayout(NSAttributedString(action.title, {.font = font}), width, longestAnswer).lines().size();
    // One line gives 44, and each further line adds a line's height, up to three lines. An empty
    // title may have no lines: without the max, 0 - 1 would wrap to a huge number.
    return alertButtonHeight + double(std::max<size_t>(lines, 1) - 1) * std::ceil(font.lineHeight());
}

std::shared_ptr<UITableViewCell> UIAlertController::tableViewCellForRow(UITableView& list, const NSIndexPath& path) {
    const UIAlertAction& action = actions_[rows_[path.row()]];
    auto cell = list.dequeueReusableCellWithIdentifier("answer");
    if (!cell) cell = make<UITableViewCell>(UITableViewCellStyleDefault, "answer");
    // A reused cell still carries another answer, so everything that depends on the action is set
    // anew, even the missing checkmark.
    cell->textLabel()->setText(action.title);
    cell->textLabel()->setTextColor(inkOf(action, list));
    cell->textLabel()->setNumberOfLines(longestAnswer);
    cell->textLabel()->setTextAlignment(NSTextAlignmentCenter);
    cell->setAccessoryType(action.isChosen ? UITableViewCellAccessoryCheckmark : UITableViewCellAccessoryNone);
    return cell;
}

void UIAlertController::viewWillAppear(bool) {
    // The keyboard would cover the answers.
    if (const auto typedIn = std::dynamic_pointer_cast<UIView>(firstResponder())) typedIn->endEditing(true);
    // An alert has no rows, so it returns below before list_, which is null for it, is used.
    const auto chosen = std::find_if(rows_.begin(), rows_.end(), [&](size_t row) { return actions_[row].isChosen; });
    if (chosen == rows_.end()) return;
    // The list needs its final size first, or the middle would be reckoned from the wrong height.
    view()->layoutIfNeeded();
    list_->scrollToRowAtIndexPath(NSIndexPath::forRow(size_t(chosen - rows_.begin()), 0), UITableViewScrollPositionMiddle, false);
}

double UIAlertController::addText(UIView& paper, const std::string& text, const UIFont& font, double y) const {
    if (text.empty()) return y;
    const auto label = make<UILabel>();
    label->setText(text);
    label->setFont(font);
    label->setNumberOfLines(0);
    label->setTextAlignment(NSTextAlignmentCenter);
    const double width = paper.bounds().width - 2 * alertPadding;
    // The first text starts 16 below the top, the next one 4 below the last. If a title is 21
    // high, it ends at 37 and the message starts at 41; without a title the message starts at 16.
    label->setFrame({alertPadding, y > 0 ? y + 4 : alertPadding, width, std::ceil(sizeOfText(text, font, width).height)});
    paper.addSubview(label);
    return label->frame().maxY();
}

/// One below the other with the cancel action last; two side by side with the cancel action first.
double UIAlertController::addButtons(UIView& paper, double y) {
    const bool sideBySide = actions_.size() == 2;
    std::vector<size_t> order;
    // Two passes, one for the cancel action and one for the rest; which goes first depends on
    // sideBySide. For Cancel, A, B the order is 1, 2, 0; for A, Cancel it is 1, 0.
    for (const bool cancels : {sideBySide, !sideBySide})
        for (size_t i = 0; i < actions_.size(); ++i)
            if (cancelsAlert(actions_[i]) == cancels) order.push_back(i);
    CGRect place(0, y, paper.bounds().width / (sideBySide ? 2 : 1), alertButtonHeight);
    for (const size_t index : order) {
        addButton(paper, index, place);
        // Read before the place moves on. From y = 100, three buttons end at 232; two side by side
        // both end at 144, each 135 wide in an alert. Without actions y comes back unchanged.
        y = place.maxY();
        place = sideBySide ? place.movedBy(place.width, 0) : place.movedBy(0, place.height);
    }
    return y;
}

void UIAlertController::addButton(UIView& paper, size_t index, const CGRect& place) {
    const UIAlertAction& action = actions_[index];
    const UIColor ink = inkOf(action, paper);
    const auto button = make<UIButton>(place);
    button->setTitle(action.title, UIControlStateNormal);
    button->setTitleColor(ink, UIControlStateNormal);
    button->setTitleColor(ink.colorWithAlphaComponent(0.4), UIControlStateHighlighted);
    button->titleLabel()->setFont(cancelsAlert(action) ? UIFont::boldSystemFontOfSize(17) : UIFont::systemFontOfSize(17));
    button->layer()->setBorderColor(UIColor::colorWithWhite(0.82));
    button->layer()->setBorderWidth(0.25);
    // Keeps the index, not a reference to the action, since the vector may move its elements when
    // it grows.
    button->addTarget({this, [this, index] { choose(index); }}, UIControlEventTouchUpInside);
    paper.addSubview(button);
}

void UIAlertController::choose(size_t index) {
    const auto presenting = presentingViewController();
    // A second tap while the alert is on its way out is ignored, so one question gets one answer.
    if (!presenting || isBeingDismissed()) return;
    // The handler is passed as the completion of the dismissal, so it can present something
    // itself.
    presenting->dismissViewControllerAnimated(true, actions_[index].handler);
}

// Answers false without a cancel action: the gesture must not pick one of the other answers.
bool UIAlertController::accessibilityPerformEscape() {
    const auto cancel = std::find_if(actions_.begin(), actions_.end(), cancelsAlert);
    if (cancel == actions_.end()) return false;
    choose(size_t(cancel - actions_.begin()));
    return true;
}

}  // namespace dulm
