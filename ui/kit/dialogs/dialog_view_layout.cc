/*
 * Sizes a dialog, describes its content as a list of lines and puts its views in their final
 * places. The base class lays out the lines; layoutSubviews then corrects the result in steps that
 * build on each other: views without a line are hidden, buttons and dividers get their parent and
 * size, and the height is split into a header, a scrolled body and a button row. Hidden flags and
 * frames are the state that one step hands to the next. Whether buttons form a row or a list is
 * asked of shouldLayoutButtonsHorizontally both for the lines and for the layout, so the two
 * agree.
 */
#include "platform/ui/view_controller.h"
#include "ui/kit/core/kit_functions.h"
#include "ui/kit/core/view_additions.h"
#include "ui/kit/dialogs/dialog_view.h"

namespace dulm {

constexpr double narrowDialogWidth = 288, wideDialogWidth = 416, dialogLineSpacing = 8, roomBesideDialogButtons = 16;
constexpr FUEMultiLineViewMetric flexibleSpace{FUEMultiLineViewMetric::FlexibleSpace}, flexibleEdges{FUEMultiLineViewMetric::FlexibleEdges};

static FUEMultiLineViewMetric fixedSpace(double points) { return FUEMultiLineViewMetric::metricWithSpace(points); }

static FUEMultiLineView::Line centeredLine(const std::shared_ptr<UIView>& view, const UIEdgeInsets& insets) {
    return {fixedSpace(insets.left), flexibleSpace, view, flexibleSpace, fixedSpace(insets.right)};
}

static FUEMultiLineView::Line stretchyLine(const std::shared_ptr<UIView>& view) { return {flexibleEdges, view, flexibleEdges}; }

// The flexible space in front takes up the spare width and so pushes the elements to the right.
// The list comes by value because it is extended at both ends.
static FUEMultiLineView::Line rightAlignedLine(FUEMultiLineView::Line elements) {
    elements.insert(elements.begin(), {fixedSpace(roomBesideDialogButtons), flexibleSpace});
    elements.push_back(fixedSpace(roomBesideDialogButtons));
    return elements;
}

// The size

double FUEDialogView::dialogWidth() const {
    // A dialog that isn't fitted to its contents is as wide as its superview, and 0 wide until it
    // has one.
    if (!fitDialogToContents) return superviewOrNull() ? superviewOrNull()->bounds().width : 0;
    const UIScreen& screen = UIScreen::mainScreen();
    // A phone on its side gets the wide dialog whatever its size class says; otherwise the
    // horizontal size class decides.
    if (!FUEIsPad() && isLandscape(screen.orientation())) return wideDialogWidth;
    return screen.traitCollection().horizontalSizeClass == UIUserInterfaceSizeClassRegular ? wideDialogWidth : narrowDialogWidth;
}

UIEdgeInsets FUEDialogView::contentInsets() const {
    if (actionLayoutStyle_ == FUEDialogActionLayoutStyleDialog) return {24, 24, 16, 24};
    return actionLayoutStyle_ == FUEDialogActionLayoutStyleSheet ? UIEdgeInsets{24, 16, 16, 16} : UIEdgeInsets();
}

// The size offered is ignored: the lines are measured at dialogWidth() with unlimited height. A
// fitted dialog of another style than Dialog may come out narrower than that, whereas the rest are
// widened: with a natural width of 200, a dialogWidth() of 288 and a smaller minimumWidth, the
// result is 288.
CGSize FUEDialogView::sizeThatFits(CGSize) const {
    const CGSize natural = FUEMultiLineView::sizeThatFits({dialogWidth(), TextLayout::unlimited});
    if (fitDialogToContents && actionLayoutStyle_ != FUEDialogActionLayoutStyleDialog) return natural;
    return {std::max({minimumWidth, natural.width, dialogWidth()}), natural.height};
}

// Without actions the answer is still true if a row is preferred, so users of a row must cope with
// an empty one, as rowHeight does. In a dialog 288 wide, 256 points are left for the buttons: two
// of 120 fit side by side, two of 130 become a list. The width of dividers isn't counted.
bool FUEDialogView::shouldLayoutButtonsHorizontally() const {
    if (!preferHorizontallyAlignedButtons) return false;
    double width = 0;
    for (auto& action : actions_) width += action.button->sizeThatFits({dialogWidth(), TextLayout::unlimited}).width;
    return actions_.empty() || width <= dialogWidth() - 2 * roomBesideDialogButtons;
}

// The lines

FUEMultiLineView::Lines FUEDialogView::lines() const {
    Lines lines;
    addContentToLines(lines);
    // Closes the content, and is skipped when there is none; the list then stays empty, by which
    // addExtraContentViewToLines knows that its view comes first.
    if (!lines.empty()) lines.push_back(fixedSpace(contentInsets().bottom));
    if (!extraContentView_->subviews().empty()) addExtraContentViewToLines(lines);
    addActionButtonsToLines(lines);
    return lines;
}

// Spacing is put in front of a line, not after it, so an empty list marks the very first line.
void FUEDialogView::addVerticalSpacingToLines(Lines& lines) const {
    lines.push_back(fixedSpace(lines.empty() ? titleBackgroundImageViewInsets.top : dialogLineSpacing));
}

void FUEDialogView::addContentToLines(Lines& lines) const {
    const UIEdgeInsets insets = contentInsets();
    const auto add = [&](Line line) {
        addVerticalSpacingToLines(lines);
        lines.push_back(std::move(line));
    };
    const auto addAcross = [&](const std::shared_ptr<UIView>& view) {
        // The flexible edges after the view take up what the view leaves of the width between the
        // two insets.
        add({fixedSpace(insets.left), view, flexibleEdges, fixedSpace(insets.right)});
    };
    const bool hasSubtitle = !subtitleLabel_->text().empty(), hasText = !attributedTextLabel_->text().empty();

    // The title background image has precedence: if both images are set, imageView_ gets no line
    // and hideUnusedViews hides it.
    if (titleBackgroundImageView_->image())
        add(centeredLine(titleBackgroundImageView_, titleBackgroundImageViewInsets));
    else if (imageView_->image())
        add(centeredLine(imageView_, insets));
    if (!titleLabel_->text().empty()) {
        if (titleBackgroundImageView_->image()) addVerticalSpacingToLines(lines);
        addAcross(titleLabel_);
        // Leaves room for the coloured band that layoutSubviews draws down to insets.top below the
        // title. In Dialog style that is 24: the gap under the title is 8 + 32 here plus 8 from
        // the next add, 48 in all, so the text starts 24 below the band. Without a band the gap is
        // 16.
        const double underBand = headerBackgroundView_->backgroundColor() ? insets.top + dialogLineSpacing : 0;
        if (hasSubtitle || hasText) lines.push_back(fixedSpace(dialogLineSpacing + underBand));
    }
    if (hasSubtitle) addAcross(subtitleLabel_);
    if (hasText) addAcross(attributedTextLabel_);
    if (!checkboxButton_->currentTitle().value_or("").empty()) add({fixedSpace(insets.left), checkboxButton_, fixedSpace(insets.right)});
    for (auto& view : justifiedViews_) addAcross(view);
}

void FUEDialogView::addExtraContentViewToLines(Lines& lines) const {
    // Negative insets at the top and bottom count as 0, so the view can't be pulled over its
    // neighbours.
    lines.push_back(fixedSpace(lines.empty() ? contentInsets().top : std::max(extraContentViewInsets_.top, 0.0)));
    lines.push_back(centeredLine(extraContentView_, extraContentViewInsets_));
    lines.push_back(fixedSpace(std::max(extraContentViewInsets_.bottom, 0.0)));
}

/// A cancel button that was added last opens a row; one that was added first closes a list.
std::vector<const FUEDialogView::FUEDialogViewAction*> FUEDialogView::actionsInOrder(bool inRow) const {
    std::vector<const FUEDialogViewAction*> actions;
    for (auto& action : actions_) actions.push_back(&action);
    if (!actions.empty() && (inRow ? actions.back() : actions.front())->style == FUEDialogActionStyleCancel)
        std::rotate(actions.begin(), inRow ? actions.end() - 1 : actions.begin() + 1, actions.end());
    return actions;
}

void FUEDialogView::addActionButtonsToLines(Lines& lines) const {
    const bool inRow = shouldLayoutButtonsHorizontally();
    if (inRow && !actions_.empty()) addVerticalSpacingToLines(lines);
    Line row;
    for (auto* action : actionsInOrder(inRow)) {
        // In a list the row stays empty, so each button that has a horizontal divider gets it
        // above itself. In a row this is true for the first button alone, whose divider then spans
        // the whole row; the later ones are parted by vertical dividers.
        if (shouldDrawButtonDividers && row.empty() && action->horizontalDivider) lines.push_back(stretchyLine(action->horizontalDivider));
        if (shouldDrawButtonDividers && !row.empty()) row.push_back(action->verticalDivider);
        if (inRow)
            row.push_back(action->button);
        else
            lines.push_back(useFullWidthButtons ? stretchyLine(action->button) : rightAlignedLine({action->button}));
    }
    if (!row.empty()) lines.push_back(rightAlignedLine(std::move(row)));
    if (actionLayoutStyle_ == FUEDialogActionLayoutStyleDialog) lines.push_back(fixedSpace(dialogLineSpacing));
}

// The layout. The lines place all views as if nothing scrolled; those in the scroll view are then moved to make up for its place.

void FUEDialogView::layoutSubviews() {
    // Asked once and handed to the steps below, so that they agree on the parents, the alignment
    // and the footer.
    const bool inRow = shouldLayoutButtonsHorizontally();
    FUEMultiLineView::layoutSubviews();
    hideUnusedViews();
    rearrangeButtonsInViewHierarchyIfNeeded(inRow);
    alignButtonTitles(inRow);
    arrangeDividers(inRow);
    // Must come before the scroll view is laid out and the row is placed: both work with the
    // heights of the buttons.
    updateActionButtonSizes();
    layOutScrollView(inRow);
    if (inRow) putRowAtBottom();
    // Comes after layOutScrollView, which may have shortened the title. Without a colour or a
    // visible title the band has height 0.
    const bool hasBand = headerBackgroundView_->backgroundColor() && !titleLabel_->isHidden();
    headerBackgroundView_->setFrame({0, 0, bounds().width, hasBand ? titleLabel_->frame().maxY() + contentInsets().top : 0});
    // Mirroring comes last because it needs the final frames. For a subclass, just the content of
    // the scroll view is mirrored at this point, not the subclass's own subviews.
    if (!shouldLayoutForRTL) return;
    fue_relayoutSubviewsForRTL(*scrollView_);
    if (typeid(*this) == typeid(FUEDialogView)) fue_relayoutSubviewsForRTL(*this);
}

// Views are hidden but not shown again by this step. The later steps rely on the flag: a hidden
// label doesn't count for the header, nor a hidden view for the scrolled height.
void FUEDialogView::hideUnusedViews() {
    const auto used = viewsOfLines();
    for (auto& view : std::initializer_list<std::shared_ptr<UIView>>{titleBackgroundImageView_, imageView_, titleLabel_, subtitleLabel_,
                                                                     attributedTextLabel_, checkboxButton_, extraContentView_})
        if (std::find(used.begin(), used.end(), view) == used.end()) view->setHidden(true);
}

void FUEDialogView::rearrangeButtonsInViewHierarchyIfNeeded(bool inRow) {
    // Buttons in a row belong to the dialog itself and stay put at its bottom; those in a list
    // scroll with the content. The parent changes when the layout switches between the two.
    UIView& home = inRow ? static_cast<UIView&>(*this) : *scrollView_;
    const bool inSheet = actionLayoutStyle_ == FUEDialogActionLayoutStyleSheet;
    const auto inList = inSheet ? UIControlContentHorizontalAlignmentLeft : UIControlContentHorizontalAlignmentRight;
    for (auto& action : actions_) {
        // Adding a view again would bring it to the front, so a button that is already at home is
        // left alone.
        if (action.button->superviewOrNull() != &home) home.addSubview(action.button);
        action.button->setContentHorizontalAlignment(inRow ? UIControlContentHorizontalAlignmentCenter : inList);
    }
}

void FUEDialogView::alignButtonTitles(bool inRow) {
    if (actionLayoutStyle_ != FUEDialogActionLayoutStyleDialog) return;
    const NSTextAlignment inList = FUEIsRTLLayout() ? NSTextAlignmentLeft : NSTextAlignmentRight;
    for (auto& action : actions_) {
        action.button->titleLabel()->setTextAlignment(inRow ? NSTextAlignmentCenter : inList);
        auto* own = dynamic_cast<FUEDialogActionButton*>(action.button.get());
        if (own && !inRow && FUEIsRTLLayout()) own->disableRTLTextAlignmentForTitle = true;
    }
}

void FUEDialogView::arrangeDividers(bool inRow) {
    UIView& home = inRow ? static_cast<UIView&>(*this) : *scrollView_;
    const auto used = viewsOfLines();
    for (auto& action : actions_)
        for (auto& divider : {action.horizontalDivider, action.verticalDivider}) {
            if (!divider) continue;
            // A divider that has no line, such as a vertical one in a list, leaves the hierarchy.
            // One in use is added each time, which also brings it in front of its siblings.
            if (std::find(used.begin(), used.end(), divider) == used.end())
                divider->removeFromSuperview();
            else
                home.addSubview(divider);
        }
}

// Keeps each origin and replaces the size. In a dialog 288 wide, a button that wants 300 gets 256,
// and one that wants 90 keeps 90; with full-width buttons both get 288.
void FUEDialogView::updateActionButtonSizes() {
    const double available = bounds().width - (useFullWidthButtons ? 0 : 2 * roomBesideDialogButtons);
    for (auto& action : actions_) {
        const CGSize fitting = action.button->sizeThatFits({available, TextLayout::unlimited});
        const double width = useFullWidthButtons ? available : std::min(fitting.width, available);
        action.button->setFrame({action.button->frame().origin(), {width, fitting.height}});
    }
}

// A subtitle that scrolls belongs to the body, so the header then ends with the title. The label
// returned may itself be hidden, which callers have to check.
UILabel& FUEDialogView::lastLabelOfHeader() const {
    return !subtitleScrollable() && !subtitleLabel_->isHidden() ? *subtitleLabel_ : *titleLabel_;
}

double FUEDialogView::headerHeight() const {
    const UILabel& last = lastLabelOfHeader();
    if (last.isHidden()) return 0;
    // Measured from the top of the dialog, so an image above the title counts too. Below the label
    // comes the rest of the band or the usual line spacing.
    return last.frame().maxY() + (headerBackgroundView_->backgroundColor() ? contentInsets().top : dialogLineSpacing);
}

/// Its last label loses lines, all but the first if need be. The height that it has then.
double FUEDialogView::cutHeaderToHeight(double room) {
    UILabel& last = lastLabelOfHeader();
    const double line = last.font().lineHeight(), excess = headerHeight() - room;
    if (excess <= 0 || last.isHidden()) return headerHeight();
    // Rounds down to whole lines so that none is cut through. With a header of 120, room for 90
    // and a label of three lines of 20, (60 - 30) / 20 gives 1 line; the label shrinks to 20 and
    // the header to 80. As one line is always kept, the result can still exceed the room.
    const double lines = std::max(std::floor((last.frame().height - excess) / line), 1.0);
    last.setFrame({last.frame().origin(), {last.frame().width, std::ceil(lines * line)}});
    return headerHeight();
}

// Splits the height into a fixed header, the scroll view and a footer for the row. Without a row,
// and if everything fits, there is no header and the scroll view covers the whole dialog.
void FUEDialogView::layOutScrollView(bool inRow) {
    double bottom = 0;
    for (auto& view : scrollView_->subviews())
        if (!view->isHidden() && view->alpha() > 0) bottom = std::max(bottom, view->frame().maxY());
    const bool hasHeader = inRow || bottom > bounds().height;  // nothing may scroll through the title
    const double header = hasHeader ? headerHeight() : 0, footer = inRow ? dialogLineSpacing + rowHeight() : 0;
    const double leastBody = std::clamp(bottom - header, 0.0, minimumActionButtonHeight);  // or a list's buttons are out of reach
    // The height before the cut is kept in header and the one after it in top. The views in the
    // scroll view were placed below the uncut header, so they move up by header, while the scroll
    // view itself starts at top.
    const double top = hasHeader ? cutHeaderToHeight(bounds().height - footer - leastBody) : 0;

    scrollView_->setFrame({bounds().x, bounds().y + top, bounds().width, std::max(bounds().height - top - footer, 0.0)});
    for (auto& view : scrollView_->subviews())
        if (!view->isHidden()) view->setFrame(view->frame().movedBy(0, -header));
    scrollView_->setContentSize({bounds().width, std::max(bottom - header, 0.0)});
    // Touches are delayed just when there is something to scroll; otherwise buttons react at once.
    scrollView_->delaysContentTouches = scrollView_->contentSize().height > scrollView_->bounds().height;
}

/// With the room below it.
double FUEDialogView::rowHeight() const {
    // The first button stands for the whole row, so the buttons are taken to be equally high.
    return actions_.empty() ? 0 : actionsInOrder(true).front()->button->frame().height + dialogLineSpacing;
}

void FUEDialogView::putRowAtBottom() {
    // The dialog may be lower than its lines, so the row is measured from the bottom edge instead.
    // With a height of 200 and buttons of 48, rowHeight() is 56 and the buttons start at 144; the
    // horizontal divider ends there, and the vertical ones are as high as the buttons.
    const double top = bounds().maxY() - rowHeight();
    const auto place = [](UIView& view, double y, double height) { view.setFrame({view.frame().x, y, view.frame().width, height}); };
    for (auto& action : actions_) {
        place(*action.button, top, action.button->frame().height);
        if (const auto& line = action.horizontalDivider) place(*line, top - line->frame().height, line->frame().height);
        if (const auto& line = action.verticalDivider) place(*line, top, action.button->frame().height);
    }
}

}  // namespace dulm
