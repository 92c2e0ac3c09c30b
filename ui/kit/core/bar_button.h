#pragma once
#include "ui/kit/core/bar_button_item.h"
#include "ui/kit/core/button.h"
#include "ui/kit/core/kit_functions.h"

// What the kit's headers have in common when they show the items of a bar. Main thread.

namespace dulm {

/// Stands in an item for the view that a header of the kit has taken out of it, so that the system's bar can't take that back.
class FUESandbagView : public UIView {
public:
    explicit FUESandbagView(std::shared_ptr<UIView> view) : realView(std::move(view)) {}
    const std::shared_ptr<UIView> realView;
};

/// The real view behind an item's `titleView` or `customView`, however often it is taken; null when there is none. The first time
/// it leaves a sandbag there, and whoever watches the item is called before this returns.
std::shared_ptr<UIView> fue_takeView(Property<std::shared_ptr<UIView>>& ofItem);

// Give a button what the item has now. The button keeps its backgrounds where the item has none.
void fue_showItem(UIButton& button, const UIBarButtonItem& item);
void fue_showTitleOfItem(UIButton& button, const UIBarButtonItem& item);

inline double FUEBarHeight() { return FUEIsPad() ? 64 : 56; }
inline double FUEBarEdgeMargin() { return FUEIsPad() ? 12 : 4; }  // beside the outermost picture

/// A flat button with an item's title or picture, whose ink is a circle that ignores its edges.
class FUEBarButton : public BWLButton {
public:
    static constexpr double minimumWidth = 36, titlePadding = 24, imagePadding = 12;
    FUEBarButton();

    void showItem(const UIBarButtonItem& item);  // as it is now
    void showTitleOfItem(const UIBarButtonItem& item) { fue_showTitleOfItem(*this, item); }
    bool hasTitle() const { return !currentTitle().value_or("").empty(); }
    double inkRadius() const { return std::floor(bounds().height / 2) - 2; }
    void layoutSubviews() override;
};

UIEdgeInsets fue_layoutInsets(const UIBarButtonItem& item);  // none but for the kit's own items
double fue_textBaseline(const UILabel& label);               // in its superview; 0 without a text

}  // namespace dulm
