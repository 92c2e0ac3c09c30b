#pragma once
#include <string>

#include "platform/base/result.h"

namespace dulm {

/// The folder where this user's programs meet: the radio's sockets lie there, and those of `ownAddress`. It is the one that $DULM_AIR
/// names, or else lies in the user's runtime folder or in /tmp; made if need be. When others could put something into it, the error says
/// so in a sentence for the user.
Result<std::string> airOfThisUser();

}  // namespace dulm
