/*
 * Makes text from bytes: a SHA-1 digest in web-safe base64, whose 20 bytes give 27 characters
 * without padding, and a dotted address.
 */
#include "watch_link/transport/util.h"

#include "foundation/data/digest.h"
#include "platform/base/encoding.h"

namespace dulm {

std::string BXRUtil::computeDigest(const Data& data) { return base64FromBytes(SHA1Hash(data).view(), Base64::webSafe, Padding::without); }

std::string BXRUtil::toIPAddressStringFromData(const Data& data) {
    std::string text;
    for (uint8_t byte : data) text += (text.empty() ? "" : ".") + std::to_string(byte);
    return text;
}

}  // namespace dulm
