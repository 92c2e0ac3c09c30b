/*
 * Connects to one of a host's addresses with up to two sub-jobs, one for each address family. A
 * sub-job walks its list, taking the endpoint's lock before each attempt. An immediate result
 * travels up as a return value and a later one through the sub-job's callback; both meet in
 * OnSubJobResult. There the first socket wins and ends both sub-jobs, while a failure starts or
 * awaits the other family.
 */
#include "net/socket/websocket/websocket_transport_connect_job.h"

namespace net {

/// The addresses of one family, one after the other.
///
///     kNone --> kObtainLock --> kTransportConnect --> kDone
///                   ^---- the next address ---'
class WebSocketTransportConnectSubJob : public WebSocketEndpointLockManager::Waiter {
public:
    /// `done` hears of what was pending, and may destroy this.
    WebSocketTransportConnectSubJob(AddressList addresses, const TransportConnectJobCore& parent, WebSocketEndpointLockManager& locks,
                                    CompletionCallback done)
        : addresses_(std::move(addresses)), parent_(parent), locks_(locks), done_(std::move(done)) {}
    ~WebSocketTransportConnectSubJob() override {
        // Just in this state does the sub-job itself hold a lock. While it waits, the base class
        // leaves the line; after success the lock goes with the socket.
        if (state_ == kTransportConnect) locks_.UnlockEndpoint(CurrentAddress());
    }

    int Start() { return ObtainLock(); }
    bool HasStarted() const { return state_ != kNone; }
    std::unique_ptr<ByteStreamSocket> PassSocket() { return std::move(socket_); }
    LoadState GetLoadState() const {
        if (state_ == kNone) return LoadState::IDLE;
        return state_ == kObtainLock ? LoadState::WAITING_FOR_AVAILABLE_SOCKET : LoadState::CONNECTING;
    }

private:
    enum State { kNone, kObtainLock, kTransportConnect, kDone };

    const IPAndPort& CurrentAddress() const { return addresses_[current_address_]; }

    int ObtainLock() {
        state_ = kObtainLock;
        return locks_.LockEndpoint(CurrentAddress(), this) == OK ? TransportConnect() : ERR_IO_PENDING;
    }

    void GotEndpointLock() override { ReportUnlessPending(TransportConnect()); }

    int TransportConnect() {
        state_ = kTransportConnect;
        socket_ = parent_.CreateSocket(AddressList::FromEndpoint(CurrentAddress()));
        const int result = socket_->Connect([this](int result) { ReportUnlessPending(TransportConnectComplete(result)); });
        return result == ERR_IO_PENDING ? result : TransportConnectComplete(result);
    }

    // Returns the error of the last address when all have failed. With two addresses, a failure of
    // the first moves the index to 1 and asks for the second lock; a failure of the second moves
    // it to 2 and ends the walk.
    int TransportConnectComplete(int result) {
        state_ = kDone;
        if (result == OK) {
            locks_.RememberSocket(socket_.get(), CurrentAddress());
            return OK;
        }
        // Must come before the index moves, because CurrentAddress() goes by it.
        locks_.UnlockEndpoint(CurrentAddress());
        return ++current_address_ < addresses_.size() ? ObtainLock() : result;
    }

    void ReportUnlessPending(int result) {
        // The callback may destroy this object, so it is moved out first and lives on as a
        // temporary until it returns.
        if (result != ERR_IO_PENDING) std::exchange(done_, nullptr)(result);
    }

    // Never empty: NewSubJob makes no sub-job for a family without addresses.
    const AddressList addresses_;
    const TransportConnectJobCore& parent_;
    WebSocketEndpointLockManager& locks_;
    CompletionCallback done_;
    size_t current_address_ = 0;
    State state_ = kNone;
    std::unique_ptr<ByteStreamSocket> socket_;
};

WebSocketTransportConnectJob::WebSocketTransportConnectJob(Order order, std::shared_ptr<const TransportSocketParams> params,
                                                           const TransportServices& services, WebSocketEndpointLockManager& locks)
    : TransportConnectJobCore(std::move(order), std::move(params), services), locks_(locks) {}

WebSocketTransportConnectJob::~WebSocketTransportConnectJob() = default;

int WebSocketTransportConnectJob::DoTransportConnect() {
    ipv4_job_ = NewSubJob(FAMILY_IPV4);
    ipv6_job_ = NewSubJob(FAMILY_IPV6);
    if (!ipv6_job_) return ipv4_job_ ? StartSubJob(FAMILY_IPV4) : ERR_UNEXPECTED;
    // Set before IPv6 starts, since an immediate IPv6 result stops the timer. Started afterwards,
    // it could fire for a sub-job that is gone.
    if (ipv4_job_) fallback_timer_.Start(kIPv6FallbackDelay, [this] { NotifyUnlessPending(StartSubJob(FAMILY_IPV4)); });
    return StartSubJob(FAMILY_IPV6);
}

// Filters a copy, which keeps the order of the addresses. Null means that the host has none of
// this family.
std::unique_ptr<WebSocketTransportConnectSubJob> WebSocketTransportConnectJob::NewSubJob(AddressFamily family) {
    AddressList of_family = addresses();
    std::erase_if(of_family, [family](const IPAndPort& one) { return one.Family() != family; });
    if (of_family.empty()) return nullptr;
    const auto done = [this, family](int result) { NotifyUnlessPending(OnSubJobResult(family, result)); };
    return std::make_unique<SubJob>(std::move(of_family), *this, locks_, done);
}

// An immediate failure may start the other family, so the value returned can be ERR_IO_PENDING or
// the other family's result.
int WebSocketTransportConnectJob::StartSubJob(AddressFamily family) {
    const int result = SubJobOf(family)->Start();
    return result == ERR_IO_PENDING ? result : OnSubJobResult(family, result);
}

int WebSocketTransportConnectJob::OnSubJobResult(AddressFamily family, int result) {
    // If IPv6 has failed, IPv4 need not wait for the delay any longer.
    fallback_timer_.Stop();
    if (result == OK) {
        RecordDurations(family, HasAddressOf(FAMILY_IPV6));
        SetSocket(SubJobOf(family)->PassSocket());
        // The loser gives up its lock or its place in line as it is destroyed.
        ipv4_job_.reset();
        ipv6_job_.reset();
        return OK;
    }
    // If IPv6 fails before the timer fires, IPv4 starts now. If IPv4 is already running, the job
    // stays pending, and a later IPv4 failure becomes the result of the whole.
    SubJobOf(family).reset();
    if (ipv4_job_ && !ipv4_job_->HasStarted()) return StartSubJob(FAMILY_IPV4);
    return ipv4_job_ || ipv6_job_ ? ERR_IO_PENDING : result;
}

void WebSocketTransportConnectJob::NotifyUnlessPending(int result) {
    // The delegate may destroy this job, as the pool does, so nothing may follow the call.
    if (result != ERR_IO_PENDING) NotifyDelegateOfCompletion(result);
}

// IPv6 speaks for the job while it is connecting; otherwise IPv4 does if it is there.
LoadState WebSocketTransportConnectJob::GetLoadState() const {
    const LoadState state = ipv6_job_ ? ipv6_job_->GetLoadState() : LoadState::RESOLVING_HOST;
    return state != LoadState::CONNECTING && ipv4_job_ ? ipv4_job_->GetLoadState() : state;
}

}  // namespace net
