#pragma once
#include "platform/ui/collection/collection_view.h"
#include "platform/ui/view_controller.h"
#include "ui/framework/menu/overflow_menu_item.h"

namespace dulm {

class JEUOverflowMenuController;

class JEUOverflowMenuControllerDelegate {
public:
    virtual ~JEUOverflowMenuControllerDelegate() = default;
    /// Whenever it closes; without an identifier when nothing was chosen.
    virtual void overflowMenuControllerWillDismissMenu(JEUOverflowMenuController& menu, const std::optional<std::string>& afterAction) = 0;
};

/// The short list of commands that unfolds from a button, over the application's window. Its screen makes it once and keeps it; a tap on
/// a command or beside the list closes it. Main thread.
class JEUOverflowMenuController : public UIViewController, public UICollectionViewDataSource {
public:
    using Item = std::shared_ptr<JEUOverflowMenuItem>;
    using ActionId = JEUOverflowMenuItem::ActionId;
    enum AnchorPosition : int64_t { TopRight, TopLeft };  // the corner that lies at the anchor

    std::weak_ptr<JEUOverflowMenuControllerDelegate> delegate;
    Item addItemWithTitle(const std::string& title, const ActionId& actionId, UIAction action);
    Item addItemWithTitle(const std::string& title, const ActionId& actionId, Job actionBlock);
    const std::vector<Item>& menuItems() const { return menuItems_; }

    void presentFromAnchorPoint(CGPoint pointInWindow, int64_t anchorPosition = TopRight);
    bool isOpen() const { return isOpen_; }  // no longer while it rolls up
    void dismiss() { dismissForAction(std::nullopt); }
    void dismissForAction(const ActionId& actionId);
    const std::shared_ptr<UIView>& menuClipView() const { return menuClipView_; }

    void viewDidLoad() override;
    bool accessibilityPerformEscape() override;
    size_t collectionViewNumberOfItemsInSection(UICollectionView&, size_t) override { return menuItems_.size(); }
    std::shared_ptr<UICollectionViewCell> collectionViewCellForItem(UICollectionView& list, const NSIndexPath& path) override;

private:
    void buildList();
    void animateCollectionViewContent();

    std::vector<Item> menuItems_;
    const std::shared_ptr<UIView> scrim_ = make<UIView>(), menuShadowView_ = make<UIView>(), menuClipView_ = make<UIView>();
    std::shared_ptr<UICollectionView> menuCollectionView_;
    uint64_t presentations_ = 0;
    bool isOpen_ = false;
};

}  // namespace dulm
