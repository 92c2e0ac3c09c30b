#pragma once
#include "platform/ui/button.h"

namespace dulm {

enum FUESidebarAppearance : unsigned { FUESidebarAppearanceDark, FUESidebarAppearanceAttic };

/// The title of a sidebar, above a line or over a picture.
class FUESidebarHeaderView : public UIView {
public:
    explicit FUESidebarHeaderView(const CGRect& frame = {}, FUESidebarAppearance appearance = FUESidebarAppearanceDark);
    std::string text() const { return titleLabel_->text(); }
    void setText(const std::string& text) { titleLabel_->setText(text); }
    void setHeaderBackgroundImage(const std::shared_ptr<UIImage>& image);  // on a light one
    bool borderlessHeader() const { return dividerView_->isHidden(); }
    void setBorderlessHeader(bool borderless) { dividerView_->setHidden(borderless); }

private:
    const std::shared_ptr<UIImageView> backgroundView_ = make<UIImageView>();
    const std::shared_ptr<UILabel> titleLabel_ = make<UILabel>();
    const std::shared_ptr<UIView> dividerView_ = make<UIView>();
};

/// The foot of a dark sidebar.
class FUESidebarFooterView : public UIView {
public:
    explicit FUESidebarFooterView(const CGRect& frame = {});
    const std::shared_ptr<UIButton>& settingsButton() const { return settingsButton_; }

private:
    const std::shared_ptr<UIButton> settingsButton_ = make<UIButton>();
};

}  // namespace dulm
