#pragma once
#include "platform/ui/scroll_view.h"
#include "platform/url/url.h"

namespace dulm {

/// The scroll view inside a web view. Others may watch what it is given, and which page it shows.
class UIWebScrollView : public UIScrollView {
public:
    using UIScrollView::UIScrollView;
    Property<std::optional<UIColor>> givenBackgroundColor;
    Property<std::weak_ptr<UIScrollViewDelegate>> givenDelegate;

    Property<NSURL> pageInSight;  // its address; not of the one that is on its way

    void setBackgroundColor(std::optional<UIColor> color) override {
        UIScrollView::setBackgroundColor(color);
        givenBackgroundColor = std::move(color);
    }
    void setDelegate(std::weak_ptr<UIScrollViewDelegate> delegate) override {
        UIScrollView::setDelegate(delegate);
        givenDelegate = std::move(delegate);
    }
};

}  // namespace dulm
