#pragma once
#include "phone_sources/app_preferences.h"
#include "ui/kit/core/button.h"
#include "ui/kit/rows/text_row.h"

namespace dulm {

/// A blocked application with the reason, and while it may be, with a button that unblocks it. Main thread.
class BXEUnblockAppContentViewObject : public FUETextContentViewObject {
public:
    using Unblock = std::function<void(BXRAppPreferences& app)>;
    BXEUnblockAppContentViewObject(std::shared_ptr<BXRAppPreferences> app, bool canBlock, Unblock unblock);
    ContentViewClass contentViewClass() const override;

    const std::shared_ptr<BXRAppPreferences> appPreferences;
    const bool canBlock;  // shows the button
    const Unblock unblock;
};

class BXEUnblockAppContentView : public FUETextContentView {
public:
    using FUETextContentView::FUETextContentView;
    const std::shared_ptr<BWLButton>& unblockButton() const { return unblockButton_; }
    void updateViewWithObject(const std::shared_ptr<NSObject>& object) override;
    CGRect boundsForText() const override;
    void layoutSubviews() override;
    bool isAccessibilityElement() const override { return unblockButton_->isHidden(); }  // else its labels and its button are

protected:
    void didMake() override;

private:
    void unblockApp();
    const std::shared_ptr<BWLButton> unblockButton_ = BWLButton::raisedButton(BWLColorGroup::quembaRedColors());
};

}  // namespace dulm
