#pragma once
#include "platform/ui/gesture_recognizer.h"
#include "platform/ui/label.h"

namespace dulm {

/// A text above or below the rows of a group, which wraps and is as high as it needs. Main thread.
class JEUSettingsLabelView : public UIView {
public:
    JEUSettingsLabelView(const std::string& text, double width, double horizontalPadding = 8, double topPadding = 4,
                         NSTextAlignment alignment = NSTextAlignmentNatural);
    const std::shared_ptr<UILabel>& textLabel() const { return textLabel_; }

    /// A long press then offers to copy the text.
    bool isCopyingEnabled() const { return longPressGestureRecognizer_ != nullptr; }
    void setCopyingEnabled(bool enabled);

    CGSize sizeThatFits(CGSize size) const override;
    void layoutSubviews() override;
    bool canBecomeFirstResponder() const override { return isCopyingEnabled(); }
    bool canPerformAction(UIEditAction action) const override { return isCopyingEnabled() && action == UIEditAction::Copy; }
    void copy(NSObject* sender) override;

protected:
    void didMake() override;

private:
    CGRect frameOfLabel(double width) const;
    void onLongTap(UIGestureRecognizer& recognizer);

    const double horizontalPadding_, topPadding_;
    const std::shared_ptr<UILabel> textLabel_ = make<UILabel>();
    std::shared_ptr<UILongPressGestureRecognizer> longPressGestureRecognizer_;
};

}  // namespace dulm
