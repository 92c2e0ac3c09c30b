#pragma once

namespace dulm {

/// Starts the phone's application in the current process, on its main thread: log, settings, services and the link to the watch.
void launchApplication();

}  // namespace dulm
