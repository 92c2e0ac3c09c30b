#pragma once

namespace dulm {

/// What shows has just changed. For a moment, a tap where the last one was counts for nothing, for the impatient tap twice, and there may
/// be a button now that sends or decides something. Drags and taps elsewhere count. A screen, dialog or menu that comes up calls this
/// itself.
void ignoreSecondTap();

}  // namespace dulm
