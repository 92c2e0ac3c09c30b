#pragma once
#include <utility>

#include "net/dns/host_resolver.h"

namespace net {

/// One question at a time to a resolver, which outlives this; it is cancelled when this dies. Lives on the network thread.
class OneShotHostResolver {
public:
    explicit OneShotHostResolver(HostResolver* resolver) : resolver_(resolver) {}
    OneShotHostResolver(const OneShotHostResolver&) = delete;
    ~OneShotHostResolver() { Cancel(); }

    /// As the resolver's own. The callback may ask again, or destroy this.
    int Resolve(const HostResolverRequestInfo& info, PriorityLevel priority, AddressList* addresses, CompletionCallback callback,
                const BoundNetLog& net_log) {
        Check(!callback_, "callback_.is_null()");
        CompletionCallback done;
        if (callback) done = [this](int result) { std::exchange(callback_, nullptr)(result); };
        const int result = resolver_->Resolve(info, priority, addresses, std::move(done), &request_, net_log);
        if (result == ERR_IO_PENDING) callback_ = std::move(callback);
        return result;
    }

    void Cancel() {
        if (std::exchange(callback_, nullptr)) resolver_->CancelRequest(request_);
    }

private:
    HostResolver* const resolver_;
    CompletionCallback callback_;
    HostResolver::RequestHandle request_ = nullptr;  // counts while there is a callback
};

}  // namespace net
