#pragma once
#include "platform/ui/collection/flow_layout.h"
#include "ui/kit/core/ink_touch_controller.h"
#include "ui/kit/side_view/carousel/carousel_view.h"

namespace dulm {

enum FUESideViewAppearDirection {
    FUESideViewAppearDirectionNone,
    FUESideViewAppearDirectionFromAbove,
    FUESideViewAppearDirectionFromBelow
};

/// Rows below each other. While it has a direction, new ones slide in from there, the lower ones from further away.
class FUESideViewFlowLayout : public UICollectionViewFlowLayout {
public:
    FUESideViewFlowLayout();
    FUESideViewAppearDirection appearDirection = FUESideViewAppearDirectionNone;
    std::optional<Attributes> initialLayoutAttributesForAppearingElement(const Attributes& final) override;
};

/// The button by which somebody without an account gets one.
class FUESideViewSignInButton : public BWLButton {
public:
    explicit FUESideViewSignInButton(BWLColorGroupRef colorGroup);
    CGRect titleRectForContentRect(const CGRect& contentRect) const override;
    double cornerRadius() const override { return 0; }
    void layoutSubviews() override;
};

enum FUESideViewDisplayOptions : unsigned { FUESideViewDisplayOptionCarousel = 1, FUESideViewDisplayOptionSignInHeader = 2 };

/// A button to sign in or the carousel of accounts, as the options say, and below it a list. Main thread.
class FUESideViewContentView : public UIView, public BWLInkTouchControllerDelegate {
public:
    explicit FUESideViewContentView(const CGRect& frame = {}, BWLColorGroupRef colorGroup = nullptr);  // of the button; none: blue

    const std::shared_ptr<FUESideViewCarouselView> carouselView = make<FUESideViewCarouselView>();
    const std::shared_ptr<FUESideViewFlowLayout> collectionViewLayout = make<FUESideViewFlowLayout>();
    const std::shared_ptr<UICollectionView> collectionView = make<UICollectionView>(CGRect(), collectionViewLayout);
    const std::shared_ptr<FUESideViewSignInButton> headerButton;

    unsigned displayOptions() const { return displayOptions_; }
    void setDisplayOptions(unsigned options);
    void layoutSubviews() override;

    bool suppliesInkViews() const override { return true; }
    std::shared_ptr<BWLInkView> inkTouchControllerInkViewAtTouchLocation(BWLInkTouchController&, CGPoint location) override;
    bool shouldInkTouchControllerProcessInkTouches(BWLInkTouchController& controller) override;

protected:
    void didMake() override;

private:
    std::shared_ptr<BWLInkTouchController> touchController_;
    unsigned displayOptions_ = 0;
};

}  // namespace dulm
