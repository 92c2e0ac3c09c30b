#include "tag_manager/hits/dispatch_util.h"

#include "platform/base/format.h"
#include "platform/base/text.h"
#include "platform/system/device.h"
#include "platform/text/locale.h"
#include "tag_manager/base/version.h"

namespace dulm {

std::string TAGDispatchUtil::userAgentString() {
    const auto& device = UIDevice::current();
    const auto languages = NSLocale::preferredLanguages();
    const std::string language = languages.empty() ? "en" : lowercaseAscii(languages.front());
    const std::string country = lowercaseAscii(NSLocale::currentLocale().countryCode());
    return format("%@/%@ (%@; U; CPU %@ %@ like Mac OS X; %@-%@)", "QuembaTagManager", TAGLibraryVersion, device.model, device.systemName,
                  device.systemVersion, language, country);
}

}  // namespace dulm
