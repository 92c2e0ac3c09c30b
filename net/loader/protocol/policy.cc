/*
 * Decides which requests the stack takes and keeps the policy in force. File URLs are refused
 * before the filter is asked, and no filter means yes to the rest. Readers leave with a shared
 * reference, so replacing the policy does not disturb them.
 */
#include "net/loader/protocol/policy.h"

#include "net/runtime/strings.h"
#include "net/runtime/threading/lock.h"
#include "platform/dispatch/process.h"

namespace net {

bool ProtocolHandlerPolicy::MayHandle(dulm::NSURLRequest& request) const {
    return !EqualsIgnoringAsciiCase(request.URL.scheme(), "file") && (!filter_ || filter_(request));
}

bool ProtocolHandlerPolicy::IsSchemeSupported(dulm::NSURLRequest& request) {
    for (const char* scheme : {"data", "http", "https"})
        if (EqualsIgnoringAsciiCase(request.URL.scheme(), scheme)) return true;
    return false;
}

namespace {
struct PublishedPolicy : dulm::NSObject {
    Lock lock;
    std::shared_ptr<const ProtocolHandlerPolicy> policy;
};
}  // namespace

void PublishProtocolHandlerPolicy(std::shared_ptr<const ProtocolHandlerPolicy> policy) {
    auto& published = dulm::shared<PublishedPolicy>();
    AutoLock guard(published.lock);
    // The old policy moves into the parameter, which dies after the guard, so its destructor does
    // not run under the lock.
    published.policy.swap(policy);
}

std::shared_ptr<const ProtocolHandlerPolicy> PublishedProtocolHandlerPolicy() {
    auto& published = dulm::shared<PublishedPolicy>();
    AutoLock guard(published.lock);
    return published.policy;
}

}  // namespace net
