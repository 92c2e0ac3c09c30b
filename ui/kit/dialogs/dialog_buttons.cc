/*
 * Measures and lays out two kinds of dialog button whose titles may run over several lines. For
 * the action button, sizing and layout share one calculation, so the size it asks for and the
 * frames it sets later agree for the same width. A title limited to one line is left to the base
 * class, and its size is only raised to the minimums. In both classes the frames are first set as
 * the base class does it and adapted to right-to-left reading last.
 */
#include "ui/kit/dialogs/dialog_buttons.h"

#include "ui/kit/core/kit_functions.h"
#include "ui/kit/core/view_additions.h"

namespace dulm {

FUEDialogActionButton::FUEDialogActionButton() {
    shouldRaiseOnTouch = false;
    setBackgroundColor(std::nullopt);
}

static CGRect blockAround(CGSize size, const UIEdgeInsets& insets, CGPoint origin) {
    return {origin, {size.width + insets.left + insets.right, size.height + insets.top + insets.bottom}};
}

FUEDialogActionButton::Places FUEDialogActionButton::placesForWrappingTitle(double width) const {
    // The height is 0 because only the origin and the width of this rectangle are used.
    const CGRect content = contentRectForBounds({0, 0, width, 0});
    const CGSize image = currentImage() ? currentImage()->size() : CGSize();
    const CGRect imageBlock = blockAround(image, imageEdgeInsets(), content.origin());
    // The left inset counts twice: that puts titles on the column on which those of lists stand.
    const CGRect titleArea = currentImage() ? content.insetBy({0, imageBlock.maxX(), 0, 0}) : content;
    // With content insets of 16, an icon 24 wide with 16 to its right and no title insets, the
    // icon's block ends at 56 and the title starts at 16 + 56 = 72. At a width of 300 that leaves
    // 268 - 56 = 212 for the title.
    const CGSize title = titleLabel()->sizeThatFits({titleArea.insetBy(titleEdgeInsets()).width, TextLayout::unlimited});
    const CGRect titleBlock = blockAround(title, titleEdgeInsets(), titleArea.origin());
    const CGRect all = blockAround(imageBlock.unionWith(titleBlock).size(), contentEdgeInsets(), {});

    const double height = std::max(minimumHeight(), all.height);
    // Rounded down to a whole point: a title 17 high in a button of 48 stands at 15, not 15.5.
    const auto atMiddleHeight = [&](double x, CGSize size) { return CGRect({x, std::floor((height - size.height) / 2)}, size); };
    return {{std::max(minimumWidth, all.width), height},
            atMiddleHeight(content.x + imageEdgeInsets().left, image),
            atMiddleHeight(titleArea.x + titleEdgeInsets().left, title)};
}

CGSize FUEDialogActionButton::sizeThatFits(CGSize size) const {
    if (titleLabel()->numberOfLines() != 1) return placesForWrappingTitle(size.width).whole;
    const CGSize own = BWLButton::sizeThatFits(size);
    return {std::max(own.width, minimumWidth), std::max(own.height, minimumHeight())};
}

void FUEDialogActionButton::layoutSubviews() {
    BWLButton::layoutSubviews();
    if (titleLabel()->numberOfLines() != 1) {
        const Places places = placesForWrappingTitle(bounds().width);
        imageView()->setFrame(places.image);
        titleLabel()->setFrame(places.title);
    }
    // Mirroring must come last, since the steps above set unmirrored frames. The test is for the
    // exact class, so a subclass gets no mirroring here.
    if (!FUEIsRTLLayout() || typeid(*this) != typeid(FUEDialogActionButton)) return;
    imageView()->setFrame(FUERectFlippedForRTL(bounds(), imageView()->frame()));
    titleLabel()->setFrame(FUERectFlippedForRTL(bounds(), titleLabel()->frame()));
    if (!disableRTLTextAlignmentForTitle) FUEFlipTextAlignmentForRTL(*titleLabel());
}

CGSize FUECheckboxButton::sizeThatFits(CGSize size) const {
    const UILabel& title = *titleLabel();
    const bool wraps = title.lineBreakMode() == NSLineBreakByWordWrapping || title.lineBreakMode() == NSLineBreakByCharWrapping;
    // A limited number of lines or a truncating mode goes to UIButton; only an unlimited, wrapping
    // title is measured as text.
    if (title.numberOfLines() != 0 || !wraps) return UIButton::sizeThatFits(size);
    return FUETextSizeWithFont(title.text(), title.font(), title.lineBreakMode(), {size.width, TextLayout::unlimited});
}

void FUECheckboxButton::layoutSubviews() {
    UIButton::layoutSubviews();
    if (typeid(*this) == typeid(FUECheckboxButton)) fue_relayoutSubviewsForRTL(*this);
}

}  // namespace dulm
