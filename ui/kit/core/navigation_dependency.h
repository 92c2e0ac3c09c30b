#pragma once
#include "platform/ui/scroll_view.h"

namespace dulm {

/// A screen that tells the container around it which scroll view that is to follow; null for none. Without this, a navigation
/// controller takes the screen's view, if that scrolls, or its collection view. Main thread.
class FUENavigationDependency {
public:
    virtual ~FUENavigationDependency() = default;
    virtual std::shared_ptr<UIScrollView> navigationPrimaryScrollView() = 0;
};

}  // namespace dulm
