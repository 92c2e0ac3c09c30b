#include "simulator/tour/stops.h"

namespace dulm::tour {

Seen webServices() {
    if (reportOf("files").isNull()) return wentWrong("they don't answer");
    return std::string("they answer over TLS, under their own names");
}

}  // namespace dulm::tour
