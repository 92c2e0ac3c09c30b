#pragma once
#include <string>

namespace dulm {

/// What becomes of a user's wish that the phone's disk has refused.
enum class RefusedWish {
    IsLost,           // they have to ask again
    IsDone,           // all the same
    ComesLater,       // by itself
    EndsWithProgram,  // unless the disk takes it before
};

/// "There is no room on the phone. This will be done once it can be saved.": the one sentence of all whom the disk refuses something.
std::string textOfRefusedWish(RefusedWish wish);
/// Shows it at the bottom of the screen for a moment; once, where several are refused together. Any thread.
void tellOfRefusedWish(RefusedWish wish);

}  // namespace dulm
