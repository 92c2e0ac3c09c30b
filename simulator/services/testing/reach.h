#pragma once
#include "platform/url/testing/scripted_server.h"
#include "simulator/services/services.h"

namespace dulm::services {

/// From now on all requests of this process go to the services, which must outlive it. The answer is the network between them: it has
/// heard everything, and can be told to fail or to answer for a service.
ScriptedServer& reach(Services& services);

/// The same for whoever opens connections of his own, as the phone's network stack and its speech do: servers on the process's `Network`,
/// for as long as the process lives.
void openDoorsTo(ScriptedServer& network, Services& services);

}  // namespace dulm::services
