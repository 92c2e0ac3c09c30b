#pragma once
#include "foundation/config/hosts.h"

namespace dulm {

/// Lets the location library upload where the user is. Asked for at the sign-in, so that nobody has to sign in again for it.
inline std::string locationReportingScope() { return hosts::https(hosts::apis, "/auth/userlocation.reporting"); }

}  // namespace dulm
