#include "simulator/services/testing/reach.h"

namespace dulm::services {

ScriptedServer& reach(Services& services) {
    auto& network = ScriptedServer::install();
    network.on("http", [&services](const ServerRequest& request) { return services.answer(request); });
    return network;
}

}  // namespace dulm::services
