#pragma once
#include "platform/ui/view_controller.h"
#include "ui/kit/core/navigation_dependency.h"
#include "ui/kit/navigation/navigation_style.h"

// What a screen in a `FUENavigationController` may say about its header. As a `FUENavigationDependency` it names the primary
// scroll view, which starts below the header and drives it. Main thread.

namespace dulm {

class FUENavigationHeaderView;

class FUENavigationCustomization {
public:
    virtual ~FUENavigationCustomization() = default;
    /// Inside an animation block, whenever the header changes its height or its place.
    virtual void animateAlongsideHeaderViewChange(FUENavigationHeaderView&) {}
    virtual FUENavigationStyleRef navigationStyle() { return nullptr; }                 // null: the navigation controller's
    virtual std::optional<UIEdgeInsets> navigationPrimaryScrollInsets() { return {}; }  // of the scroll indicators, below the header
    /// Kept in step with the primary one. No answer: the same as before.
    virtual std::optional<std::vector<std::shared_ptr<UIScrollView>>> navigationSecondaryScrollViews() { return {}; }
    virtual std::shared_ptr<UIView> navigationCustomHeaderBackgroundView() { return nullptr; }
    virtual std::shared_ptr<UIView> navigationBannerView() { return nullptr; }
};

/// The screen's answers, or the standard ones.
inline std::shared_ptr<FUENavigationCustomization> fue_customization(UIViewController& screen) {
    return orStandardAnswers<FUENavigationCustomization>(strong(&screen));
}

/// The screen's own style, else that of the kit's navigation controller around it; null outside of one.
FUENavigationStyleRef fue_internalNavigationStyle(UIViewController& screen);
void fue_backButtonTouched(UIViewController& screen);

}  // namespace dulm
