#include "ui/kit/rows/content_view.h"

namespace dulm {

const FUEContentView& ContentViewClass::spokesman() const {
    struct ContentViewSpokesmen : NSObject {
        std::vector<std::shared_ptr<UIView>> views;
    };
    auto& views = shared<ContentViewSpokesmen>().views;
    const auto found = std::find_if(views.begin(), views.end(), [&](auto& view) { return view->isa() == type; });
    return dynamic_cast<const FUEContentView&>(found != views.end() ? **found : *views.emplace_back(makeView({})));
}

std::optional<double> heightOfContentViewObject(const NSObject& object, double width) {
    const auto* naming = dynamic_cast<const FUEContentViewObject*>(&object);
    return naming ? naming->contentViewClass().spokesman().heightForObject(object, width) : std::nullopt;
}

void HostedContentView::show(const std::shared_ptr<NSObject>& object, UIView& container) {
    const auto* naming = dynamic_cast<const FUEContentViewObject*>(object.get());
    if (view_ && !(naming && view_->isa() == naming->contentViewClass().type)) std::exchange(view_, nullptr)->removeFromSuperview();
    if (!naming) return;
    if (!view_) {
        view_ = naming->contentViewClass().makeView(container.bounds());
        view_->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleHeight;
        container.addSubview(view_);
    }
    content()->updateViewWithObject(object);
    view_->setNeedsLayout();
}

void FUEBaseContentView::prepareForReuse() {
    object_ = nullptr;
    setAccessibilityTraits(UIAccessibilityTraitNone);
}

}  // namespace dulm
