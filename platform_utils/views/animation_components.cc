/*
 * Runs parts of an animation through three calls: prepare, progress and complete. A group passes
 * each call on to its members, a preserving part saves an attribute on prepare and writes it back
 * on complete, and a block part runs its own blocks ahead of a private group of preserving parts.
 * That nesting sets the order: set-up, save, updates, teardown, restore.
 */
#include "platform_utils/views/animation_components.h"

namespace dulm {

void VRNAnimationComponents::prepareForAnimation() {
    // A copy is walked, here and in the two methods below, so a component may change the list
    // during its call.
    for (auto& component : List(components)) component->prepareForAnimation();
}

void VRNAnimationComponents::updateProgress(double progress) {
    for (auto& component : List(components)) component->updateProgress(progress);
}

void VRNAnimationComponents::animationComplete() {
    for (auto& component : List(components)) component->animationComplete();
}

// Preserving

template <auto get, auto set>
static Job restorerOf(UIView& view) {
    // The value is read now, when the job is made. The view is held by plain reference, so the
    // job's owner must keep it alive, as view_ does.
    return [&view, value = (view.*get)()] { (view.*set)(value); };
}

static Job restorerOfKeyPath(UIView& view, const std::string& keyPath) {
    constexpr std::pair<std::string_view, Job (*)(UIView&)> attributes[] = {
        {"alpha", restorerOf<&UIView::alpha, &UIView::setAlpha>},
        {"frame", restorerOf<&UIView::frame, &UIView::setFrame>},
        {"bounds", restorerOf<&UIView::bounds, &UIView::setBounds>},
        {"center", restorerOf<&UIView::center, &UIView::setCenter>},
        {"transform", restorerOf<&UIView::transform, &UIView::setTransform>},
        {"hidden", restorerOf<&UIView::isHidden, &UIView::setHidden>},
        {"backgroundColor", restorerOf<&UIView::backgroundColor, &UIView::setBackgroundColor>},
        {"clipsToBounds", restorerOf<&UIView::clipsToBounds, &UIView::setClipsToBounds>},
    };
    for (auto [name, restorer] : attributes)
        if (name == keyPath) return restorer(view);
    constexpr std::string_view ofLayer = "layer.";
    // "layer.cornerRadius" goes on as the layer's key "cornerRadius". An unknown path raises here,
    // at prepare, not when the component is made.
    if (!keyPath.starts_with(ofLayer)) throw NSException(NSException::invalidArgument, "A view has no attribute " + keyPath);
    const std::string key = keyPath.substr(ofLayer.size());
    return [&view, key, value = view.layer()->valueForKeyPath(key)] { view.layer()->setValueForKeyPath(value, key); };
}

void VRNViewAttributePreservationComponent::prepareForAnimation() { restore_ = restorerOfKeyPath(*view_, keyPath_); }

void VRNViewAttributePreservationComponent::animationComplete() {
    // Empty until prepared, so completing first does nothing.
    if (restore_) restore_();
}

// By blocks

VRNBasicAnimationComponent::Ref VRNBasicAnimationComponent::alphaComponentWithView(const std::shared_ptr<UIView>& view, bool fadeIn) {
    auto component = make<VRNBasicAnimationComponent>(
        [view, fadeIn](double progress) { view->setAlpha(std::clamp(fadeIn ? progress : 1 - progress, 0.0, 1.0)); });
    component->preserveValueForView(view, "alpha");
    return component;
}

void VRNBasicAnimationComponent::preserveValueForView(std::shared_ptr<UIView> view, std::string keyPath) {
    attributes_->components.push_back(make<VRNViewAttributePreservationComponent>(std::move(view), std::move(keyPath)));
}

void VRNBasicAnimationComponent::prepareForAnimation() {
    // A block may drop the last reference to this component; alive keeps it until the method ends.
    const auto alive = strong(this);
    // The block is copied, so it may replace setupBlock while it runs. It goes first, so that the
    // values saved next include its changes.
    if (const Job setup = setupBlock) setup();
    attributes_->prepareForAnimation();
}

void VRNBasicAnimationComponent::updateProgress(double progress) {
    const auto alive = strong(this);
    if (update_) update_(progress);
    attributes_->updateProgress(progress);
}

void VRNBasicAnimationComponent::animationComplete() {
    const auto alive = strong(this);
    if (const Job teardown = teardownBlock) teardown();
    attributes_->animationComplete();
}

}  // namespace dulm
