#pragma once
#include "platform/ui/view.h"

namespace dulm {

/// Shows one part of an animation at any point of its progress. Whoever drives it prepares it once, gives it progress values from 0 to 1
/// in any order, and completes it once; then it may be used again. Main thread.
class VRNComponentAnimating {
public:
    virtual ~VRNComponentAnimating() = default;
    virtual void prepareForAnimation() = 0;
    virtual void updateProgress(double progress) = 0;
    virtual void animationComplete() = 0;
};

/// Several as one; each call goes to all of them, in their order.
class VRNAnimationComponents : public NSObject, public VRNComponentAnimating {
public:
    using List = std::vector<std::shared_ptr<VRNComponentAnimating>>;
    explicit VRNAnimationComponents(List components = {}) : components(std::move(components)) {}
    List components;

    void prepareForAnimation() override;
    void updateProgress(double progress) override;
    void animationComplete() override;
};

/// Gives a view back, in the end, what it had in the beginning: its "alpha", "frame", "bounds", "center", "transform", "hidden",
/// "backgroundColor" or "clipsToBounds", or something of its layer ("layer.cornerRadius"). Raises for other paths.
class VRNViewAttributePreservationComponent : public NSObject, public VRNComponentAnimating {
public:
    VRNViewAttributePreservationComponent(std::shared_ptr<UIView> view, std::string keyPath)
        : view_(std::move(view)), keyPath_(std::move(keyPath)) {}

    void prepareForAnimation() override;
    void updateProgress(double) override {}
    void animationComplete() override;

private:
    const std::shared_ptr<UIView> view_;
    const std::string keyPath_;
    Job restore_;
};

/// Does what its blocks say.
class VRNBasicAnimationComponent : public NSObject, public VRNComponentAnimating {
public:
    using Ref = std::shared_ptr<VRNBasicAnimationComponent>;
    /// In the end the view has its own alpha again.
    static Ref alphaComponentWithView(const std::shared_ptr<UIView>& view, bool fadeIn);
    static Ref fadeInComponentWithView(const std::shared_ptr<UIView>& view) { return alphaComponentWithView(view, true); }
    static Ref fadeOutComponentWithView(const std::shared_ptr<UIView>& view) { return alphaComponentWithView(view, false); }

    explicit VRNBasicAnimationComponent(std::function<void(double progress)> updateProgress = {}) : update_(std::move(updateProgress)) {}
    Job setupBlock, teardownBlock;
    /// As it is after the set-up block; it is put back after the teardown block.
    void preserveValueForView(std::shared_ptr<UIView> view, std::string keyPath);
    void preserveFrameForView(std::shared_ptr<UIView> view) { preserveValueForView(std::move(view), "frame"); }

    void prepareForAnimation() override;
    void updateProgress(double progress) override;
    void animationComplete() override;

private:
    const std::function<void(double)> update_;
    const std::shared_ptr<VRNAnimationComponents> attributes_ = make<VRNAnimationComponents>();
};

}  // namespace dulm
