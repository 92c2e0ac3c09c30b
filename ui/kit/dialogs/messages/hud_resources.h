#pragma once
#include "ui/kit/core/resources.h"
#include "ui/kit/core/typography.h"

namespace dulm {

// The looks of messages. The colours may be asked for on any thread.

inline UIColor hudShadowColor() { return UIColor::blackColor(); }
inline UIColor hudBackgroundColor() { return UIColor::colorWithRed(50 / 255.0F, 50 / 255.0F, 50 / 255.0F); }
inline UIColor hudTextColor() { return UIColor::whiteColor(); }
inline UIColor hudSeparatorColor() { return UIColor::colorWithWhite(1, 0.5); }
inline UIColor hudButtonTextColor() { return UIColor::colorWithWhite(1, 0.6F); }
inline UIColor hudButtonTextColorHighlighted() { return UIColor::whiteColor(); }
inline UIFont hudTextFont() { return FUETypography::body1Font(); }
inline UIFont hudTextFontBold() { return FUETypography::body2Font(); }
inline UIFont hudButtonFont() { return FUETypography::buttonFont(); }

inline std::optional<std::string> hudMessageViewTitleA11yHint() {
    return FUEResources::sharedInstance().stringForKey("QuembaKitHUDMessageViewTitleVoiceoverHint", "QuembaKitHUD.bundle");
}

}  // namespace dulm
