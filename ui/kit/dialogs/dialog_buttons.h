#pragma once
#include "ui/kit/core/button.h"
#include "ui/kit/core/multi_line_view.h"

namespace dulm {

/// The flat button that a dialog makes for an action. A title that may take several lines stands to the right of the icon. Main thread.
class FUEDialogActionButton : public BWLButton, public FUEMultiLineButtonImplementsSizeThatFits {
public:
    FUEDialogActionButton();

    double minimumContentHeight = 0, minimumWidth = 0;
    bool disableRTLTextAlignmentForTitle = false;

    CGSize sizeThatFits(CGSize size) const override;
    void layoutSubviews() override;

private:
    struct Places {
        CGSize whole;
        CGRect image, title;
    };
    double minimumHeight() const { return minimumContentHeight + contentEdgeInsets().top + contentEdgeInsets().bottom; }
    Places placesForWrappingTitle(double width) const;
};

/// A box with a text beside it; checked while it is selected. Main thread.
class FUECheckboxButton : public UIButton {
public:
    using UIButton::UIButton;
    CGSize sizeThatFits(CGSize size) const override;
    void layoutSubviews() override;
};

}  // namespace dulm
