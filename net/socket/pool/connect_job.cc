/*
 * Runs one connection attempt around the ConnectInternal that a subclass supplies: it starts the
 * time limit, stamps the timing and opens and closes the log events. Both ways to finish, a direct
 * result from Connect and a later NotifyDelegateOfCompletion, go through DidFinish, and a timeout
 * takes the later way.
 */
#include "net/socket/pool/connect_job.h"

namespace net {

ConnectJob::ConnectJob(Order order, NetLog* net_log)
    : order_(std::move(order)), net_log_(BoundNetLog::Create(net_log, NetLogSourceType::CONNECT_JOB)) {
    net_log_.LogBeginWithParameters(NetLogEventType::SOCKET_POOL_CONNECT_JOB,
                                    NetLog::MakeStringParameterCallback("group_name", &order_.group_name));
}

ConnectJob::~ConnectJob() { net_log_.LogEnd(NetLogEventType::SOCKET_POOL_CONNECT_JOB); }

int ConnectJob::Connect() {
    if (order_.timeout != Duration()) timer_.Start(order_.timeout, [this] { OnTimeout(); });
    connect_timing_.connect_start = TimeTicks::Now();
    net_log_.LogBegin(NetLogEventType::SOCKET_POOL_CONNECT_JOB_CONNECT);
    const int result = ConnectInternal();
    if (result != ERR_IO_PENDING) DidFinish(result);
    return result;
}

void ConnectJob::SetSocket(std::unique_ptr<ByteStreamSocket> socket) {
    if (socket)
        net_log_.LogEventWithParameters(NetLogEventType::CONNECT_JOB_SET_SOCKET, socket->GetNetLog().source().MakeParametersCallback());
    socket_ = std::move(socket);
}

void ConnectJob::NotifyDelegateOfCompletion(int result) {
    // DidFinish has to come first: it touches members that may be gone once the delegate has been
    // told.
    DidFinish(result);
    order_.delegate->OnConnectJobComplete(result, this);
}

void ConnectJob::ResetTimer(Duration remaining) {
    timer_.Start(remaining, [this] { OnTimeout(); });
}

void ConnectJob::DidFinish(int result) {
    timer_.Stop();
    connect_timing_.connect_end = TimeTicks::Now();
    net_log_.LogEndWithErrorParameter(NetLogEventType::SOCKET_POOL_CONNECT_JOB_CONNECT, result);
}

void ConnectJob::OnTimeout() {
    // Dropped first, so that the delegate finds no half-connected socket in PassSocket.
    socket_.reset();
    net_log_.LogEvent(NetLogEventType::SOCKET_POOL_CONNECT_JOB_TIMED_OUT);
    NotifyDelegateOfCompletion(ERR_TIMED_OUT);
}

}  // namespace net
