#pragma once

namespace dulm {

/// Before launching finishes and before the first event: tells the gateway about phone and user, and watches for the launch's reason.
void prepareAnalytics();
/// Once it has finished: logs the launch, and a little later sends the conversion pings.
void reportLaunch();

}  // namespace dulm
