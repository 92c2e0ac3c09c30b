#pragma once
#include "platform/ui/bar_button_item.h"

namespace dulm {

/// What a controller wants in the navigation bar above it. Whoever shows the bar watches it.
class UINavigationItem : public NSObject {
public:
    using Item = std::shared_ptr<UIBarButtonItem>;
    using Items = std::vector<Item>;
    explicit UINavigationItem(std::string text = "") { title = std::move(text); }

    Property<std::string> title;
    Property<std::shared_ptr<UIView>> titleView;              // in place of the title
    Property<Items> leftBarButtonItems, rightBarButtonItems;  // the first one stands at the edge
    Property<Item> backBarButtonItem;                         // for the one that is shown over this one
    Property<bool> hidesBackButton = false, leftItemsSupplementBackButton = false;

    // Watchers of the lists hear of these once. No bar animates the change.
    Item leftBarButtonItem() const { return first(leftBarButtonItems); }
    void setLeftBarButtonItem(Item item, bool /*animated*/ = false) { leftBarButtonItems = item ? Items{std::move(item)} : Items(); }
    Item rightBarButtonItem() const { return first(rightBarButtonItems); }
    void setRightBarButtonItem(Item item, bool /*animated*/ = false) { rightBarButtonItems = item ? Items{std::move(item)} : Items(); }
    void setLeftBarButtonItems(Items items, bool /*animated*/ = false) { leftBarButtonItems = std::move(items); }
    void setRightBarButtonItems(Items items, bool /*animated*/ = false) { rightBarButtonItems = std::move(items); }

private:
    static Item first(const Items& items) { return items.empty() ? nullptr : items.front(); }
};

}  // namespace dulm
