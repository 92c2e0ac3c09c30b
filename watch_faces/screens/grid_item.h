#pragma once
#include "platform/ui/image_view.h"
#include "ui/framework/labels/label.h"
#include "ui/kit/core/activity_indicator.h"
#include "ui/kit/rows/content_view.h"
#include "watch_faces/model/installed_watch_faces.h"
#include "watch_faces/model/package.h"

namespace dulm {

class BXEWatchFaceItemButtonViewDelegate {
public:
    virtual ~BXEWatchFaceItemButtonViewDelegate() = default;
    virtual void watchFaceWasSelected(const BXRInstalledWatchFace::Ref&) {}  // never the active one
    virtual void packageWasSelected(const BXRWatchFacePackage::Ref&) {}
};

/// An item of a grid of faces: a face on the watch, or a package in the store. Main thread.
class BXEWatchFaceItemButtonViewObject : public FUEBaseContentViewObject {
public:
    using Delegate = std::weak_ptr<BXEWatchFaceItemButtonViewDelegate>;
    BXEWatchFaceItemButtonViewObject(BXRInstalledWatchFace::Ref face, Delegate delegate, std::optional<UIColor> parentBackgroundColor);
    BXEWatchFaceItemButtonViewObject(BXRWatchFacePackage::Ref package, Delegate delegate, std::optional<UIColor> parentBackgroundColor);

    const BXRInstalledWatchFace::Ref installedWatchFace;  // one of these two is null
    const BXRWatchFacePackage::Ref watchFacePackage;
    const Delegate delegate;
    const std::optional<UIColor> parentBackgroundColor;
    /// Kept, for a face makes a new stream whenever it is asked, and a subscription replaces another only within one.
    const Stream<BXRWatchFacePreviewImage::Ref> previewImageStream;

    ContentViewClass contentViewClass() const override;
    std::string getTitle() const { return installedWatchFace ? installedWatchFace->title() : watchFacePackage->title(); }
    bool isInstalledWatchFace() const { return installedWatchFace != nullptr; }
    bool isActiveWatchFace() const { return installedWatchFace && installedWatchFace->active(); }
    BXRWatchFacePreviewImage::Ref previewImage() const;
};

/// A face's preview over its title, in the frame of the paired watch where there is one. The active face is lifted by a shadow; one that
/// was tapped shows a spinner until its grid is rebuilt. Main thread.
class BXEWatchFaceItemButtonView : public FUEBaseContentView {
public:
    explicit BXEWatchFaceItemButtonView(const CGRect& frame = {});
    static constexpr CGSize imageSize() { return {72, 72}; }  // without a frame
    static double preferredHeight();

    const std::shared_ptr<UIImageView>& imageView() const { return imageView_; }
    const std::shared_ptr<BWLActivityIndicator>& spinner() const { return spinner_; }

    void updateViewWithObject(const std::shared_ptr<NSObject>& object) override;
    void prepareForReuse() override;
    std::optional<double> heightForObject(const NSObject&, double) const override { return preferredHeight(); }
    void layoutSubviews() override;

private:
    using Item = BXEWatchFaceItemButtonViewObject;
    void didMake() override;
    void followPreview(Item& item);
    void applyShape(const Item& item);
    void applyOEMColors(const Item& item);
    void layoutSubviewsWithCustomFrameImage();
    void layoutSubviewsWithoutCustomFrameImage();
    void buttonWasTapped();

    const std::shared_ptr<UIImageView> frameImageView_ = make<UIImageView>(), imageView_ = make<UIImageView>();
    const std::shared_ptr<UIView> labelBackgroundView_ = make<UIView>();
    const std::shared_ptr<BXRLabel> label_ = make<BXRLabel>();
    const std::shared_ptr<BWLActivityIndicator> spinner_ = make<BWLActivityIndicator>();
};

}  // namespace dulm
