/*
 * Builds a bubble whose size follows from its text and an optional view above it. The constructor
 * fills the label before it measures, since textSize() reads the text and the font back from the
 * label. intrinsicContentSize() and layoutSubviews() use the same text size and metrics, so the
 * frames fit the size that the constructor sets. A bubble starts with alpha 0, and its owner must
 * raise that.
 */
#include "ui/framework/messages/toast_view.h"

#include "foundation/drawing/text_size.h"
#include "ui/framework/additions/view_frame.h"
#include "ui/framework/base/colors.h"
#include "ui/framework/base/font_provider.h"
#include "ui/framework/base/pictures.h"

namespace dulm {

namespace {
struct ToastMetrics {
    double fontSize, verticalMargin, horizontalMargin, gap, capInset, maxTextWidth;
};
}  // namespace

static ToastMetrics toastMetrics() {
    // Fields in order: on a phone font 14, margins 17 and 30, gap 24, cap 20, and text at most 230
    // wide.
    return DeviceIsTablet() ? ToastMetrics{20, 13, 60, 52, 40, 450} : ToastMetrics{14, 17, 30, 24, 20, 230};
}

JEUToastView::JEUToastView(const std::string& message) : JEUToastView(message, nullptr, toastMetrics().maxTextWidth) {}

JEUToastView::JEUToastView(const std::string& message, std::shared_ptr<UIView> top, double maxWidth)
    : topView(std::move(top)), maxWidth_(maxWidth) {
    const double cap = toastMetrics().capInset;
    // The caps keep the picture's edges unstretched at any bubble size. Without the picture the
    // bubble has no background image, but the text is still laid out.
    if (const auto image = searchImage("tip-bg.png")) backgroundView->setImage(image->resizableImageWithCapInsets({cap, cap, cap, cap}));
    UIView::addSubview(backgroundView);

    if (topView) {
        topView->setBackgroundColor(UIColor::clearColor());
        UIView::addSubview(topView);
    }

    messageLabel->setBackgroundColor(UIColor::clearColor());
    messageLabel->setTextColor(UIColor::whiteColor());
    messageLabel->setShadowColor(jeu_blackColorWithAlpha(0.6));
    messageLabel->setShadowOffset({0, 1});
    messageLabel->setFont(JEUFontProvider::boldSearchFontOfSize(toastMetrics().fontSize));
    messageLabel->setTextAlignment(NSTextAlignmentCenter);
    // Zero means as many lines as the text needs.
    messageLabel->setNumberOfLines(0);
    messageLabel->setText(message);
    UIView::addSubview(messageLabel);

    UIView::setFrame({{}, JEUToastView::intrinsicContentSize()});
    // Places the parts at once, so that their frames can be read before any layout pass.
    JEUToastView::layoutSubviews();
    UIView::setAlpha(0);
}

CGSize JEUToastView::textSize() const { return jeu_sizeWithFont(messageLabel->text(), messageLabel->font(), maxWidth_, 0); }

CGSize JEUToastView::intrinsicContentSize() const {
    const ToastMetrics metrics = toastMetrics();
    CGSize content = textSize();
    // A 40 by 40 picture on a phone adds 40 + 24 to the height of the text. The wider of the two
    // sets the width.
    if (topView) content = {std::max(content.width, frameWidth(*topView)), content.height + frameHeight(*topView) + metrics.gap};
    return {content.width + 2 * metrics.horizontalMargin, content.height + 2 * metrics.verticalMargin};
}

void JEUToastView::layoutSubviews() {
    const double margin = toastMetrics().verticalMargin;
    // The free space is rounded before it is halved, so an offset is a multiple of half a point:
    // 290 - 201 leaves 89, and 44.5 on the left.
    const auto leftFor = [&](double width) { return std::round(bounds().width - width) / 2; };
    const CGSize text = textSize();
    // Under a picture the text is measured up from the bottom margin, while the picture hangs from
    // the top one. The gap is what remains between them.
    const double textTop = topView ? bounds().height - margin - text.height : (bounds().height - text.height) / 2;
    backgroundView->setFrame(bounds());
    messageLabel->setFrame({{leftFor(text.width), textTop}, text});
    if (topView) setFrameOrigin(*topView, {leftFor(frameWidth(*topView)), margin});
}

}  // namespace dulm
