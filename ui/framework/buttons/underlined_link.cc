/*
 * Builds a link from a label and a thin line beneath it. Colours and the highlight are passed to
 * both so that they change together; the line picks its colour anew after each change, and falls
 * back to the normal one when it has no highlighted colour.
 */
#include "ui/framework/buttons/underlined_link.h"

#include "ui/framework/base/geometry.h"
#include "ui/framework/layout/constraints.h"

namespace dulm {

void JEUUnderlineView::setColor(std::optional<UIColor> color) {
    color_ = std::move(color);
    updateColorIfNecessary();
}

void JEUUnderlineView::setHighlightedColor(std::optional<UIColor> color) {
    highlightedColor_ = std::move(color);
    updateColorIfNecessary();
}

void JEUUnderlineView::setHighlighted(bool highlighted) {
    highlighted_ = highlighted;
    updateColorIfNecessary();
}

CGSize JEUUnderlineView::intrinsicContentSize() const { return {UIViewNoIntrinsicMetric, JEUOnePixel()}; }

JEUUnderlinedLink::JEUUnderlinedLink(const CGRect& frame) : UIControl(frame) {
    label->setBackgroundColor(UIColor::clearColor());
    // linkColor() dereferences the line's colour, so it has to have one from the start.
    underline->setColor(label->textColor());
    addConstrainedSubviews(*this, {label, underline});
    // The chain from top to bottom makes the link as high as the text plus the line.
    addEquations(*this,
                 {"_label.top = super.top", "_label.left = super.left", "_label.right = super.right", "_underline.top = _label.bottom",
                  "_underline.bottom = super.bottom", "_underline.left = _label.left", "_underline.right = _label.right"},
                 {{"_label", label}, {"_underline", underline}});
    setIsAccessibilityElement(true);
    setAccessibilityTraits(UIAccessibilityTraitButton);
}

void JEUUnderlinedLink::setLinkColor(const UIColor& color) {
    label->setTextColor(color);
    underline->setColor(color);
}

void JEUUnderlinedLink::setHighlightedLinkColor(const std::optional<UIColor>& color) {
    label->setHighlightedTextColor(color);
    underline->setHighlightedColor(color);
}

void JEUUnderlinedLink::setHighlighted(bool highlighted) {
    UIControl::setHighlighted(highlighted);
    label->setHighlighted(highlighted);
    underline->setHighlighted(highlighted);
}

CGSize JEUUnderlinedLink::sizeThatFits(CGSize) const {
    const CGSize text = label->intrinsicContentSize();
    // The offered size is ignored: a text of 51 by 21 with a line of 0.5 gives 51 by 21.5.
    return {text.width, text.height + JEUOnePixel()};
}

std::optional<std::string> JEUUnderlinedLink::accessibilityLabel() const {
    const auto own = UIControl::accessibilityLabel();
    // A label set on the link itself wins over the text.
    return own ? own : label->accessibilityLabel();
}

}  // namespace dulm
