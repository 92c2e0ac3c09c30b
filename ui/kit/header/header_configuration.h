#pragma once
#include "platform/ui/button.h"
#include "platform/ui/view_controller.h"
#include "ui/kit/header/flexible_header_view.h"

namespace dulm {

/// The header that a screen wants. The `FUEHeaderViewController` around it takes every value, now or later, and every change.
/// A screen whose header is to follow its scrolling names the scroll view here, and passes that one's delegate calls on to
/// `fue_flexibleHeader`. Main thread.
///
///     fue_headerConfig(*this).trackingScrollView = table;
///     fue_headerConfig(*this).backgroundColor = blue;
class FUEHeaderConfiguration : public NSObject {
public:
    using Views = std::vector<std::shared_ptr<UIView>>;

    // These go on to the next screen with `FUECopyHeaderConfiguration`.
    Property<double> minimumHeight = NRVFlexibleHeaderView::defaultHeight, maximumHeight = NRVFlexibleHeaderView::defaultHeight;
    Property<NRVFlexibleHeaderShiftBehavior> behavior = NRVFlexibleHeaderShiftNone;
    Property<bool> canOverExtend = true;
    Property<float> visibleShadowOpacity = NRVFlexibleHeaderView::defaultShadowOpacity;
    Property<std::optional<UIColor>> backgroundColor{NRVFlexibleHeaderView::defaultBackgroundColor()}, tintColor;
    Property<bool> headerViewInFrontOfContent = true;          // false: the content starts below it, and it follows no scrolling
    Property<std::optional<UIStatusBarStyle>> statusBarStyle;  // none: by the background's colour

    Property<std::weak_ptr<UIScrollView>> trackingScrollView;
    Property<bool> trackingScrollViewIsBeingScrubbed = false, inFrontOfInfiniteContent = false, sharedWithManyScrollViews = false;
    Property<std::shared_ptr<UIView>> contentView;             // in place of the header's own
    Property<std::shared_ptr<UIView>> bottomBar;               // under the navigation bar
    Property<std::shared_ptr<UIButton>> floatingActionButton;  // rides on the header's lower edge
    Property<double> floatingActionButtonMargin = 16;
    Property<Views> contentViews;  // each fills the header, behind the bars
    Property<bool> showsOnlyContentViews = false;
    Property<Views> touchForwardingViews;  // touches on them scroll the content
};

FUEHeaderConfiguration& fue_headerConfig(UIViewController& screen);  // made on first use
bool fue_hasHeaderConfig(const UIViewController& screen);
void FUECopyHeaderConfiguration(UIViewController& from, UIViewController& to);  // if the first has one

}  // namespace dulm
