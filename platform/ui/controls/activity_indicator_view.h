#pragma once
#include "platform/ui/view.h"

namespace dulm {

enum UIActivityIndicatorViewStyle {
    UIActivityIndicatorViewStyleWhiteLarge,
    UIActivityIndicatorViewStyleWhite,
    UIActivityIndicatorViewStyleGray
};

/// The system's spinner: a wheel of spokes in the middle of the view, hidden while it stands still.
class UIActivityIndicatorView : public UIView {
public:
    explicit UIActivityIndicatorView(UIActivityIndicatorViewStyle style = UIActivityIndicatorViewStyleWhite);

    void startAnimating();
    void stopAnimating();
    bool isAnimating() const { return wheel_->layer()->animationForKey("spin") != nullptr; }
    void setColor(const UIColor& color);

    void layoutSubviews() override { wheel_->setCenter(bounds().center()); }
    CGSize sizeThatFits(CGSize) const override { return wheel_->bounds().size(); }
    CGSize intrinsicContentSize() const override { return sizeThatFits({}); }

private:
    const std::shared_ptr<UIView> wheel_;
};

}  // namespace dulm
