#pragma once

namespace dulm {

/// Makes the kit's classes known by name: to archives that hold them, and its typeface to the type scale. Also begins to
/// watch the keyboard. Called once, when the program starts.
void registerKitClasses();

}  // namespace dulm
