/*
 * Declares the collection view cell that shows a single overflow menu item and turns touches on it
 * into that item's command. It needs its item and its menu set from outside; the touch overrides
 * do the rest.
 */
#pragma once
#include "platform/ui/collection/collection_view.h"
#include "platform/ui/label.h"
#include "ui/framework/menu/overflow_menu_item.h"
#include "ui/kit/core/ink_view.h"

namespace dulm {

class JEUOverflowMenuController;

/// A row of the overflow menu. Its command runs when the finger is lifted inside it and the ink has spread. Main thread.
class JEUOverflowMenuCell : public UICollectionViewCell {
public:
    static constexpr const char* identifier = "JEUOverflowMenuCellIdentifier";
    explicit JEUOverflowMenuCell(const CGRect& frame = {});

    // Weak, so that a row doesn't keep its menu alive. With no menu the command still runs, and
    // nothing is dismissed.
    std::weak_ptr<JEUOverflowMenuController> containingMenu;
    const std::shared_ptr<JEUOverflowMenuItem>& item() const { return item_; }
    void setItem(std::shared_ptr<JEUOverflowMenuItem> item);
    void performItemAction();

    void prepareForReuse() override;
    void layoutSubviews() override;
    void touchesBegan(const UITouches& touches, const UIEvent& event) override;
    void touchesMoved(const UITouches& touches, const UIEvent& event) override;
    void touchesEnded(const UITouches& touches, const UIEvent& event) override;
    void touchesCancelled(const UITouches& touches, const UIEvent& event) override;

private:
    // Needs at least one touch, and looks only at the first.
    CGPoint getTouchPoint(const UITouches& touches) const { return touches.front()->locationInView(contentView().get()); }
    void spreadInk(CGPoint from);

    const std::shared_ptr<UILabel> titleLabel_ = make<UILabel>();
    const std::shared_ptr<BWLInkView> inkView_;
    std::shared_ptr<JEUOverflowMenuItem> item_;
    // The first flag lets touchesMoved notice crossings of the edge; the third means that the
    // finger was lifted before the ink had spread.
    bool isTouchDraggingOutsideCell_ = false, isInkSpreadInFlight_ = false, shouldPerformDelayedAction_ = false;
};

}  // namespace dulm
