#include "foundation/config/flags.h"
#include "platform/system/bundle.h"
#include "simulator/tour/stops.h"

namespace dulm::tour {

Seen webServices() {
    if (reportOf("files").isNull()) return wentWrong("they don't answer");
    const Value published = NSBundle::mainBundle().propertyList("Simulator/Flags")["appStoreURLString"];
    if (!waitUntil([&] { return BXRFlags::flags().appStoreURLString() == published.string(); }))
        return wentWrong("no new configuration comes from them");
    return std::string("they answer over TLS, under their own names, and change a flag of the running application");
}

}  // namespace dulm::tour
