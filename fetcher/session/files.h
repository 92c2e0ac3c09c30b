#pragma once
#include <string>

#include "platform/base/result.h"

namespace dulm {

/// Puts the file in place of what is there, which stays when this fails.
Result<> moveOver(const std::string& from, const std::string& to);

}  // namespace dulm
