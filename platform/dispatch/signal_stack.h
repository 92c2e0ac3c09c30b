#pragma once

namespace dulm {

/// Without room of its own for signal handlers, nobody can hear that a thread's stack has overflowed. Every thread that this program or a
/// library starts gets some, until it ends. This is for those that began without us, such as the main thread.
void giveSignalStackToThisThread();

}  // namespace dulm
