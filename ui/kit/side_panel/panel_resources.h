#pragma once
#include "ui/kit/core/color_group.h"
#include "ui/kit/core/resources.h"
#include "ui/kit/core/typography.h"

namespace dulm {

// The pictures, texts, fonts and colours of the side panel, its sidebar and its side view. Main thread.

std::shared_ptr<UIImage> panelImageWithResourceName(const std::string& name);
std::shared_ptr<UIImage> panelImageWithResourceName(const std::string& name, const UIColor& tintColor);
inline auto panelImageForSettings() { return panelImageWithResourceName("ic_settings_sm_lightalt"); }
inline auto panelHighlightedImageForSettings() { return panelImageWithResourceName("ic_settings_sm_lightreg"); }
inline auto panelCarouselChevron() { return panelImageWithResourceName("ic_arrow_drop_down_white"); }
inline auto manageProfilesGear() { return panelImageWithResourceName("ic_settings_white", UIColor::colorWithWhite(0.4F)); }
inline auto accountCircle() { return panelImageWithResourceName("ic_account_circle_white", UIColor::colorWithWhite(1, 0.87F)); }

std::string panelStringForKey(const std::string& key);
inline std::string panelManageProfilesString() { return panelStringForKey("QuembaKitPanelManageProfiles"); }
inline std::string panelCarouselViewHeaderNotificationBadgeOverflowTemplateString() {
    return panelStringForKey("QuembaKitPanelCarouselViewHeaderBadgeOverflowTemplateString");
}
inline std::string panelMainOverlayAccessibilityTitleString() { return panelStringForKey("QuembaKitPanelMainOverlayAccessibilityTitle"); }
inline std::string panelAccountsButtonAccessibilityLabelString() {
    return panelStringForKey("QuembaKitPanelAccountsButtonAccessibilityLabel");
}
inline std::string panelCarouselViewHeaderAccessibilityTemplateString() {
    return panelStringForKey("QuembaKitPanelCarouselViewHeaderAccessibilityLabel");
}
inline std::string panelSignInString() { return panelStringForKey("QuembaKitPanelSignIn"); }
inline std::string panelCarouselViewHeaderSelectAccountAccessibilityHintString() {
    return panelStringForKey("QuembaKitPanelCarouselViewChangeAccountAccessibilityHint");
}
inline std::string panelProfileCellAccessibilityHintString() { return panelStringForKey("QuembaKitPanelProfileCellAccessibilityHint"); }

inline UIFont panelFontForSidebarTitle() { return FUETypography::fenlixMediumWithSize(14); }
inline UIFont panelFontForSidebarItem() { return FUETypography::fenlixMediumWithSize(14); }
inline UIFont panelFontForSideViewItemCellTitle() { return FUETypography::buttonFont(); }
inline UIFont panelFontForSideViewItemCellSubtitle() { return FUETypography::captionFont(); }
inline UIFont panelFontForSideViewSectionTitle() { return FUETypography::fenlixMediumWithSize(14); }
inline UIFont panelFontForSideViewProfileCellEmail() { return FUETypography::buttonFont(); }
inline UIFont panelFontForSideViewProfileHeaderLabel() { return FUETypography::body1Font(); }
inline UIFont panelFontForSideViewProfileNameLabel() { return FUETypography::body2Font(); }
inline UIFont panelFontForSideViewNotificationBadgeLabel() { return FUETypography::fenlixMediumWithSize(13); }

inline UIColor panelColorForSidebarBackground() { return UIColor::colorWithWhite(38 / 255.0F); }
inline UIColor panelColorForSidebarItemText() { return FUEResources::sharedInstance().lightTextColor(); }
UIColor panelColorForDividerBackground();
inline UIColor atticPanelColorForSidebarBackground() { return UIColor::whiteColor(); }
inline UIColor atticPanelColorForSidebarItemText() { return UIColor::colorWithWhite(68 / 255.0F); }
inline UIColor atticPanelColorForSidebarTextHighlight() { return UIColor::colorWithRed(66 / 255.0F, 133 / 255.0F, 244 / 255.0F); }
inline UIColor panelColorForSideViewCellText() { return *BWLColorGroup::greyColors()->colorWithTone(9); }
inline UIColor panelColorForSideViewCellTextSubtitle() { return BWLColorGroup::greyColors()->regularColor(); }
inline UIColor panelColorForSideViewSectionText() { return UIColor::colorWithWhite(0.6F); }
inline UIColor panelColorForSideViewCellSelectedBackground() { return UIColor::colorWithWhite(240 / 255.0F); }
inline UIColor panelColorForSideViewItemSectionHeaderView() { return BWLColorGroup::greyColors()->lighterColor(); }
inline UIColor panelColorForSideViewProfileHeaderLabel() { return UIColor::whiteColor(); }
inline UIColor panelColorForSideViewProfileNameLabel() { return UIColor::whiteColor(); }
inline UIColor panelColorForSideViewNotificationLabelText() { return UIColor::blackColor(); }
inline UIColor panelColorForSideViewNotificationLabelBackground() { return UIColor::whiteColor(); }
inline UIColor panelColorForCollectionBackground() { return UIColor::whiteColor(); }

}  // namespace dulm
