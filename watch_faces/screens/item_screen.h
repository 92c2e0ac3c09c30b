#pragma once
#include "platform/ui/constraints/layout_constraint.h"
#include "platform/ui/image_view.h"
#include "platform/ui/view_controller.h"
#include "watch_faces/model/package.h"
#include "watch_faces/screens/awaited_previews.h"

namespace dulm {

/// The page of one package of the store: its banner, title, installation bar and details, one under the other. Main thread.
class BXEWatchFaceStoreItemViewController : public UIViewController {
public:
    explicit BXEWatchFaceStoreItemViewController(BXRWatchFacePackage::Ref package);
    void viewDidLoad() override;
    UIStatusBarStyle preferredStatusBarStyle() const override { return UIStatusBarStyleDefault; }  // whatever the maker's colours

private:
    void populateScrollView(UIView& scrollView);
    const BXRWatchFacePackage::Ref package_;
};

/// A package's preview, beside its title and its developer's name. Main thread.
class BXEWatchFaceTitleBarView : public UIView {
public:
    explicit BXEWatchFaceTitleBarView(BXRWatchFacePackage::Ref package);

private:
    void didMake() override;
    const BXRWatchFacePackage::Ref package_;
    const std::shared_ptr<UIImageView> iconView_ = make<UIImageView>();
    AwaitedPreviews preview_;
};

/// A picture from the web, as high as its width asks for, and a little darker at its top. Without one it has no height, but while it is
/// fetched it has its room, so that nothing below moves away from a finger. Main thread.
class BXEWatchFacePromoBannerView : public UIView {
public:
    explicit BXEWatchFacePromoBannerView(NSURL imageURL);
    void layoutSubviews() override;

private:
    void didMake() override;
    void asynchronouslyLoadBanner();

    const NSURL imageURL_;
    const std::shared_ptr<UIImageView> bannerImageView_ = make<UIImageView>();
    const std::shared_ptr<UIView> viewProtectionGradient_ = make<UIView>();
    std::shared_ptr<NSLayoutConstraint> height_;
    bool isAwaited_ = true;  // until the first answer
    JEUNetworkRetry retry_;
};

}  // namespace dulm
