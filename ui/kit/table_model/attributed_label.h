#pragma once
#include "platform/ui/label.h"
#include "platform/ui/text/text_geometry.h"

namespace dulm {

class AttributedLabel;

class AttributedLabelDelegate {
public:
    virtual ~AttributedLabelDelegate() = default;
    virtual void attributedLabelDidSelectLink(AttributedLabel&, const std::string& /*url*/) {}
    /// After a long press: whether the label may offer to copy the link.
    virtual bool attributedLabelShouldPresentActionSheet(AttributedLabel&, const std::string& /*url*/) { return true; }
};

/// A label whose links can be tapped: those of its attributed text, and those added to it, which go with the text. It takes only the
/// touches that come down on a link. Its text begins at the top. Main thread.
class AttributedLabel : public UILabel {
public:
    explicit AttributedLabel(const CGRect& frame = {});

    std::weak_ptr<AttributedLabelDelegate> delegate;
    void addLink(const std::string& url, NSRange range);  // bytes; a range that wasn't found is ignored
    void removeAllExplicitLinks();
    const UIColor& linkColor() const { return linkColor_; }
    void setLinkColor(const UIColor& color);
    std::vector<CGRect> rectsOfRange(NSRange range) const { return geometry().rectsOfRange(range); }

    void setText(const std::string& text) override;
    void setAttributedText(const NSAttributedString& text) override;
    void drawTextInRect(CGContext& context, const CGRect& rect) override;
    bool pointInside(CGPoint point, const UIEvent*) const override { return geometry().linkNear(point).has_value(); }
    void touchesBegan(const UITouches& touches, const UIEvent& event) override;
    void touchesMoved(const UITouches& touches, const UIEvent& event) override;
    void touchesEnded(const UITouches& touches, const UIEvent& event) override;
    void touchesCancelled(const UITouches&, const UIEvent&) override { letGo(); }
    bool gestureRecognizerShouldBegin(UIGestureRecognizer& recognizer) override;
    bool canBecomeFirstResponder() const override { return !offered_.empty(); }
    bool canPerformAction(UIEditAction action) const override { return action == UIEditAction::Copy; }
    void copy(NSObject* sender) override;

private:
    NSAttributedString textWithLinks() const;
    TextGeometry geometry() const { return {textWithLinks(), bounds().width, true, numberOfLines()}; }
    std::optional<TextGeometry::Link> letGo();
    void offerActions();

    std::vector<TextGeometry::Link> links_;
    UIColor linkColor_ = tintColor();
    std::optional<TextGeometry::Link> touched_;
    std::shared_ptr<Timer> longPress_;
    std::string offered_;  // the address that the menu is about
};

/// In whole points; 0 lines: as many as it takes.
CGSize sizeOfAttributedString(const NSAttributedString& text, double width, size_t numberOfLines);

}  // namespace dulm
