/*
 * Styles the rows of the feedback screens, sends a custom row's action, and lays out a row with a
 * picture below its text. The height asked for in advance and the later layout both rest on
 * measureTextBlock and scaleFactorForImage, which keeps the space reserved equal to the space
 * used.
 */
#include "feedback/screens/rows.h"

#include "ui/kit/core/view_additions.h"

namespace dulm {

constexpr double rowSidePadding = 16;
constexpr double rowVerticalPadding = 20;  // to the top of the capitals, and from the last baseline

void FBKStyleContentObject(FUETextContentViewObject& object, const FBKResources::RowLooks& looks, const std::shared_ptr<UIImage>& image) {
    // Padding is measured from the letters, not the line box. With ascender 15 and capital height
    // 11 the top becomes 20 - 4 = 16; a descender is negative, so -3 gives a bottom of 17.
    object.setPadding({.top = rowVerticalPadding - (looks.textFont.ascender() - looks.textFont.capHeight()),
                       .left = rowSidePadding,
                       .bottom = rowVerticalPadding + looks.detailTextFont.descender(),
                       .right = rowSidePadding});
    // The margin fills what padding and picture leave of the indent: a picture 24 wide gets 72 -
    // (16 + 24) = 32.
    if (image) object.imageMargin = feedbackTextIndent - (rowSidePadding + image->size().width);
    object.numberOfTextLines = object.numberOfDetailTextLines = 0;
    object.shouldLayoutForRTL = true;
    object.textFont = looks.textFont;
    object.textColor = looks.textColor;
    object.detailTextFont = looks.detailTextFont;
    object.detailTextColor = looks.detailTextColor;
}

void FBKCustomActionContentViewObject::sendActionSoon() const {
    // The block owns a strong reference to the target until the action has run. It also copies the
    // action and its context, so it does not depend on the row, which may be gone by then.
    if (const auto alive = target.lock(); alive && action)
        mainQueue()->async([alive, action = action, context = actionContext] { action(context); });
}

// The screenshot

double FBKScreenshotContentView::scaleFactorForImage(const std::shared_ptr<UIImage>& image, double width) {
    // Shrinks but does not enlarge: at a width of 300 a picture 600 wide gets 0.5, one 200 wide
    // gets 1. No picture also gives 1.
    return image && image->size().width > width ? width / image->size().width : 1;
}

FBKScreenshotContentView::TextBlock FBKScreenshotContentView::measureTextBlock(const NSObject& object, double width) const {
    const double text = heightOfString(textFromObject(object), textRulesFromObject(object), width);
    const double detail = heightOfString(detailTextFromObject(object), detailTextRulesFromObject(object), width);
    if (text == 0 && detail == 0) return {0, 0};
    // Text and detail share one block, so the taller sets the height and its font the gap; on a
    // tie it is the text's font. With both empty the gap is dropped as well.
    return {std::max(text, detail), gapBelowText(text >= detail ? textFontFromObject(object) : detailTextFontFromObject(object))};
}

double FBKScreenshotContentView::textHeightForObject(const NSObject& object, double width) const {
    const auto image = imageFromObject(object);
    if (!image) return FUETextContentView::textHeightForObject(object, width);
    const TextBlock text = measureTextBlock(object, width);
    // With text 20 high, a gap of 9 and a picture of 600 by 800 at width 300, this gives 20 + 9 +
    // 400 = 429.
    return text.height + text.gap + image->size().height * scaleFactorForImage(image, width);
}

CGRect FBKScreenshotContentView::boundsForText() const {
    CGRect area = FUETextContentView::boundsForText();
    // Cut down to the text block, as the area would otherwise take in the space meant for the
    // picture.
    if (imageView()->image()) area.height = measureTextBlock(shownObject(), area.width).height;
    return area;
}

void FBKScreenshotContentView::layoutSubviews() {
    FUETextContentView::layoutSubviews();
    if (const auto image = imageView()->image()) {
        const CGRect text = boundsForText();
        const double top = text.y + text.height + measureTextBlock(shownObject(), text.width).gap;
        const double scale = scaleFactorForImage(image, text.width);
        imageView()->setContentMode(UIViewContentModeScaleAspectFit);
        imageView()->setFrame({text.x, top, image->size().width * scale, image->size().height * scale});
    }
    // Comes last, because mirroring needs the picture's final frame.
    if (fue_shouldRelayoutSubviewsForRTL()) fue_relayoutSubviewsForRTL(*this);
}

}  // namespace dulm
