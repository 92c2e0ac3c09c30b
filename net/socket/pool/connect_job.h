#pragma once
#include "net/base/load_timing_info.h"
#include "net/runtime/timer.h"
#include "net/socket/pool/client_socket_pool.h"

namespace net {

/// One attempt to make a connected socket for a group, within a time limit. Destroying it cancels it. Lives on the network thread.
class ConnectJob {
public:
    class Delegate {
    public:
        virtual ~Delegate() = default;
        virtual void OnConnectJobComplete(int result, ConnectJob* job) = 0;  // may destroy the job
    };

    /// What a pool tells each of its jobs.
    struct Order {
        std::string group_name;
        Duration timeout;  // 0: none
        PriorityLevel priority;
        Delegate* delegate;
    };

    ConnectJob(Order order, NetLog* net_log);
    virtual ~ConnectJob();

    /// The delegate hears only of what was ERR_IO_PENDING.
    int Connect();
    virtual LoadState GetLoadState() const = 0;
    /// After a failure: tells the handle more than the code does.
    virtual void GetAdditionalErrorState(ClientSocketHandle&) {}
    std::unique_ptr<ByteStreamSocket> PassSocket() { return std::move(socket_); }  // some failures have one, too

    const std::string& group_name() const { return order_.group_name; }
    const BoundNetLog& net_log() const { return net_log_; }
    const ConnectTiming& connect_timing() const { return connect_timing_; }

protected:
    virtual int ConnectInternal() = 0;
    PriorityLevel priority() const { return order_.priority; }
    void SetSocket(std::unique_ptr<ByteStreamSocket> socket);
    void NotifyDelegateOfCompletion(int result);  // the job may be gone afterwards
    void ResetTimer(Duration remaining);

    ConnectTiming connect_timing_;

private:
    void DidFinish(int result);
    void OnTimeout();

    const Order order_;
    const BoundNetLog net_log_;
    OneShotTimer timer_;
    std::unique_ptr<ByteStreamSocket> socket_;
};

/// Makes the jobs of one kind of pool. The parameters are of that pool's kind.
class ConnectJobFactory {
public:
    virtual ~ConnectJobFactory() = default;
    virtual std::unique_ptr<ConnectJob> NewConnectJob(ConnectJob::Order order, std::shared_ptr<const SocketParams> params) const = 0;
    virtual Duration ConnectionTimeout() const = 0;
};

}  // namespace net
