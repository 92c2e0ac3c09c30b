/*
 * Shows a spinner in the middle of a row while content is loading. The row object names its view
 * and cell classes and carries the padding from which the view computes its height. The spinner
 * starts in the constructor and on each update, and setHidden stops and restarts it.
 */
#include "ui/kit/rows/loading_row.h"

#include "ui/kit/rows/cards/card_cell.h"

namespace dulm {

ContentViewClass FUELoadingContentViewObject::contentViewClass() const { return ContentViewClass::of<FUELoadingContentView>(); }
CellClass FUELoadingContentViewObject::cellClass() const { return CellClass::of<FUECardTableViewCell>(); }

FUELoadingContentView::FUELoadingContentView(const CGRect& frame) : FUEBaseContentView(frame) {
    setAccessibilityIdentifier(automationIdentifier);
    setIsAccessibilityElement(true);
    activityIndicatorView_->sizeToFit();
    activityIndicatorView_->startAnimating();
    addSubview(activityIndicatorView_);
}

// The width plays no part. With the default padding of 32 above and below, the row is 64 higher
// than the spinner; an object of another class gets the bare spinner height.
std::optional<double> FUELoadingContentView::heightForObject(const NSObject& object, double) const {
    const auto* loading = dynamic_cast<const FUELoadingContentViewObject*>(&object);
    return BWLActivityIndicator::defaultHeight + (loading ? loading->padding.top + loading->padding.bottom : 0);
}

void FUELoadingContentView::updateViewWithObject(const std::shared_ptr<NSObject>& object) {
    FUEBaseContentView::updateViewWithObject(object);
    // An object without an identifier of its own brings the default back, so a reused view doesn't
    // keep the identifier of an earlier row.
    if (const auto named = objectAs<UIAccessibility>())
        setAccessibilityIdentifier(named->accessibilityIdentifier().value_or(automationIdentifier));
    activityIndicatorView_->startAnimating();
}

void FUELoadingContentView::setHidden(bool hidden) {
    // The animation is touched only when its state has to change, so repeated calls with the same
    // value don't restart a running spinner.
    if (hidden && activityIndicatorView_->isAnimating()) activityIndicatorView_->stopAnimating();
    if (!hidden && !activityIndicatorView_->isAnimating()) activityIndicatorView_->startAnimating();
    FUEBaseContentView::setHidden(hidden);
}

void FUELoadingContentView::layoutSubviews() {
    // The size comes from sizeToFit in the constructor; only the position changes here, rounded
    // down to whole points.
    const CGSize size = activityIndicatorView_->frame().size();
    activityIndicatorView_->setFrame(
        {{std::floor((bounds().width - size.width) / 2), std::floor((bounds().height - size.height) / 2)}, size});
}

}  // namespace dulm
