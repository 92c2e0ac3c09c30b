#include "watch_link/transport/util.h"

#include "foundation/data/digest.h"
#include "foundation/data/string_encoding.h"

namespace dulm {

std::string BXRUtil::computeDigest(const Data& data) {
    static const auto encoding = [] {
        auto websafe = BVKStringEncoding::rfc4648Base64WebsafeStringEncoding();
        websafe->setDoPad(false);
        return websafe;
    }();
    return encoding->encode(SHA1Hash(data));
}

std::string BXRUtil::toIPAddressStringFromData(const Data& data) {
    std::string text;
    for (uint8_t byte : data) text += (text.empty() ? "" : ".") + std::to_string(byte);
    return text;
}

}  // namespace dulm
