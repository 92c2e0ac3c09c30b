#include "foundation/categories/device_metrics.h"

#include "platform/base/text.h"
#include "platform/system/bundle.h"
#include "platform/system/device.h"
#include "platform/text/locale.h"

namespace dulm {

static bool isRightToLeft() {
    const auto languages = preferredLocalizations(NSBundle::mainBundle().localizations, NSLocale::preferredLanguages());
    return !languages.empty() && NSLocale::characterDirectionForLanguage(languages.front()) == NSLocale::RightToLeft;
}

DeviceMetrics::DeviceMetrics()
    : isTablet(UIDevice::current().idiom == UIDevice::Pad),
      screenLongSide(std::max(UIDevice::current().screenWidth, UIDevice::current().screenHeight)),
      screenShortSide(std::min(UIDevice::current().screenWidth, UIDevice::current().screenHeight)),
      interfaceIsRightToLeft(isRightToLeft()),
      systemVersionAbove7(integerFromText(UIDevice::current().systemVersion) > 7) {}

}  // namespace dulm
