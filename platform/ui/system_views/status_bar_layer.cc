/*
 * Places and paints a status bar: signal bars, the device's name and a battery, in one ink chosen
 * by the style.
 */
#include "platform/ui/system_views/status_bar_layer.h"

#include "platform/system/device.h"

namespace dulm {

void StatusBarLayer::show(const CGRect& place, UIStatusBarStyle style) {
    // Comes before the early return, as the style can change while the place stays the same.
    if (std::exchange(style_, style) != style) setNeedsDisplay();
    if (place == frame()) return;
    CATransaction::begin();
    // Otherwise the layer would slide to its new place, since layers animate such changes by
    // themselves.
    CATransaction::setDisableActions(true);
    setFrame(place);
    CATransaction::commit();
}

void StatusBarLayer::drawInContext(CGContext& context) {
    const UIColor ink = style_ == UIStatusBarStyleLightContent ? UIColor::whiteColor() : UIColor::blackColor();
    // The bars share their foot at 15: the first is 4 high from 11, the last 10 high from 5.
    for (double bar = 0; bar < 4; ++bar) context.fill(CGRect(8 + 4.5 * bar, 11 - 2 * bar, 3, 4 + 2 * bar), ink);

    const NSParagraphStyle centred{.alignment = NSTextAlignmentCenter};
    const TextAttributes look{.font = UIFont::boldSystemFontOfSize(12), .foregroundColor = ink, .paragraphStyle = centred};
    context.drawText(NSAttributedString(UIDevice::current().name, look), bounds().insetBy({3, 40, 0, 40}), 1);

    const CGRect battery(bounds().width - 32, 5.5, 22, 9);
    context.stroke(UIBezierPath::bezierPathWithRoundedRect(battery, 2), ink);
    context.fill(battery.insetBy({1.5, 1.5, 1.5, 1.5}), ink);
    context.fill(CGRect(battery.maxX() + 1, 8.5, 1.5, 3), ink);
}

}  // namespace dulm
