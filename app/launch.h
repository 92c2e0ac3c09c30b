#pragma once
#include "platform/base/value.h"

namespace dulm {

/// The program's entry, on the main thread of a fresh process. When it returns the application has been launched, and its caller turns the
/// main loop. The system launches in the background, and says why in the options, where the user didn't ask for it.
void launchApplication(bool inBackground = false, Dictionary launchOptions = {});

}  // namespace dulm
