#pragma once
#include <string>

#include "platform/base/data.h"

namespace dulm {

struct BXRUtil {
    /// The name of a message, an asset or a package: 27 characters, from A to Z, a to z, 0 to 9, "-" and "_".
    static std::string computeDigest(const Data& data);
    static std::string toIPAddressStringFromData(const Data& data);  // "192.168.0.1"
};

}  // namespace dulm
