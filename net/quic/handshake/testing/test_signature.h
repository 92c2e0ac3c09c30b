#pragma once
#include <openssl/types.h>

#include <string>

namespace net {

/// What a server's key says of its configuration. `pads_as_pss` is for RSA, where it is the right way.
std::string SignServerConfigForTest(const std::string& labelled_config, EVP_PKEY* key, bool pads_as_pss = true);

}  // namespace net
