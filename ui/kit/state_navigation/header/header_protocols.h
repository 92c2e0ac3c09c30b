#pragma once
#include "platform/ui/navigation_item.h"

// What a header in a `FUEUINavigationController` may be able to do. The kit's own does all of it. Main thread.

namespace dulm {

/// A header or a footer that is told how the phone is held.
class FUEUIView {
public:
    virtual ~FUEUIView() = default;
    virtual UIInterfaceOrientation interfaceOrientation() const = 0;
    virtual void setInterfaceOrientation(UIInterfaceOrientation orientation) = 0;
};

enum class FUEUIBarButtonItemKey { customView, enabled, image, title };

/// A header that is kept in step with its screen's navigation item.
class FUEUINavigationUpdatableHeaderView {
public:
    virtual ~FUEUINavigationUpdatableHeaderView() = default;
    virtual void viewControllerDidUpdateTitle(const std::string& title, const std::string& navigationItemTitle) = 0;
    virtual void viewControllerDidUpdateTitleView(const std::shared_ptr<UIView>& view) = 0;  // null: there is none any more
    virtual void leftBarButtonItemAtIndex(size_t index, const UIBarButtonItem& didUpdateObject, FUEUIBarButtonItemKey changedKey) = 0;
    virtual void rightBarButtonItemAtIndex(size_t index, const UIBarButtonItem& didUpdateObject, FUEUIBarButtonItemKey changedKey) = 0;
    virtual void setLeftBarButtonItems(const UINavigationItem::Items& items, bool animated) = 0;
    virtual void setRightBarButtonItems(const UINavigationItem::Items& items, bool animated) = 0;
    virtual void updateWithTitle(const std::string& title, const UINavigationItem& navigationItem) = 0;  // everything, at first
};

/// A header that hands over to the next one by itself. The next one is null when that screen has none.
class FUEUINavigationHeaderViewTransition {
public:
    virtual ~FUEUINavigationHeaderViewTransition() = default;
    /// Lies behind both for the time of the transition.
    virtual std::shared_ptr<UIView> containerViewForTransitionToHeaderView(UIView* /*next*/) { return nullptr; }
    virtual void willTransitionToHeaderView(UIView* /*next*/, bool /*isPush*/, double /*duration*/) {}
    virtual unsigned animationOptionsForTransitionToHeaderView(UIView* /*next*/, bool /*isPush*/) { return 0; }
    virtual void animateTransitionToHeaderView(UIView* /*next*/, bool /*isPush*/) {}
    virtual void didTransitionToHeaderView(UIView* /*next*/, bool /*isPush*/) {}
};

/// A header that casts a shadow when its screen says that something lies under it.
class FUEUINavigationShadowedHeaderView {
public:
    virtual ~FUEUINavigationShadowedHeaderView() = default;
    virtual void setBottomShadowHidden(bool hidden, bool animated) = 0;
    virtual void setBottomShadowOffset(double offset) = 0;  // below the header's edge
};

}  // namespace dulm
