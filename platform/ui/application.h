/*
 * Answers an application's questions about its windows and status bar by asking the main screen;
 * the application passed in is never read. The layout direction alone comes from elsewhere, from
 * the languages the user prefers.
 */
#pragma once
#include "platform/system/application.h"
#include "platform/text/locale.h"
#include "platform/ui/window.h"

namespace dulm {

// What the application knows of its screen. All of it is the screen's; these are the names by which it is asked for.

inline std::shared_ptr<UIWindow> keyWindow(const UIApplication&) { return UIScreen::mainScreen().keyWindow(); }
inline const std::vector<std::shared_ptr<UIWindow>>& windows(const UIApplication&) { return UIScreen::mainScreen().windows(); }
inline CGRect statusBarFrame(const UIApplication&) { return UIScreen::mainScreen().statusBarFrame(); }
inline bool isStatusBarHidden(const UIApplication&) { return UIScreen::mainScreen().isStatusBarHidden(); }
inline void setStatusBarHidden(UIApplication&, bool hidden) { UIScreen::mainScreen().setStatusBarHidden(hidden); }
inline UIStatusBarStyle statusBarStyle(const UIApplication&) { return UIScreen::mainScreen().statusBarStyle(); }
inline void setStatusBarStyle(UIApplication&, UIStatusBarStyle style) { UIScreen::mainScreen().setStatusBarStyle(style); }

enum UIUserInterfaceLayoutDirection { UIUserInterfaceLayoutDirectionLeftToRight, UIUserInterfaceLayoutDirectionRightToLeft };
inline UIUserInterfaceLayoutDirection userInterfaceLayoutDirection(const UIApplication&) {
    const auto languages = NSLocale::preferredLanguages();
    // Only the first language counts: Arabic before English gives right to left, English before
    // Arabic left to right. The test for an empty list must come first, since front() needs an
    // element; no language means left to right.
    const bool fromRight = !languages.empty() && NSLocale::characterDirectionForLanguage(languages.front()) == NSLocale::RightToLeft;
    return fromRight ? UIUserInterfaceLayoutDirectionRightToLeft : UIUserInterfaceLayoutDirectionLeftToRight;
}

}  // namespace dulm
