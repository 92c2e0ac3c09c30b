#pragma once
#include "platform/ui/image_view.h"
#include "platform/ui/label.h"

namespace dulm {

/// A dark bubble with a short message, and perhaps a picture above it. It comes in its size, and transparent: its owner makes it
/// visible. Main thread.
class JEUToastView : public UIView {
public:
    explicit JEUToastView(const std::string& message = "");
    JEUToastView(const std::string& message, std::shared_ptr<UIView> topView, double maxWidth);

    const std::shared_ptr<UIImageView> backgroundView = make<UIImageView>();
    const std::shared_ptr<UILabel> messageLabel = make<UILabel>();
    const std::shared_ptr<UIView> topView;

    CGSize intrinsicContentSize() const override;
    CGSize sizeThatFits(CGSize) const override { return intrinsicContentSize(); }
    void layoutSubviews() override;

private:
    CGSize textSize() const;
    const double maxWidth_;
};

}  // namespace dulm
