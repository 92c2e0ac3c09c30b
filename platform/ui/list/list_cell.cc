/*
 * Shows a list cell as selected or highlighted, with its content above up to two background views.
 * Both setters store their flag and leave the rest to showSelection, which compares the wanted
 * look with lit_ and, if it differs, passes it on to the content and fades the selected
 * background.
 */
#include "platform/ui/list/list_cell.h"

#include "platform/ui/image_view.h"
#include "platform/ui/label.h"

namespace dulm {

constexpr double selectionFadeDuration = 0.3;

UIListCell::UIListCell(const CGRect& frame, std::shared_ptr<CALayer> layer)
    : UICollectionReusableView(frame, std::move(layer)), contentView_(make<UIView>(bounds())) {
    contentView_->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleHeight;
    addSubview(contentView_);
}

// place is the member to be replaced. Null just clears it, and the same view again changes
// nothing.
void UIListCell::replaceBackground(std::shared_ptr<UIView>& place, std::shared_ptr<UIView> view, size_t index) {
    if (place == view) return;
    if (place && place->superviewOrNull() == this) place->removeFromSuperview();  // else another cell has it now
    place = std::move(view);
    if (!place) return;
    place->setFrame(bounds());
    place->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleHeight;
    insertSubview(place, index);
}

void UIListCell::setBackgroundView(std::shared_ptr<UIView> view) { replaceBackground(backgroundView_, std::move(view), 0); }

void UIListCell::setSelectedBackgroundView(std::shared_ptr<UIView> view) {
    // Set before the view goes in, so that it appears in the current state without a fade.
    if (view) view->setAlpha(lit_ ? 1 : 0);
    // Above the plain background if there is one, and in either case below the content.
    replaceBackground(selectedBackgroundView_, std::move(view), backgroundView_ ? 1 : 0);
}

void UIListCell::setSelected(bool selected, bool animated) {
    selected_ = selected;
    showSelection(animated);
}

void UIListCell::setHighlighted(bool highlighted, bool animated) {
    highlighted_ = highlighted;
    showSelection(animated);
}

// Goes through all levels, so labels and pictures nested in other views light up too.
static void highlightContent(UIView& view, bool lit) {
    if (auto* label = dynamic_cast<UILabel*>(&view)) label->setHighlighted(lit);
    if (auto* picture = dynamic_cast<UIImageView*>(&view)) picture->setHighlighted(lit);
    for (auto& subview : view.subviews()) highlightContent(*subview, lit);
}

void UIListCell::showSelection(bool animated) {
    // exchange hands back the old lit_ while storing the new one; an equal look ends here, without
    // a second fade.
    if (std::exchange(lit_, looksSelected()) == looksSelected()) return;
    highlightContent(*contentView_, lit_);
    if (!selectedBackgroundView_) return;
    animateWithDuration(animated ? selectionFadeDuration : 0, 0, UIViewAnimationOptionAllowUserInteraction,
                        [&] { selectedBackgroundView_->setAlpha(lit_ ? 1 : 0); });
}

void UIListCell::prepareForReuse() {
    // Through the setters, so that the lit content and background go back along with the flags.
    if (highlighted_) setHighlighted(false);
    if (selected_) setSelected(false);
}

uint64_t UIListCell::accessibilityTraits() const {
    // Highlighting alone isn't reported as selected.
    return UIView::accessibilityTraits() | (selected_ ? UIAccessibilityTraitSelected : UIAccessibilityTraitNone);
}

}  // namespace dulm
