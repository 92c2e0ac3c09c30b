/*
 * Attaches a header configuration to a screen on first use, and copies the chosen values from one
 * screen to another.
 */
#include "ui/kit/header/header_configuration.h"

namespace dulm {

// Its address is the key, so the value doesn't matter.
constexpr char headerConfigurationKey = 0;

FUEHeaderConfiguration& fue_headerConfig(UIViewController& screen) {
    const auto attached = screen.attachment(&headerConfigurationKey, [] { return make<FUEHeaderConfiguration>(); });
    return *static_cast<FUEHeaderConfiguration*>(attached.get());
}

// Looks without a factory, so asking creates nothing.
bool fue_hasHeaderConfig(const UIViewController& screen) { return screen.attachment(&headerConfigurationKey) != nullptr; }

void FUECopyHeaderConfiguration(UIViewController& from, UIViewController& to) {
    if (!fue_hasHeaderConfig(from)) return;
    using Of = FUEHeaderConfiguration;
    // Takes a pointer to member, so one lambda serves properties of different types. What is tied
    // to one screen, such as its scroll view and its views, isn't copied.
    const auto copy = [&](auto property) { (fue_headerConfig(to).*property).set((fue_headerConfig(from).*property).get()); };
    copy(&Of::minimumHeight);
    copy(&Of::maximumHeight);
    copy(&Of::behavior);
    copy(&Of::canOverExtend);
    copy(&Of::visibleShadowOpacity);
    copy(&Of::backgroundColor);
    copy(&Of::tintColor);
    copy(&Of::headerViewInFrontOfContent);
    copy(&Of::statusBarStyle);
}

}  // namespace dulm
