#pragma once
#include "platform_utils/views/animation_components.h"

namespace dulm {

/// Gives a component another progress than it gets itself, so that the parts of one animation can each have their own timing. Modifiers
/// may lie in each other. Main thread.
class JEUAnimationProgressModifier : public NSObject, public VRNComponentAnimating {
public:
    using Component = std::shared_ptr<VRNComponentAnimating>;
    using Ref = std::shared_ptr<JEUAnimationProgressModifier>;
    JEUAnimationProgressModifier(Component component, std::function<double(double)> progressBlock)  // empty: unchanged
        : component_(std::move(component)), progressFunction_(std::move(progressBlock)) {}

    static Ref stagedComponentWithComponent(Component component, double delay, double duration);  // all its way in a part of the time
    static Ref slicedComponentWithComponent(Component component, double fromProgress, double toProgress);  // a part of its way
    static Ref easedComponentWithComponent(Component component, unsigned animationCurve);

    void prepareForAnimation() override { component_->prepareForAnimation(); }
    void updateProgress(double progress) override {
        component_->updateProgress(progressFunction_ ? progressFunction_(progress) : progress);
    }
    void animationComplete() override { component_->animationComplete(); }

private:
    const Component component_;
    const std::function<double(double)> progressFunction_;
};

}  // namespace dulm
