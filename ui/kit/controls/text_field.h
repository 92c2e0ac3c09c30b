#pragma once
#include "platform/ui/text_field.h"
#include "ui/kit/core/color_group.h"

namespace dulm {

/// The line under a text that can be edited: faint, and in its group's colour while the text is being edited.
class FUEUnderlineView : public UIView {
public:
    static constexpr double distanceFromText = 8;
    FUEUnderlineView() { setUserInteractionEnabled(false); }
    /// The frame is that of the text.
    void showUnder(const CGRect& text, bool editing, const BWLColorGroup& group);
};

/// A text field in the kit's looks. Main thread.
class FUETextField : public UITextField {
public:
    explicit FUETextField(const CGRect& frame = {});

    const BWLColorGroupRef& colorGroup() const { return colorGroup_; }
    void setColorGroup(BWLColorGroupRef group);  // of the caret and the line; null: blue
    const std::shared_ptr<FUEUnderlineView>& underlineView() const { return underline_; }

    bool becomeFirstResponder() override;
    bool resignFirstResponder() override;
    CGSize sizeThatFits(CGSize size) const override;
    void layoutSubviews() override;

private:
    BWLColorGroupRef colorGroup_;
    const std::shared_ptr<FUEUnderlineView> underline_ = make<FUEUnderlineView>();
};

}  // namespace dulm
