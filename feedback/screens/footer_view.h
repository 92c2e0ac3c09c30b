#pragma once
#include "ui/kit/controls/collection_view_controller.h"
#include "ui/kit/core/button.h"

namespace dulm {

/// A white bar with up to two buttons at its right end. A button shows once it has a title. Main thread.
class FBKDoubleButtonFooterView : public UIView {
public:
    static constexpr double height = 52.5;
    FBKDoubleButtonFooterView();

    void setLeftButtonTitle(const std::string& title, BWLColorGroupRef colorGroup, UIAction action);
    void setRightButtonTitle(const std::string& title, BWLColorGroupRef colorGroup, UIAction action);
    const std::shared_ptr<BWLButton> leftButton = BWLButton::flatButton(), rightButton = BWLButton::flatButton();

    /// At the bottom of the controller's view, where the collection then leaves room for it.
    void layoutInCollectionViewController(BWLCollectionViewController& controller);
    double layoutBottomOffset = 0;

    CGSize sizeThatFits(CGSize size) const override { return {size.width, height}; }
    void layoutSubviews() override;

private:
    void setUpButton(BWLButton& button, const std::string& title, BWLColorGroupRef colorGroup, UIAction action);
    const std::shared_ptr<UIView> topBorderView_ = make<UIView>();
};

}  // namespace dulm
