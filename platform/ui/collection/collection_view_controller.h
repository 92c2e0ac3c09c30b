/*
 * Ties one layout, fixed at construction, to a collection view that is made when the view loads.
 * Subclasses fill it by overriding the data source and delegate methods.
 */
#pragma once
#include "platform/ui/collection/flow_layout.h"
#include "platform/ui/view_controller.h"

namespace dulm {

/// A screen that a collection fills, and its data source and delegate.
class UICollectionViewController : public UIViewController, public UICollectionViewDataSource, public UICollectionViewDelegateFlowLayout {
public:
    explicit UICollectionViewController(std::shared_ptr<UICollectionViewLayout> layout) : layout_(std::move(layout)) {}
    const std::shared_ptr<UICollectionViewLayout>& collectionViewLayout() const { return layout_; }
    const std::shared_ptr<UICollectionView>& collectionView();  // loads the view
    bool clearsSelectionOnViewWillAppear = true;

    void loadView() override;
    void viewWillAppear(bool animated) override;

protected:
    // Called by `loadView`, once the view has bounds. An override gets the layout from
    // `collectionViewLayout`, as `layout_` is private.
    virtual std::shared_ptr<UICollectionView> makeCollectionView(const CGRect& frame) { return make<UICollectionView>(frame, layout_); }

private:
    const std::shared_ptr<UICollectionViewLayout> layout_;
    std::shared_ptr<UICollectionView> collectionView_;
};

}  // namespace dulm
