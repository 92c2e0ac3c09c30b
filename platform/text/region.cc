#include "platform/text/region.h"

#include "platform/dispatch/process.h"

namespace dulm {

struct RegionSettings : NSObject {
    Property<Region> region;
};

Property<Region>& currentRegion() { return shared<RegionSettings>().region; }
Region Region::current() { return Process::currentOrNull() ? currentRegion().get() : Region(); }

}  // namespace dulm
