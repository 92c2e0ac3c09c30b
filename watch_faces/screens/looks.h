#pragma once
#include "platform/ui/bar_button_item.h"
#include "ui/framework/labels/label.h"
#include "ui/kit/navigation/navigation_style.h"
#include "watch_link/settings/oem_customizations.h"

namespace dulm {

// What the screens of watch faces look like: as the watch's maker wishes, and else as they say themselves. Main thread.

using MakersColor = std::optional<UIColor> (*)(NSUserDefaults&);
inline std::optional<UIColor> makersColor(MakersColor color) { return color(NSUserDefaults::standardUserDefaults()); }
UIColor makersColorOr(MakersColor color, uint32_t fallbackRGB);
inline UIColor watchFaceScreenBackground() { return makersColorOr(bxr_mainBackgroundColor, 0xF8F8F8); }

inline UIStatusBarStyle makersStatusBarStyle() { return bxr_statusBarStyle(NSUserDefaults::standardUserDefaults()); }
FUENavigationStyleRef makersNavigationStyle();
std::shared_ptr<UIBarButtonItem> itemForMakersHeader(int32_t iconType, UIAction action);  // white or black, like the status bar

double longestSideOfScreen();  // however the phone is held

template <class Label = BXRLabel>
std::shared_ptr<Label> watchFaceLabel(const std::string& text, const UIFont& font, const UIColor& color) {
    const auto label = make<Label>();
    label->setFont(font);
    label->setTextColor(color);
    label->setText(text);
    return label;
}

}  // namespace dulm
