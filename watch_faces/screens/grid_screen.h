/*
 * Gives two screens a common base that turns a list of faces into grid items and shows them. A
 * subclass hands its list to `showWatchFaces`, which builds the items, replaces the model and then
 * awaits the previews. Subclasses override the hooks for colours and setup, and receive taps
 * through the delegate the items carry.
 */
#pragma once
#include "ui/kit/controls/collection_view_controller.h"
#include "ui/kit/navigation/navigation_customization.h"
#include "watch_faces/model/frame_image_fetcher.h"
#include "watch_faces/screens/awaited_previews.h"
#include "watch_faces/screens/grid_item.h"

namespace dulm {

/// What the screen of the installed faces and that of the store have in common: three columns of faces, which follow the frame of the
/// watch and its maker's colours. Main thread.
class WatchFaceGridScreen : public BWLCollectionViewController,
                            public FUENavigationCustomization,
                            public BXEWatchFaceItemButtonViewDelegate,
                            public BXEWatchFaceFrameImageListener {
public:
    void viewDidLoad() override;
    void viewDidAppear(bool animated) override;
    FUENavigationStyleRef navigationStyle() override;
    UIStatusBarStyle preferredStatusBarStyle() const override;
    void watchFaceFrameImageDidChange() override { collectionView()->reloadData(); }

    std::optional<CGSize> collectionViewSizeForItem(UICollectionView&, const NSIndexPath&) override;
    std::optional<UIEdgeInsets> collectionViewInsetForSection(UICollectionView&, size_t) override;
    std::optional<double> collectionViewMinimumLineSpacingForSection(UICollectionView&, size_t) override;

protected:
    virtual void oemSetupDidComplete() { applyOEMColors(); }
    virtual void applyOEMColors();

    // The type of the face picks the constructor of the item. The item copies the background
    // colour of this moment, so colours have to be applied before items are made.
    template <class Face>
    BWLCollectionViewModel::Object objectForWatchFace(const Face& face) {
        return make<BXEWatchFaceItemButtonViewObject>(face, weak(this), collectionView()->backgroundColor());
    }
    // Items keep the order of the list, and an empty list gives an empty grid. The whole model is
    // replaced, never merged with the former one.
    template <class Face>
    void showWatchFaces(const std::vector<Face>& faces) {
        BWLCollectionViewModel::SectionedArray items;
        for (const Face& face : faces) items.emplace_back(objectForWatchFace(face));
        setModel(make<BWLCollectionViewModel>(items, weak(this)));
        previews_.await({faces.begin(), faces.end()});
    }

private:
    void updateHeader();
    AwaitedPreviews previews_;
};

}  // namespace dulm
