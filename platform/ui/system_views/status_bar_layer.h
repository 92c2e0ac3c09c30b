#pragma once
#include "platform/ui/layer.h"
#include "platform/ui/numbers.h"

namespace dulm {

/// The status bar, plainly: signal, the phone's name, battery. It has no clock, which would wake an idle phone every minute.
class StatusBarLayer : public CALayer {
public:
    void show(const CGRect& frame, UIStatusBarStyle style);  // an empty frame hides it
    bool drawsItself() const override { return true; }
    void drawInContext(CGContext& context) override;

private:
    UIStatusBarStyle style_ = UIStatusBarStyleDefault;
};

}  // namespace dulm
