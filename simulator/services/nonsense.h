#pragma once
#include "platform/url/server/server.h"

namespace dulm::services {

/// The body of an answer in its own form, JSON or a message, but with other content: dates of 1970, numbers without measure, empty lists,
/// another user's texts. By chance some of it stays as it was. Any other body stays whole.
std::string wellFormedNonsense(const ServerAnswer& answer);

}  // namespace dulm::services
