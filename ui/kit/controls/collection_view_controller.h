#pragma once
#include "platform/ui/collection/collection_view_controller.h"
#include "ui/kit/controls/collection_model.h"
#include "ui/kit/controls/collection_style.h"

namespace dulm {

/// A screen that shows the content objects of a model as a list or a grid, each as high as its class of views says. A subclass sets the
/// model, chooses the looks through the style controller or answers its questions, and acts in `collectionViewDidSelectItem`. Main thread.
class BWLCollectionViewController : public UICollectionViewController,
                                    public BWLCollectionViewStyleDelegate,
                                    public BWLCollectionViewModelDelegate {
public:
    static constexpr double defaultItemHeight = 48;  // where the class of views doesn't say
    BWLCollectionViewController() : UICollectionViewController(make<UICollectionViewFlowLayout>()) {}

    const std::shared_ptr<BWLCollectionViewModel>& model() const { return model_; }  // never null
    void setModel(std::shared_ptr<BWLCollectionViewModel> model);                    // reloads; null: an empty one
    std::shared_ptr<BWLCollectionView> collectionView();                             // loads the view, like the next
    BWLCollectionViewStyleController& styleController() { return collectionView()->styleController(); }
    bool respondsToKeyboardEvents() const { return respondsToKeyboardEvents_; }
    void setRespondsToKeyboardEvents(bool responds);  // keeps what is being edited clear of the keyboard

    void loadView() override;

    size_t numberOfSectionsInCollectionView(UICollectionView&) override { return model_->numberOfSections(); }
    size_t collectionViewNumberOfItemsInSection(UICollectionView&, size_t section) override {
        return model_->numberOfItemsInSection(section);
    }
    std::shared_ptr<UICollectionViewCell> collectionViewCellForItem(UICollectionView& view, const NSIndexPath& path) override;
    std::shared_ptr<UICollectionReusableView> collectionViewViewForSupplementaryElement(UICollectionView& view, const std::string& kind,
                                                                                        const NSIndexPath& path) override;

    std::optional<CGSize> collectionViewSizeForItem(UICollectionView& view, const NSIndexPath& path) override;
    std::optional<UIEdgeInsets> collectionViewInsetForSection(UICollectionView& view, size_t section) override;
    std::optional<double> collectionViewMinimumLineSpacingForSection(UICollectionView&, size_t) override {
        return styleController().itemSpacing();
    }
    std::optional<double> collectionViewMinimumInteritemSpacingForSection(UICollectionView&, size_t) override {
        return styleController().itemSpacing();
    }
    std::optional<CGSize> collectionViewReferenceSizeForHeader(UICollectionView& view, size_t section) override;
    std::optional<CGSize> collectionViewReferenceSizeForFooter(UICollectionView& view, size_t section) override;

    bool collectionViewShouldHighlightItem(UICollectionView& view, const NSIndexPath& path) override;  // not a disabled row
    /// Call it first: a row doesn't stay selected, unless several may be.
    void collectionViewDidSelectItem(UICollectionView& view, const NSIndexPath& path) override;

protected:
    std::shared_ptr<UICollectionView> makeCollectionView(const CGRect& frame) override;

private:
    double widthOfSection(UICollectionView& view, size_t section);
    CGSize sizeOfBand(UICollectionView& view, size_t section, const std::shared_ptr<NSObject>& object);
    void updateKeyboardHandling();

    std::shared_ptr<BWLCollectionViewModel> model_ = make<BWLCollectionViewModel>();
    bool respondsToKeyboardEvents_ = false;
};

}  // namespace dulm
