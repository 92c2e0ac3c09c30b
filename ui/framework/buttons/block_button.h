#pragma once
#include "ui/kit/core/button.h"

namespace dulm {

/// One of the kit's buttons that runs a block when it is tapped. Main thread.
class BXRButton : public BWLButton {
public:
    using BWLButton::BWLButton;
    static std::shared_ptr<BXRButton> flatButton();

    const Job& tapEventBlock() const { return tapEventBlock_; }
    void setTapEventBlock(Job block) { tapEventBlock_ = std::move(block); }

protected:
    void didMake() override;

private:
    void didTapButton();
    Job tapEventBlock_;
};

/// Two flat buttons of equal width, side by side. It is placed by constraints; the titles are white until they are given a colour.
class BXRButtonBarView : public UIView {
public:
    BXRButtonBarView();
    const std::shared_ptr<BXRButton> leftButton = BXRButton::flatButton(), rightButton = BXRButton::flatButton();
};

}  // namespace dulm
