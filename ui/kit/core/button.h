#pragma once
#include "platform/ui/button.h"
#include "ui/kit/core/ink_view.h"
#include "ui/kit/core/shadow_layer.h"

namespace dulm {

enum BWLButtonShape : int64_t { BWLButtonShapeRectangle, BWLButtonShapeCircle, BWLButtonShapeMiniCircle };

/// The kit's button, in the colours of a group: flat, raised, or a round one that floats above a screen. Under a finger it rises and
/// shows ink. Its title is in capitals; a screen reader reads it as it was given. The title's colour follows from what lies behind it.
class BWLButton : public UIButton, public NSCoding {
public:
    explicit BWLButton(const CGRect& frame = {}, BWLColorGroupRef colorGroup = nullptr, BWLButtonShape shape = BWLButtonShapeRectangle,
                       std::shared_ptr<NRVShadowLayer> layer = make<NRVShadowLayer>());
    explicit BWLButton(NSKeyedUnarchiver& coder);
    void encodeWithCoder(NSKeyedArchiver& coder) const override;

    // Without a colour group they are grey.
    static std::shared_ptr<BWLButton> flatButton(BWLColorGroupRef colorGroup = nullptr);
    static std::shared_ptr<BWLButton> raisedButton(BWLColorGroupRef colorGroup = nullptr);
    static std::shared_ptr<BWLButton> floatingButton(BWLColorGroupRef colorGroup = nullptr, bool miniSize = false);
    static constexpr double floatingButtonDefaultDimension = 56, floatingButtonMiniDimension = 40;

    NRVShadowLayer& shadowLayer() const { return static_cast<NRVShadowLayer&>(*layer()); }
    const std::shared_ptr<BWLInkView>& inkView() const { return inkView_; }
    BWLButtonShape shape() const { return shape_; }

    const BWLColorGroupRef& colorGroup() const { return colorGroup_; }
    void setColorGroup(BWLColorGroupRef group);
    void setEnabledBackgroundColor(const UIColor& color) { setBackground(enabledBackgroundColor_, color); }
    void setDisabledBackgroundColorLight(const UIColor& color) { setBackground(disabledBackgroundColorLight_, color); }
    void setDisabledBackgroundColorDark(const UIColor& color) { setBackground(disabledBackgroundColorDark_, color); }
    void setCustomTitleColor(std::optional<UIColor> color);  // instead of one that is easy to read
    void setUnderlyingColor(std::optional<UIColor> color);   // what lies behind a transparent button
    void setDisabledAlpha(double alpha);
    void setFlatButtonHasOpaqueBackground(bool has);
    bool shouldRaiseOnTouch = true;
    bool uppercaseTitle = true;  // holds for titles that are set from now on
    UIEdgeInsets hitAreaInsets;  // below 0: touches beside the button count, too

    /// How high it lies above the ground; `UIControlStateSelected` is the state under a finger.
    void setElevation(double elevation, unsigned forState);
    void resetElevationForState(unsigned state) { userElevations_.erase(state); }
    double elevationForState(unsigned state) const;

    void setBackgroundColor(std::optional<UIColor> color) override;
    void setEnabled(bool enabled) override { setEnabled(enabled, false); }
    void setEnabled(bool enabled, bool animated);
    void setTitle(std::optional<std::string> title, unsigned state) override;
    void setAttributedTitle(std::optional<NSAttributedString> title, unsigned state) override;
    std::optional<std::string> accessibilityLabel() const override;
    void setAccessibilityLabel(std::optional<std::string> label) override;

    void layoutSubviews() override;
    CGSize sizeThatFits(CGSize size) const override;
    bool pointInside(CGPoint point, const UIEvent* event) const override;
    double textBaselineForBounds(const CGRect& bounds) const;
    virtual UIBezierPath boundingPath() const;
    virtual double cornerRadius() const;
    virtual UIEdgeInsets defaultContentEdgeInsets() const;

    void touchesBegan(const UITouches& touches, const UIEvent& event) override;
    void touchesEnded(const UITouches& touches, const UIEvent& event) override;
    void touchesCancelled(const UITouches& touches, const UIEvent& event) override;

protected:
    void didMake() override;

private:
    std::optional<UIColor> effectiveBackgroundColor() const;
    bool shouldHaveOpaqueBackground() const { return elevationForState(UIControlStateNormal) != 0 || flatButtonHasOpaqueBackground_; }
    void setBackground(std::optional<UIColor>& place, const UIColor& color);
    void updateBackgroundColor();
    void updateAlphaAndBackgroundColor(bool animated);
    void updateTitleColor();
    void updateDisabledTitleColor();
    void rememberTitle(const std::string& title, unsigned state);

    void touchDragEnter(UIControl& sender, const UIEvent& event);
    void touchDragExit(UIControl& sender, const UIEvent& event);
    CGPoint locationOf(const UITouches& touches) const;
    void handleBeginTouches(const UITouches& touches);
    void evaporateInkToPoint(CGPoint point);
    void moveButtonToHeightForState(unsigned state);

    const BWLButtonShape shape_;
    BWLColorGroupRef colorGroup_;
    std::optional<UIColor> enabledBackgroundColor_, disabledBackgroundColorLight_, disabledBackgroundColorDark_;
    std::optional<UIColor> customTitleColor_, underlyingColor_;
    double disabledAlpha_ = 0.1;
    bool flatButtonHasOpaqueBackground_ = false;
    std::map<unsigned, double> userElevations_{{UIControlStateDisabled, 0}};
    std::map<unsigned, std::string> accessibilityLabelForState_;  // the titles as they were given
    std::optional<std::string> accessibilityLabelExplicitValue_;
    std::shared_ptr<BWLInkView> inkView_;
};

}  // namespace dulm
