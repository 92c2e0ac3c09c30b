/*
 * Reads back the result stored in a trust object, or errSecParam without one.
 */
#include "platform/url/credential.h"

namespace dulm {

OSStatus SecTrustEvaluate(const std::shared_ptr<SecTrust>& trust, SecTrustResultType& result) {
    constexpr OSStatus errSecParam = -50;
    if (!trust) return errSecParam;
    result = trust->result;
    return 0;
}

}  // namespace dulm
