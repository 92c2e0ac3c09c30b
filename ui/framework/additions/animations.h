#pragma once
#include "platform_utils/views/animation_components.h"

namespace dulm {

// Pausing, suppressing and following the animations of views and layers. Main thread.

// The clock of a view, and of all inside it
void jeu_pauseAnimation(UIView& view);
void jeu_resumeAnimation(UIView& view);  // from where it stood
void jeu_resetAnimation(UIView& view);   // the clock runs, and the view's animations are gone
inline bool jeu_isPaused(const UIView& view) { return view.layer()->timing().speed == 0; }

void jeu_performWithoutAnimation(const Job& changes);  // of views, and of layers that animate by themselves

/// Takes the component through sixty steps a second, at once, and shows the way from each to the next. So does the block see them.
void animateKeyframesForComponent(VRNComponentAnimating& component, double duration, double delay, unsigned options,
                                  const std::function<void(double)>& progressBlock = {}, UIView::Completion completion = {});

/// Shows a view in a container for as long as the animation lasts. The block gets it with the progress.
class JEUTemporaryViewAnimationComponent : public NSObject, public VRNComponentAnimating {
public:
    using ProgressBlock = std::function<void(UIView& view, double progress)>;
    JEUTemporaryViewAnimationComponent(std::shared_ptr<UIView> view, std::shared_ptr<UIView> containerView,
                                       ProgressBlock progressBlock = {})
        : view(std::move(view)), containerView(std::move(containerView)), progressBlock_(std::move(progressBlock)) {}
    const std::shared_ptr<UIView> view, containerView;

    void prepareForAnimation() override { containerView->addSubview(view); }
    void updateProgress(double progress) override {
        if (progressBlock_) progressBlock_(*view, progress);
    }
    void animationComplete() override { view->removeFromSuperview(); }

private:
    const ProgressBlock progressBlock_;
};

/// Calls blocks when an animation starts and stops. The layer is null once it has gone.
class JEUAnimationDelegate : public NSObject, public CAAnimationDelegate {
public:
    using Start = std::function<void(const std::shared_ptr<CALayer>&)>;
    using Completion = std::function<void(const std::shared_ptr<CALayer>&, bool finished)>;
    JEUAnimationDelegate(std::weak_ptr<CALayer> layer, Start startBlock, Completion completion)
        : completionBlock(std::move(completion)), layer_(std::move(layer)), startBlock_(std::move(startBlock)) {}
    Completion completionBlock;

    void animationDidStart(const CAAnimation&) override;
    void animationDidStop(const CAAnimation&, bool finished) override;

private:
    const std::weak_ptr<CALayer> layer_;
    const Start startBlock_;
};

void addAnimation(CALayer& layer, const CAAnimation& animation, const std::string& key, JEUAnimationDelegate::Start startBlock,
                  JEUAnimationDelegate::Completion completion);
inline void addAnimation(CALayer& layer, const CAAnimation& animation, const std::string& key,
                         JEUAnimationDelegate::Completion completion) {
    addAnimation(layer, animation, key, {}, std::move(completion));
}

CAMediaTimingFunction functionWithAnimationCurve(unsigned curve);

/// How bubbles come: they fade in and grow a little too far.
struct JEUPopIn {
    double duration, fromScale, peakScale;
    double peakTime;  // a part of the duration
    void addTo(CALayer& layer, JEUAnimationDelegate::Completion completion = {}) const;
};

}  // namespace dulm
