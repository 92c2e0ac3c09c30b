#include "platform/text/region.h"

#include <unicode/timezone.h>

#include "platform/dispatch/process.h"
#include "platform/text/icu.h"

namespace dulm {

Region Region::ofThisMachine() {
    const icu::Locale& locale = icu::Locale::getDefault();
    Region region;
    if (*locale.getCountry()) {
        const std::string script = *locale.getScript() ? "-" + std::string(locale.getScript()) : "";
        region.locale = locale.getLanguage() + script + "_" + locale.getCountry();
        region.languages = {locale.getLanguage() + script};
    }
    const std::unique_ptr<icu::TimeZone> zone(icu::TimeZone::detectHostTimeZone());
    icu::UnicodeString name;
    if (zone) region.timeZone = fromIcu(zone->getID(name));
    return region;
}

struct RegionSettings : NSObject {
    Property<Region> region;
};

Property<Region>& currentRegion() { return shared<RegionSettings>().region; }
Region Region::current() { return Process::currentOrNull() ? currentRegion().get() : Region(); }

}  // namespace dulm
