/*
 * Asks the watch to fetch a page and waits until the watch reports exactly the expected text.
 */
#include "simulator/tour/stops.h"

namespace dulm::tour {

Seen internet() {
    askWatch("browser", "fetch");
    if (!waitUntil([] { return askWatch("browser")["page"].string() == "Hello, watch!"; })) return wentWrong("no page reached the watch");
    return std::string("the watch fetched a page through the phone");
}

}  // namespace dulm::tour
