#pragma once
#include "ui/kit/navigation/transitions/transition.h"

namespace dulm {

/// Fades one header into the next, where the animator of the screens doesn't move the headers, or there is none. Main thread.
class FUETransitionHeaderCrossfade : public FUETransition {
public:
    explicit FUETransitionHeaderCrossfade(UINavigationControllerOperation operation)
        : FUETransition(FUETransitionComponentHeader, operation) {}

protected:
    void prepareTransition() override {
        FUETransition::prepareTransition();
        fade(destination(), 0);
    }
    void performTransition() override {
        fade(destination(), 1);
        fade(source(), 0);
    }

private:
    static void fade(const Side& side, double alpha) {
        if (side.wrapperHeaderView) side.wrapperHeaderView->setAlpha(alpha);
    }
};

}  // namespace dulm
