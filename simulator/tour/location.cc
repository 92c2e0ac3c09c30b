/*
 * Turns on location for an account that has already opted in, then has the watch ask where the
 * phone is. The watch's last fix is compared with the place that the phone itself knows.
 */
#include "accounts/account.h"
#include "assistant/location/location_manager.h"
#include "simulator/tour/stops.h"

namespace dulm::tour {

Seen location() {
    const auto account = JEUAccount::currentAccount();
    if (!account || !account->isOptedInToVey()) return wentWrong("nobody has opted in");
    auto& manager = JEULocationManager::sharedLocationManager();
    account->setLocationReportingEnabled(true);
    manager.requestLocationAuthorization();
    if (!waitUntil([&] { return manager.isAlwaysOn(); })) return wentWrong("the user doesn't allow location");

    Array fixes;
    // This sends the question once; the wait below only reads what the watch has heard so far.
    askWatch("location", "ask");
    const bool hasCome = waitUntil([&] {
        const Value report = askWatch("location");
        if (const auto* all = report["fixes"].getIf<Array>()) fixes = *all;
        return !fixes.empty();
    });
    if (!hasCome) return wentWrong("the watch doesn't learn where the phone is");
    if (!waitUntil([&] { return manager.currentLocation() != nullptr; })) return wentWrong("the phone itself doesn't know its place");
    const CLLocationCoordinate2D told{fixes.back()["latitude"].real(), fixes.back()["longitude"].real()};
    // The two places aren't read at the same moment, so up to 500 metres apart still counts as the
    // same.
    if (metersBetween(told, manager.currentLocation()->coordinate) > 500) return wentWrong("the watch was told another place");
    return format("the watch asks where the phone is, and learns: on the track, at %.4f, %.4f", told.latitude, told.longitude);
}

}  // namespace dulm::tour
