#pragma once
#include "watch_faces/screens/item_gallery.h"

namespace dulm {

/// What a package says of itself, stacked from the top; its view is as high as that takes. Laid out once. Main thread.
class BXEWatchFaceStoreItemDetailsViewController : public UIViewController, public BXEWatchFaceStoreItemGalleryDelegate {
public:
    enum Style : int32_t {
        Main,  // on the package's page: with pictures, the developer's links, and a button that leads to the other style
        Full   // with the whole description, and facts such as version and size
    };
    BXEWatchFaceStoreItemDetailsViewController(BXRWatchFacePackage::Ref package, Style style)
        : package_(std::move(package)), style_(style) {}

    void viewDidLoad() override;
    UIStatusBarStyle preferredStatusBarStyle() const override;
    void didSelectGalleryItemAtIndex(size_t index) override;

private:
    using View = std::shared_ptr<UIView>;
    /// Under the last one. The equations, which call it "current", place it sideways.
    void stack(const View& view, double margin, std::vector<std::string> equations);
    void stackDividerBar(double margin);
    void stackText(const View& label, double margin);
    void stackDescriptions();
    void stackReadMoreButton();
    void stackPreviewGallery();
    void stackRows(const std::vector<View>& rows, double margin, double spacing);
    void setUpDeveloperSectionLabelAndButtons();
    void setUpDeveloperSectionWithMetadataListing();

    void userDidSelectReadMoreButton();
    void userDidSelectReadMoreCloseButton();
    void userDidSelectPermissionDetails();
    void closeGallery() { dismissViewControllerAnimated(true); }

    const BXRWatchFacePackage::Ref package_;
    const Style style_;
    View currentBottomView_;
};

}  // namespace dulm
