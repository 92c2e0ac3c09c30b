/*
 * Shows a menu item as a title over an ink view, and runs the item's command once the finger has
 * been lifted inside the row and the ink has finished spreading. touchesEnded and the callback
 * given in spreadInk share two flags, and whichever of them comes last calls performItemAction.
 * That runs the action or the block, lets the ink fade and tells the menu to dismiss.
 */
#include "ui/framework/menu/overflow_menu_cell.h"

#include "ui/framework/base/colors.h"
#include "ui/framework/base/font_provider.h"
#include "ui/framework/menu/overflow_menu.h"

namespace dulm {

constexpr double menuTitleMargin = 16;

JEUOverflowMenuCell::JEUOverflowMenuCell(const CGRect& frame)
    : UICollectionViewCell(frame), inkView_(make<BWLInkView>(CGRect(), jeu_blackColorWithAlpha(0.06))) {
    titleLabel_->setFont(JEUFontProvider::searchFontOfSize(16));
    titleLabel_->setTextColor(jeu_blackColorWithAlpha(0.87));
    inkView_->inkLayer().shouldFillBackgroundOnSpread = false;
    contentView()->addSubview(inkView_);
    contentView()->addSubview(titleLabel_);
}

void JEUOverflowMenuCell::setItem(std::shared_ptr<JEUOverflowMenuItem> item) {
    item_ = std::move(item);
    titleLabel_->setText(item_ ? item_->title : "");
    setAccessibilityIdentifier(item_ ? item_->actionId : std::nullopt);
}

void JEUOverflowMenuCell::prepareForReuse() {
    UICollectionViewCell::prepareForReuse();
    setItem(nullptr);
    // Cleared so that a spread still running for the former item can't run the next item's command
    // when it ends.
    shouldPerformDelayedAction_ = false;
}

void JEUOverflowMenuCell::layoutSubviews() {
    UICollectionViewCell::layoutSubviews();
    inkView_->setFrame(bounds());
    titleLabel_->setFrame(bounds().insetBy({.left = menuTitleMargin, .right = menuTitleMargin}));
}

void JEUOverflowMenuCell::touchesBegan(const UITouches& touches, const UIEvent&) {
    // Half the diagonal: a row of 240 by 70 gets a radius of 125.
    inkView_->inkLayer().maxRippleRadius = std::hypot(bounds().width, bounds().height) / 2;
    isTouchDraggingOutsideCell_ = false;
    spreadInk(getTouchPoint(touches));
}

void JEUOverflowMenuCell::touchesMoved(const UITouches& touches, const UIEvent&) {
    const CGPoint point = getTouchPoint(touches);
    const bool outside = !contentView()->frame().contains(point);
    // Only a crossing of the edge gets past this line; moves that stay on one side change nothing.
    if (std::exchange(isTouchDraggingOutsideCell_, outside) == outside) return;
    if (!outside) return spreadInk(point);
    isInkSpreadInFlight_ = false;
    inkView_->evaporateToPoint(point);
}

void JEUOverflowMenuCell::touchesEnded(const UITouches& touches, const UIEvent&) {
    if (!contentView()->frame().contains(getTouchPoint(touches))) return;
    if (isInkSpreadInFlight_)
        shouldPerformDelayedAction_ = true;
    else
        performItemAction();
}

void JEUOverflowMenuCell::touchesCancelled(const UITouches& touches, const UIEvent&) { inkView_->evaporateToPoint(getTouchPoint(touches)); }

void JEUOverflowMenuCell::spreadInk(CGPoint from) {
    isInkSpreadInFlight_ = true;
    inkView_->spreadFromPoint(from, weakly(this, [this] {
                                  isInkSpreadInFlight_ = false;
                                  if (std::exchange(shouldPerformDelayedAction_, false)) performItemAction();
                              }));
}

void JEUOverflowMenuCell::performItemAction() {
    // The command may drop or reuse this cell, so the cell, its item and the menu are held in
    // locals until the end.
    const auto alive = strong(this);
    const auto item = item_;
    const auto menu = containingMenu.lock();
    if (!item || (menu && !menu->isOpen())) return inkView_->evaporateWithCompletion();  // another tap came first while the ink spread
    // An action whose target has gone falls through to the block. With neither, nothing runs, but
    // the menu is still dismissed.
    if (item->action && item->action->target())
        (*item->action)(*item);
    else if (item->actionBlock)
        item->actionBlock();
    inkView_->evaporateWithCompletion();
    if (menu) menu->dismissForAction(item->actionId);
}

}  // namespace dulm
