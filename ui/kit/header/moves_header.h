#pragma once
#include "ui/kit/header/header_view_controller.h"

namespace dulm {

/// A screen that is the delegate of its scroll view, and passes the scrolling on to the flexible header above it, if there is one:
/// `class Inbox : public MovesFlexibleHeader<BWLCollectionViewController>`.
template <class Screen>
class MovesFlexibleHeader : public Screen {
public:
    using Screen::Screen;

    void scrollViewDidScroll(UIScrollView& view) override {
        if (const auto container = fue_headerViewController(*this)) container->scrollViewDidScroll(view);
    }
    void scrollViewWillEndDragging(UIScrollView& view, CGPoint velocity, CGPoint& target) override {
        if (const auto container = fue_headerViewController(*this)) container->scrollViewWillEndDragging(view, velocity, target);
    }
    void scrollViewDidEndDragging(UIScrollView& view, bool willDecelerate) override {
        if (const auto container = fue_headerViewController(*this)) container->scrollViewDidEndDragging(view, willDecelerate);
    }
    void scrollViewDidEndDecelerating(UIScrollView& view) override {
        if (const auto container = fue_headerViewController(*this)) container->scrollViewDidEndDecelerating(view);
    }
};

}  // namespace dulm
