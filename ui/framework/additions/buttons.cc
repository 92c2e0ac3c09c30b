/*
 * Sizes buttons to their pictures, colours those pictures from a mask for the control states, and
 * keeps a button selected for a moment after a tap. The makers go through the colour setters,
 * which tint the mask and store the result for a state. The prolonging lives in an object attached
 * to the button, which holds the timer between taps.
 */
#include "ui/framework/additions/buttons.h"

#include "platform/dispatch/run_loop.h"
#include "ui/framework/additions/images.h"
#include "ui/framework/additions/view_frame.h"

namespace dulm {

constexpr Duration prolongedSelection = 500ms;
// Only its address counts, as the key of the attachment.
static constexpr char selectionProlongerKey = 0;

void sizeToImage(UIButton& button) {
    const CGRect image({}, button.currentImage() ? button.currentImage()->size() : CGSize());
    // Negated insets make the rectangle grow: a 20 by 20 picture with image insets of 5 and
    // content insets of 10 on each side gives 30, then 50. Without a picture the insets alone make
    // up the size.
    const CGRect padded = image.insetBy(JEUEdgeInsetsNegated(button.imageEdgeInsets()));
    setFrameSize(button, padded.insetBy(JEUEdgeInsetsNegated(button.contentEdgeInsets())).size());
}

std::shared_ptr<UIButton> buttonWithMask(const UIImage& mask, const UIColor& color) {
    const auto button = make<UIButton>(CGRect({}, mask.size()));
    setColor(*button, color, mask);
    return button;
}

std::shared_ptr<UIButton> buttonWithMask(const UIImage& mask, const UIColor& color, const UIColor& selectedAndHighlightedColor) {
    const auto button = buttonWithMask(mask, color);
    setSelectedAndHighlightedColor(*button, selectedAndHighlightedColor, mask);
    return button;
}

std::shared_ptr<UIButton> buttonWithMask(const UIImage& mask, const UIColor& color, const UIColor& selectedColor,
                                         const UIColor& highlightedColor) {
    const auto button = buttonWithMask(mask, color);
    setSelectedColor(*button, selectedColor, mask);
    setHighlightedColor(*button, highlightedColor, mask);
    return button;
}

void setColor(UIButton& button, const UIColor& color, const UIImage& mask) {
    button.setImage(imageWithColor(mask, color), UIControlStateNormal);
}

void setSelectedColor(UIButton& button, const UIColor& color, const UIImage& mask) {
    button.setImage(imageWithColor(mask, color), UIControlStateSelected);
}

void setHighlightedColor(UIButton& button, const UIColor& color, const UIImage& mask) {
    button.setImage(imageWithColor(mask, color), UIControlStateHighlighted);
}

void setSelectedAndHighlightedColor(UIButton& button, const UIColor& color, const UIImage& mask) {
    setSelectedAndHighlightedImage(button, imageWithColor(mask, color));
}

void setSelectedAndHighlightedTitleColor(UIButton& button, const std::optional<UIColor>& color) {
    // Selected and highlighted together is a state of its own in UIKit, which falls back to the
    // normal look unless it is set too.
    for (const unsigned state : JEUSelectedAndHighlightedStates) button.setTitleColor(color, state);
}

void setSelectedAndHighlightedImage(UIButton& button, const std::shared_ptr<UIImage>& image) {
    for (const unsigned state : JEUSelectedAndHighlightedStates) button.setImage(image, state);
}

void setSelectedAndHighlightedBackgroundImage(UIButton& button, const std::shared_ptr<UIImage>& image) {
    for (const unsigned state : JEUSelectedAndHighlightedStates) button.setBackgroundImage(image, state);
}

namespace {
struct SelectionProlonger : NSObject {
    void prolongSelectedState(UIButton& button) {
        button.setSelected(true);
        // After taps at 0 and 300 ms the first timer would end the selection at 500; with that one
        // stopped it lasts until 800.
        if (clearing) clearing->invalidate();
        clearing = RunLoop::current().after(prolongedSelection, weakly(&button, [&button] { button.setSelected(false); }));
    }
    std::shared_ptr<Timer> clearing;
};
}  // namespace

void setShouldProlongSelectedState(UIButton& button, bool should) {
    // The same object comes back for each call on a button, so the action removed matches the one
    // added. A timer already running is left alone and still ends the selection.
    const auto prolonger = button.attachment(&selectionProlongerKey, [] { return make<SelectionProlonger>(); });
    const UIAction action(static_cast<SelectionProlonger*>(prolonger.get()), &SelectionProlonger::prolongSelectedState);
    if (should)
        button.addTarget(action, UIControlEventTouchUpInside);
    else
        button.removeTarget(action, UIControlEventTouchUpInside);
}

}  // namespace dulm
