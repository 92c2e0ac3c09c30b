/*
 * Waits until the application's tag container has left its default, pushes an event into the data
 * layer, and looks for the pixel it fires in the service's report. The event goes last because the
 * tag is to come from the fetched container.
 */
#include "tag_manager/tag_manager.h"
#include "simulator/services/tag_containers.h"
#include "simulator/tour/stops.h"

namespace dulm::tour {

Seen tagManager() {
    const auto manager = TAGManager::instance();
    const auto container = manager->getContainerById(services::TagContainers::applicationContainerId);
    if (!container) return wentWrong("the application hasn't opened its container");
    if (!waitUntil([&] { return !container->isDefault(); })) return wentWrong("the container stays on its default");

    manager->dataLayer()->push({{"event", "App Launched"}, {"action", "On Tour"}});
    // Dispatches at each look, so that a hit queued since the last one is sent, too. A report that
    // isn't an array counts as not arrived.
    auto hasArrived = [&] {
        manager->dispatch();
        const Value report = reportOf("pixels");
        const auto* pixels = report.getIf<Array>();
        return pixels && std::any_of(pixels->begin(), pixels->end(), [](const Value& pixel) { return pixel["action"] == "On Tour"; });
    };
    if (!waitUntil(hasArrived)) return wentWrong("the tag's pixel didn't arrive");
    return format("version %@ of the container was fetched, and an event has fired its pixel", container->stringForKey("version"));
}

}  // namespace dulm::tour
