#pragma once
#include "ui/kit/core/button.h"

namespace dulm {

/// The same soft shadow at any height.
class PNTMicButtonShadow : public BWLShadow {
public:
    BWLShadowMetrics shadowMetricsWithElevation(double) const override {
        return {.bottomShadowRadius = 1, .bottomShadowOffset = {0, 1}, .bottomShadowOpacity = 0.2F};
    }
};

/// A round button that starts voice search. Main thread.
class PNTMicButton : public BWLButton {
public:
    PNTMicButton(const CGRect& frame, const BWLColorGroupRef& colorGroup, BWLButtonShape shape);
};

/// The red one darkens under a finger.
class PNTRedMicButton : public PNTMicButton {
public:
    PNTRedMicButton(const CGRect& frame, const BWLColorGroupRef& colorGroup, BWLButtonShape shape);

protected:
    void didMake() override;

private:
    void press() { setButtonSelected(true); }
    void release() { setButtonSelected(false); }
    void setButtonSelected(bool selected);
};

/// Makes them in the size that suits the phone.
struct PNTMicButtonFactory {
    static std::shared_ptr<PNTRedMicButton> createRedMicButton();
    static std::shared_ptr<PNTMicButton> createSorvelMicButton();  // the white one
};

}  // namespace dulm
