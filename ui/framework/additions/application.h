#pragma once
#include "platform/ui/application.h"

namespace dulm {

// The status bar and the battery, as screens want to know them. Main thread.

constexpr double JEUSingleStatusBarHeight = 20;

inline double statusBarHeight(const UIApplication& application) {
    return std::min(statusBarFrame(application).width, statusBarFrame(application).height);
}
inline bool isStatusBarDoubleHeight(const UIApplication& application) { return statusBarHeight(application) > JEUSingleStatusBarHeight; }

/// Null while it is hidden.
inline std::shared_ptr<UIView> statusBarSnapshotAfterScreenUpdate(const UIApplication& application, bool afterUpdate) {
    if (isStatusBarHidden(application)) return nullptr;
    if (afterUpdate) UIScreen::mainScreen().layoutIfNeeded();
    const auto screen = UIScreen::mainScreen().snapshotView();
    const auto strip = make<UIView>(CGRect(screen->bounds().origin(), {screen->bounds().width, JEUSingleStatusBarHeight}));
    strip->setClipsToBounds(true);
    strip->addSubview(screen);
    return strip;
}
inline std::shared_ptr<UIView> statusBarSnapshot(const UIApplication& application) {
    return statusBarSnapshotAfterScreenUpdate(application, false);
}

// The clock of the layers that the windows hang under
inline void syncWindowTimeOffsetsToKeyWindow(const UIApplication& application) {
    const auto key = keyWindow(application);
    if (!key || !key->layer()->superlayer()) return;
    const double timeOffset = key->layer()->superlayer()->timing().timeOffset;
    for (auto& window : windows(application))
        if (const auto above = window->layer()->superlayer()) above->setTimeOffset(timeOffset);
}
inline void resetWindowTimeOffsetsToZero(const UIApplication&) { UIScreen::mainScreen().layer()->setTimeOffset(0); }

/// In per cent; -100 while nobody knows.
inline int64_t batteryLevelIntegerValue(const UIDevice& device) { return int64_t(device.batteryLevel() * 100.0F); }

}  // namespace dulm
