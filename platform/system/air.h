#pragma once
#include <string>

#include "platform/base/result.h"

namespace dulm {

/// The folder where this user's programs meet: the radio's sockets lie there, and those of `ownAddress`. It is the one that $DULM_AIR
/// names, or else lies in the user's runtime folder or in /tmp; made if need be. When others could put something into it, the error says
/// so in a sentence for the user.
Result<std::string> airOfThisUser();

/// At a log-out the system may take the folder away, or what lies in it, while programs go on. From now on it is made anew as soon as that
/// is possible, and `somethingLeftTheAir` posted on the main thread: whoever misses something of theirs puts it back.
void keepAir();
inline constexpr const char* somethingLeftTheAir = "SomethingLeftTheAir";

}  // namespace dulm
