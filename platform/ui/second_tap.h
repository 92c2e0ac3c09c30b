#pragma once

namespace dulm {

/// For a tap that brings another button to the same place, one that sends or decides something: the impatient tap twice.
void ignoreSecondTap();

}  // namespace dulm
