#pragma once
#include "platform/dispatch/process.h"

namespace dulm {

/// Shows the phone's screen in a window of this machine's display until the process ends, and lets a person use it: the mouse is
/// the finger, the wheel scrolls, keys type, Escape is the way out of a screen, F2 turns the phone. It draws only what has changed,
/// and sleeps while nothing does. The error says in words what is wrong with the display. Main thread, real engine.
Result<> openPhoneWindow(Job whenClosed);

}  // namespace dulm
