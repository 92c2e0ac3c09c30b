#pragma once

namespace dulm {

/// Without room of its own for signal handlers, nobody can hear that a thread's stack has overflowed. The main thread and those of the
/// engine get some, until they end. Called first on a thread, it outlasts whatever else belongs to that.
void giveSignalStackToThisThread();

}  // namespace dulm
