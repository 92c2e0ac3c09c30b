#pragma once

namespace dulm {

/// What the watch should know from its set-up: whether the user shares steps and pulse. Done after each pairing. Main thread.
void writeOneTimeSettings();

}  // namespace dulm
