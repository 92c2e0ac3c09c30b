#pragma once
#include "platform/ui/control.h"
#include "ui/kit/core/button.h"
#include "ui/kit/side_view/model.h"

namespace dulm {

/// The round picture of an account, which can be tapped. Black without a picture.
class FUESideViewAvatarView : public UIControl {
public:
    explicit FUESideViewAvatarView(const CGRect& frame = {}, FUESideViewProfileRef profile = nullptr);
    const FUESideViewProfileRef profile;
    const std::shared_ptr<UIImage>& avatarImage() const { return layer()->contents(); }
    void setAvatarImage(const std::shared_ptr<UIImage>& image, bool animated = true);
    void layoutSubviews() override;
};

/// Points down; selected it turns over, and comes back. It can't be tapped meanwhile.
class FUESideViewChevronButton : public BWLButton {
public:
    FUESideViewChevronButton();
    void setSelected(bool selected) override;
    UIEdgeInsets defaultContentEdgeInsets() const override { return {}; }
};

}  // namespace dulm
