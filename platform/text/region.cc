/*
 * Keeps the region of the running process in one shared property and turns its changes into
 * notifications. Whoever assigns to currentRegion() sets off the watcher that RegionSettings
 * installs when it is made.
 */
#include "platform/text/region.h"

#include <unicode/timezone.h>

#include "platform/dispatch/process.h"
#include "platform/system/notification_center.h"
#include "platform/text/icu.h"
#include "platform/text/time_zone.h"

namespace dulm {

Region Region::ofThisMachine() {
    const std::unique_ptr<icu::TimeZone> zone(icu::TimeZone::detectHostTimeZone());
    icu::UnicodeString id;
    const std::string name = zone ? fromIcu(zone->getID(id)) : "";
    // A zone that can't be detected, or that NSTimeZone doesn't know, leaves the default "UTC".
    return NSTimeZone::timeZoneWithName(name) ? Region{.timeZone = name} : Region();
}

struct RegionSettings : NSObject {
    Property<Region> region;

    void didMake() override {
        region.watch(this, [](const Region& old, const Region& now) {
            auto& center = NSNotificationCenter::defaultCenter();
            // Compared separately, so that a new time zone alone doesn't announce a new locale;
            // when both change, the time zone is announced first.
            if (old.timeZone != now.timeZone) center.post(NSSystemTimeZoneDidChangeNotification);
            if (old.locale != now.locale || old.languages != now.languages) center.post(NSCurrentLocaleDidChangeNotification);
        });
    }
};

Property<Region>& currentRegion() { return shared<RegionSettings>().region; }
Region Region::current() { return Process::currentOrNull() ? currentRegion().get() : Region(); }

}  // namespace dulm
