#pragma once
#include "messages/actions/action_v2.proto.h"

namespace dulm::services {

/// What the answer to those words offers to do: "remind me to …", or "tell Ben …" by a mail with that subject. Null for any others.
std::shared_ptr<OBRActionV2> offeredAction(const std::string& words);

}  // namespace dulm::services
