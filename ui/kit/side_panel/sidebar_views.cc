/*
 * Builds the fixed parts around a sidebar's rows: a header with a title in either look, and a
 * footer with the settings button. Subviews are placed once, from the frame given to the
 * constructor, and autoresizing masks adapt them afterwards, so that frame has to have a real size
 * by then.
 */
#include "ui/kit/side_panel/sidebar_views.h"

#include "ui/kit/core/icon.h"
#include "ui/kit/side_panel/panel_resources.h"

namespace dulm {

constexpr double dividerThickness = 2;

FUESidebarHeaderView::FUESidebarHeaderView(const CGRect& frame, FUESidebarAppearance appearance) : UIView(frame) {
    const bool isAttic = appearance == FUESidebarAppearanceAttic;
    const double width = bounds().width, height = bounds().height;
    setBackgroundColor(isAttic ? atticPanelColorForSidebarBackground() : panelColorForSidebarBackground());
    // Has no height until a picture is set.
    backgroundView_->setFrame({0, 0, width, 0});
    backgroundView_->autoresizingMask = UIViewAutoresizingFlexibleWidth;
    if (isAttic) addSubview(backgroundView_);

    // A label centres its text vertically, so in a light header 160 high, starting at 54 puts the
    // title's middle at 54 + 80 = 134, near the bottom.
    titleLabel_->setFrame({isAttic ? 16.0 : 29, isAttic ? 54.0 : 0, width - 29, height});
    titleLabel_->autoresizingMask = UIViewAutoresizingFlexibleWidth;
    titleLabel_->setFont(isAttic ? panelFontForSidebarTitle() : FUETypography::fenlixMediumWithSize(16));
    titleLabel_->setTextColor(UIColor::whiteColor());
    addSubview(titleLabel_);

    dividerView_->setFrame({0, height - dividerThickness, width, dividerThickness});
    dividerView_->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleTopMargin;
    dividerView_->setBackgroundColor(panelColorForDividerBackground());
    // In the light look the divider exists without being added, so setBorderlessHeader() changes
    // nothing to be seen there.
    if (!isAttic) addSubview(dividerView_);
}

void FUESidebarHeaderView::setHeaderBackgroundImage(const std::shared_ptr<UIImage>& image) {
    const CGRect place = backgroundView_->frame();
    // The height follows the picture and not the header; null brings it back to 0.
    backgroundView_->setFrame({place.x, place.y, place.width, image ? image->size().height : 0});
    backgroundView_->setImage(image);
}

FUESidebarFooterView::FUESidebarFooterView(const CGRect& frame) : UIView(frame) {
    constexpr double buttonSize = 40;
    setBackgroundColor(panelColorForSidebarBackground());
    settingsButton_->setImage(panelImageForSettings(), UIControlStateNormal);
    settingsButton_->setImage(panelHighlightedImageForSettings(), UIControlStateHighlighted);
    settingsButton_->setAccessibilityLabel(BWLIcon::accessibilityLabelForType(BWLIconSettings));
    // Rounded down to a whole point: a footer 46 high gives 3, one of 45 gives 2 and not 2.5.
    settingsButton_->setFrame({20, std::floor((bounds().height - buttonSize) / 2), buttonSize, buttonSize});
    // Free margins above and below keep the button centred vertically, and the one on the right
    // keeps it 20 from the left edge.
    settingsButton_->autoresizingMask =
        UIViewAutoresizingFlexibleRightMargin | UIViewAutoresizingFlexibleTopMargin | UIViewAutoresizingFlexibleBottomMargin;
    addSubview(settingsButton_);

    const auto divider = make<UIView>(CGRect(0, 0, bounds().width, dividerThickness));
    divider->autoresizingMask = UIViewAutoresizingFlexibleWidth;
    divider->setBackgroundColor(panelColorForDividerBackground());
    addSubview(divider);
}

}  // namespace dulm
