#include "platform/dispatch/process.h"
#include "platform/ui/view.h"

namespace dulm {

/// A step of a keyframe animation: where each value goes in which part of the time.
struct Keyframes {
    struct Step {
        double begin, end;
        CAValue from, to;
        std::optional<CAMediaTimingFunction> curve;  // of the transaction that it was made in
    };
    using Moved = std::pair<std::shared_ptr<CALayer>, std::string>;  // a layer and which of its values
    std::vector<std::pair<Moved, std::vector<Step>>> steps;
    double begin = 0, end = 1;

    void add(const std::shared_ptr<CALayer>& layer, const std::string& key) {
        const Moved moved{layer, key};
        auto found = std::find_if(steps.begin(), steps.end(), [&](auto& one) { return one.first == moved; });
        if (found == steps.end()) found = steps.insert(found, {moved, {}});
        found->second.push_back({begin, end, layer->valueForKeyPath(key), {}, CATransaction::animationTimingFunction()});
    }
    void noteEnds() {
        for (auto& [moved, list] : steps)
            for (auto& step : list)
                if (std::holds_alternative<std::monostate>(step.to)) step.to = moved.first->valueForKeyPath(moved.second);
    }
};

/// The animation blocks that are running, one inside the other.
struct ViewAnimations : NSObject {
    struct Block {
        double duration, delay;
        unsigned options;
        std::optional<std::pair<double, double>> spring;  // damping and velocity
        std::shared_ptr<Keyframes> keyframes;
    };
    bool enabled = true;
    std::vector<Block> blocks;

    void run(Block block, const UIView::Changes& changes, UIView::Completion completion);
};

static ViewAnimations& animations() { return shared<ViewAnimations>(); }

static CAMediaTimingFunction curveOf(unsigned options) {
    const unsigned curve = options >> 16 & 7;
    return curve == UIViewAnimationCurveEaseIn    ? CAMediaTimingFunction::easeIn()
           : curve == UIViewAnimationCurveEaseOut ? CAMediaTimingFunction::easeOut()
           : curve == UIViewAnimationCurveLinear  ? CAMediaTimingFunction::linear()
                                                  : CAMediaTimingFunction::easeInEaseOut();
}

static void applyOptions(CAAnimation& animation, const CALayer& layer, const ViewAnimations::Block& block) {
    animation.duration = block.duration;
    animation.timingFunction = CATransaction::animationTimingFunction().value_or(curveOf(block.options));
    if (block.options & UIViewAnimationOptionRepeat) animation.repeatCount = CAAnimation::forever;
    animation.autoreverses = block.options & UIViewAnimationOptionAutoreverse;
    animation.blocksTouches = !(block.options & UIViewAnimationOptionAllowUserInteraction);
    if (block.delay <= 0) return;
    animation.beginTime = layer.currentTime() + block.delay;
    animation.fillMode = kCAFillModeBackwards;
}

std::shared_ptr<CAAnimation> UIView::actionForLayer(const std::string& key) const {
    auto& state = animations();
    if (state.blocks.empty() || !state.enabled || state.blocks.back().duration <= 0) return nullptr;
    const auto& block = state.blocks.back();
    if (block.keyframes) {
        block.keyframes->add(layer_, key);
        return nullptr;
    }
    auto animation = block.spring ? std::make_shared<CASpringAnimation>(key) : std::make_shared<CABasicAnimation>(key);
    if (auto* spring = dynamic_cast<CASpringAnimation*>(animation.get()))
        std::tie(spring->damping, spring->initialVelocity) = *block.spring;
    if (!(block.options & UIViewAnimationOptionBeginFromCurrentState)) animation->fromValue = layer_->valueForKeyPath(key);
    applyOptions(*animation, *layer_, block);
    return animation;
}

void ViewAnimations::run(Block block, const UIView::Changes& changes, UIView::Completion completion) {
    livesOn(mainQueue());
    if (!blocks.empty() && blocks.back().duration > 0) {  // a block inside another goes along with it
        const Block& outer = blocks.back();
        if (!(block.options & UIViewAnimationOptionOverrideInheritedDuration)) block.duration = outer.duration;
        if (!(block.options & UIViewAnimationOptionOverrideInheritedCurve))
            block.options = (block.options & ~(7u << 16)) | (outer.options & 7u << 16);
    }
    if (!enabled && completion) {
        run(block, changes, nullptr);
        return completion(true);
    }
    CATransaction::begin();
    if (completion)
        CATransaction::setCompletion(
            [completion = std::move(completion)](bool finished) { mainQueue()->async([completion, finished] { completion(finished); }); });
    blocks.push_back(block);
    struct Ended {
        ViewAnimations& animations;
        ~Ended() {
            animations.blocks.pop_back();
            CATransaction::commit();
        }
    } ended{*this};
    if (changes) changes();
    if (!block.keyframes) return;

    block.keyframes->noteEnds();  // what was changed outside of any keyframe takes the whole time
    const auto linear = CAMediaTimingFunction::linear();
    for (auto& [moved, steps] : block.keyframes->steps) {
        CAKeyframeAnimation animation(moved.second);
        for (auto& step : steps) {
            const bool hasOwnCurve = step.curve && step.curve != CATransaction::animationTimingFunction();
            animation.timingFunctions.insert(animation.timingFunctions.end(), {hasOwnCurve ? *step.curve : linear, linear});
            animation.values.insert(animation.values.end(), {step.from, step.to});
            animation.keyTimes.insert(animation.keyTimes.end(), {step.begin, step.end});
        }
        applyOptions(animation, *moved.first, block);
        moved.first->addAnimation(animation, moved.second);
    }
}

void UIView::animateWithDuration(double duration, const Changes& changes, Completion completion) {
    animateWithDuration(duration, 0, 0, changes, std::move(completion));
}

void UIView::animateWithDuration(double duration, double delay, unsigned options, const Changes& changes, Completion completion) {
    animations().run({duration, delay, options, {}, {}}, changes, std::move(completion));
}

void UIView::animateWithDuration(double duration, double delay, double damping, double velocity, unsigned options, const Changes& changes,
                                 Completion completion) {
    animations().run({duration, delay, options, std::pair(damping, velocity), {}}, changes, std::move(completion));
}

void UIView::animateKeyframesWithDuration(double duration, double delay, unsigned options, const Changes& changes, Completion completion) {
    animations().run({duration, delay, options, {}, std::make_shared<Keyframes>()}, changes, std::move(completion));
}

void UIView::addKeyframe(double relativeStartTime, double relativeDuration, const Changes& changes) {
    auto& blocks = animations().blocks;
    const auto frames = blocks.empty() ? nullptr : blocks.back().keyframes;
    if (!frames) return changes();
    frames->noteEnds();
    frames->begin = relativeStartTime;
    frames->end = relativeStartTime + relativeDuration;
    changes();
    frames->noteEnds();
    frames->begin = 0;
    frames->end = 1;
}

void UIView::transitionWithView(const std::shared_ptr<UIView>& view, double duration, unsigned options, const Changes& changes,
                                Completion completion) {
    if (duration <= 0 || !areAnimationsEnabled()) return animateWithDuration(0, changes, std::move(completion));
    const auto before = make<CALayer>();
    before->setFrame(view->bounds());
    before->setContents(view->layer()->picture());
    performWithoutAnimation(changes);
    view->layer()->addSublayer(before);

    CATransaction::begin();
    CATransaction::setCompletion([before, completion = std::move(completion)](bool finished) {
        before->removeFromSuperlayer();
        if (completion) mainQueue()->async([completion, finished] { completion(finished); });
    });
    CABasicAnimation fade("opacity");
    fade.fromValue = 1.0;
    fade.toValue = 0.0;
    applyOptions(fade, *before, {duration, 0, options & ~unsigned(UIViewAnimationOptionRepeat), {}, {}});
    before->setOpacity(0);
    before->addAnimation(fade, "transition");
    CATransaction::commit();
}

void UIView::transitionFromView(const std::shared_ptr<UIView>& from, const std::shared_ptr<UIView>& to, double duration, unsigned options,
                                Completion completion) {
    const auto container = from->superview();
    const auto change = [&] {
        if (options & UIViewAnimationOptionShowHideTransitionViews) {
            from->setHidden(true);
            to->setHidden(false);
        } else {
            if (container) container->insertSubviewAbove(to, from.get());
            from->removeFromSuperview();
        }
    };
    if (container) return transitionWithView(container, duration, options, change, std::move(completion));
    animateWithDuration(0, change, std::move(completion));
}

void UIView::performSystemAnimation(UISystemAnimation, const std::vector<std::shared_ptr<UIView>>& views, unsigned options,
                                    const Changes& parallelAnimations, Completion completion) {
    constexpr double duration = 0.3;
    animateWithDuration(
        duration, 0, options,
        [&] {
            for (auto& view : views) view->setAlpha(0);
            if (parallelAnimations) parallelAnimations();
        },
        [views, completion = std::move(completion)](bool finished) {
            for (auto& view : views) view->removeFromSuperview();
            if (completion) completion(finished);
        });
}

void UIView::performWithoutAnimation(const Changes& changes) {
    const bool enabled = std::exchange(animations().enabled, false);
    struct Restore {
        bool enabled;
        ~Restore() { animations().enabled = enabled; }
    } restore{enabled};
    changes();
}

void UIView::setAnimationsEnabled(bool enabled) { animations().enabled = enabled; }
bool UIView::areAnimationsEnabled() { return animations().enabled; }

}  // namespace dulm
