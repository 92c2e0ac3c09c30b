/*
 * Shows one face of the watch or one package of the store as a cell with preview, title and
 * spinner. The object holds either a face or a package, and the stream of its previews. The view
 * takes text, colours and shape from the object when it is given one, and places its parts at
 * layout. Cells are reused, so these are set anew for the next object, and late previews are
 * checked against the present one. The watch's frame is shared by the cells and changes both their
 * height and their layout.
 */
#include "watch_faces/screens/grid_item.h"

#include "platform/text/strings_table.h"
#include "platform/ui/gesture_recognizer.h"
#include "ui/framework/base/geometry.h"
#include "ui/kit/dialogs/messages/hud_manager.h"
#include "watch_faces/model/frame_image_fetcher.h"
#include "watch_faces/screens/looks.h"
#include "watch_link/wearable_service.h"

namespace dulm {

constexpr double plainItemHeight = 132, framedItemHeight = 144;
constexpr double itemPreviewTop = 10, itemFrameWidth = 80;
constexpr double itemTitleMargin = 8, itemTitleHeight = 40, plainPackageTitleHeight = 50;

static BXRWatchFaceFrameImageFetcher& watchFrames() { return BXRWatchFaceFrameImageFetcher::sharedInstance(); }

// The object

BXEWatchFaceItemButtonViewObject::BXEWatchFaceItemButtonViewObject(BXRInstalledWatchFace::Ref face, Delegate delegate,
                                                                   std::optional<UIColor> parentBackgroundColor)
    : installedWatchFace(std::move(face)),
      delegate(std::move(delegate)),
      parentBackgroundColor(std::move(parentBackgroundColor)),
      previewImageStream(installedWatchFace->previewImageStream()) {}

// Reads the package from the member, as the argument has been moved from by then. This needs
// previewImageStream to be declared after watchFacePackage, since members are initialised in the
// order of their declaration.
BXEWatchFaceItemButtonViewObject::BXEWatchFaceItemButtonViewObject(BXRWatchFacePackage::Ref package, Delegate delegate,
                                                                   std::optional<UIColor> parentBackgroundColor)
    : watchFacePackage(std::move(package)),
      delegate(std::move(delegate)),
      parentBackgroundColor(std::move(parentBackgroundColor)),
      previewImageStream(watchFacePackage->previewImageStream()) {}

ContentViewClass BXEWatchFaceItemButtonViewObject::contentViewClass() const { return ContentViewClass::of<BXEWatchFaceItemButtonView>(); }

BXRWatchFacePreviewImage::Ref BXEWatchFaceItemButtonViewObject::previewImage() const {
    return installedWatchFace ? installedWatchFace->previewImage() : watchFacePackage->previewImage();
}

// The view

double BXEWatchFaceItemButtonView::preferredHeight() { return watchFrames().hasCustomFrameImage() ? framedItemHeight : plainItemHeight; }

BXEWatchFaceItemButtonView::BXEWatchFaceItemButtonView(const CGRect& frame) : FUEBaseContentView(frame) {
    label_->setNumberOfLines(2);
    spinner_->setStrokeColorGroup(BWLColorGroup::quembaBlueColors());
    // The preview lies inside the frame's view, so its position is given in those coordinates.
    frameImageView_->addSubview(imageView_);
    for (const auto& part : std::vector<std::shared_ptr<UIView>>{frameImageView_, labelBackgroundView_, label_, spinner_}) {
        part->setUserInteractionEnabled(false);
        addSubview(part);
    }
    setIsAccessibilityElement(true);
}

void BXEWatchFaceItemButtonView::didMake() {
    FUEBaseContentView::didMake();
    const auto tap = make<UITapGestureRecognizer>();
    tap->addTarget({this, &BXEWatchFaceItemButtonView::buttonWasTapped});
    addGestureRecognizer(tap);
}

void BXEWatchFaceItemButtonView::prepareForReuse() {
    FUEBaseContentView::prepareForReuse();
    // Needed because updateViewWithObject starts the spinner but doesn't stop it, and the next
    // object may be idle.
    spinner_->stopAnimatingImmediately();
}

void BXEWatchFaceItemButtonView::updateViewWithObject(const std::shared_ptr<NSObject>& object) {
    FUEBaseContentView::updateViewWithObject(object);
    const auto item = objectAs<Item>();
    if (!item) return;
    label_->setText(item->getTitle());
    setAccessibilityLabel(item->getTitle());
    setAccessibilityTraits(UIAccessibilityTraitButton |
                           (item->isActiveWatchFace() ? UIAccessibilityTraitSelected : UIAccessibilityTraitNone));
    followPreview(*item);
    applyShape(*item);
    applyOEMColors(*item);
    if (item->isInstalledWatchFace() && item->installedWatchFace->activating()) spinner_->startAnimating();
    setNeedsLayout();
}

void BXEWatchFaceItemButtonView::followPreview(Item& item) {
    const auto show = [this, owner = &item](const BXRWatchFacePreviewImage::Ref& preview) {
        if (object().get() == owner) imageView_->setImage(preview ? preview->image() : nullptr);  // else the cell has been used again
    };
    show(item.previewImage());  // the stream's first word comes a frame too late
    // The item is the subscriber, so the subscription can outlast its stay in this cell; hence the
    // check of the owner in show. The view is held only weakly.
    item.previewImageStream.subscribe(&item, std::function<void(const BXRWatchFacePreviewImage::Ref&)>(weakly(this, show)), mainQueue());
}

// Both branches set the same properties, as the cell may have shown the other kind before.
void BXEWatchFaceItemButtonView::applyShape(const Item& item) {
    const auto castShadow = [this](double opacity, double depth) {
        layer()->setShadowOpacity(opacity);
        layer()->setShadowOffset({0, depth});
        layer()->setShadowRadius(depth);
    };
    if (item.isInstalledWatchFace()) {
        label_->setFont(FUETypography::fenlixRegularWithSize(12));
        label_->setTextAlignment(NSTextAlignmentCenter);
        // An opacity of 0 takes away the shadow of a face that is no longer active.
        castShadow(item.isActiveWatchFace() ? 0.16 : 0, 3);
        layer()->setCornerRadius(0);
    } else {
        label_->setFont(FUETypography::fenlixRegularWithSize(watchFrames().hasCustomFrameImage() ? 12 : 14));
        label_->setTextAlignment(NSTextAlignmentLeft);
        castShadow(0.12, 1);
        layer()->setCornerRadius(2);
    }
}

void BXEWatchFaceItemButtonView::applyOEMColors(const Item& item) {
    const bool isInstalled = item.isInstalledWatchFace();
    // Where the maker gives no colour, an active face stands out in white against the grey of the
    // other installed ones, and a package is white.
    const UIColor ground = item.isActiveWatchFace()
                               ? makersColorOr(bxr_activeWatchFaceBackgroundColor, 0xFFFFFF)
                               : makersColorOr(bxr_inactiveWatchFaceBackgroundColor, isInstalled ? 0xDDDDDC : 0xFFFFFF);
    setBackgroundColor(ground);
    // Nearly opaque, since the strip can cover the foot of the frame: one 120 high ends at 130,
    // while the strip of a cell 144 high begins at 104.
    labelBackgroundView_->setBackgroundColor(ground.colorWithAlphaComponent(0.95));
    label_->setTextColor(makersColorOr(bxr_watchFaceTitleTextColor, isInstalled ? 0x8D8D8D : 0x313131));
}

void BXEWatchFaceItemButtonView::layoutSubviews() {
    const auto item = objectAs<Item>();
    if (!item) return;
    if (const auto cell = superview()) {
        cell->setClipsToBounds(false);  // for the shadow
        cell->setBackgroundColor(item->parentBackgroundColor);
    }
    const bool isFramed = watchFrames().hasCustomFrameImage();
    if (isFramed) {
        layoutSubviewsWithCustomFrameImage();
    } else {
        layoutSubviewsWithoutCustomFrameImage();
        // Asked at each layout without a frame, so the fetcher itself has to space out the
        // requests.
        watchFrames().fetchFrameImageIfReady();
    }
    // isFramed keeps its value even if the framed layout fell back to the plain one, so a
    // package's title then gets 40 points and not 50.
    const double titleHeight = isFramed || item->isInstalledWatchFace() ? itemTitleHeight : plainPackageTitleHeight;
    label_->setFrame({itemTitleMargin, bounds().height - titleHeight, bounds().width - 2 * itemTitleMargin, titleHeight});
    spinner_->setFrame(bounds());
}

void BXEWatchFaceItemButtonView::layoutSubviewsWithCustomFrameImage() {
    const CGSize source = watchFrames().unstretchedSizeOfCurrentFrameImage();
    // A picture of 200 by 230 becomes 80 by 92. The check of the width avoids a division by zero.
    const CGSize size{itemFrameWidth, source.width > 0 ? JEURoundToPixel(source.height / source.width * itemFrameWidth) : 0};
    const auto frame = watchFrames().currentFrameImageForSize(size);
    if (!frame) return layoutSubviewsWithoutCustomFrameImage();  // the host's picture is no nine-patch
    frameImageView_->setFrame({{JEURoundToPixel((bounds().width - size.width) / 2), itemPreviewTop}, size});
    frameImageView_->setImage(frame->image());
    imageView_->setFrame(frame->contentArea());
    labelBackgroundView_->setFrame({0, bounds().height - itemTitleHeight, bounds().width, itemTitleHeight});
}

void BXEWatchFaceItemButtonView::layoutSubviewsWithoutCustomFrameImage() {
    frameImageView_->setImage(nullptr);
    frameImageView_->setFrame({{(bounds().width - imageSize().width) / 2, itemPreviewTop}, imageSize()});
    imageView_->setFrame(frameImageView_->bounds());
    // Empties the strip that a framed layout may have left behind.
    labelBackgroundView_->setFrame({});
}

void BXEWatchFaceItemButtonView::buttonWasTapped() {
    const auto item = objectAs<Item>();
    const auto delegate = item ? item->delegate.lock() : nullptr;
    if (!delegate || item->isActiveWatchFace()) return;
    if (!item->isInstalledWatchFace()) return delegate->packageWasSelected(item->watchFacePackage);
    // The delegate goes first, because what it does shows in activating: a face that has begun to
    // change gets the spinner. Otherwise a missing connection is given as the reason, and with a
    // connection nothing is said here.
    delegate->watchFaceWasSelected(item->installedWatchFace);
    if (item->installedWatchFace->activating()) return spinner_->startAnimating();
    if (BXRWearableService::sharedInstance().connectionState() == BXRConnectionStateConnected) return;
    FUEHUDManager::showMessage(
        FUEHUDMessage::messageWithText(localizedStringForKey("WATCH_FACE_NEEDS_WATCH", "The watch isn't connected.")));
}

}  // namespace dulm
