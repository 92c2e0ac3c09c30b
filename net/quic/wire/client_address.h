#pragma once
#include <optional>
#include <string_view>

#include "net/base/ip_address.h"

namespace net {

/// The address from which a server saw its client's packets, as the server writes it. None when the bytes are anything else.
std::optional<IPAndPort> DecodeClientAddress(std::string_view bytes);

}  // namespace net
