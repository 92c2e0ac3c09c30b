#pragma once
#include "platform/ui/control.h"
#include "platform/ui/label.h"

namespace dulm {

/// A line of one pixel, with a second colour for while it is highlighted. Main thread.
class JEUUnderlineView : public UIView {
public:
    using UIView::UIView;

    const std::optional<UIColor>& color() const { return color_; }
    void setColor(std::optional<UIColor> color);
    const std::optional<UIColor>& highlightedColor() const { return highlightedColor_; }
    void setHighlightedColor(std::optional<UIColor> color);
    bool isHighlighted() const { return highlighted_; }
    void setHighlighted(bool highlighted);
    CGSize intrinsicContentSize() const override;

private:
    void updateColorIfNecessary() { setBackgroundColor(highlighted_ && highlightedColor_ ? highlightedColor_ : color_); }
    std::optional<UIColor> color_, highlightedColor_;
    bool highlighted_ = false;
};

/// An underlined text that can be tapped; the text is that of its label.
class JEUUnderlinedLink : public UIControl {
public:
    explicit JEUUnderlinedLink(const CGRect& frame = {});
    const std::shared_ptr<UILabel> label = make<UILabel>();
    const std::shared_ptr<JEUUnderlineView> underline = make<JEUUnderlineView>();

    const UIColor& linkColor() const { return *underline->color(); }
    void setLinkColor(const UIColor& color);
    const std::optional<UIColor>& highlightedLinkColor() const { return underline->highlightedColor(); }
    void setHighlightedLinkColor(const std::optional<UIColor>& color);

    void setHighlighted(bool highlighted) override;
    CGSize sizeThatFits(CGSize) const override;
    std::optional<std::string> accessibilityLabel() const override;
};

}  // namespace dulm
