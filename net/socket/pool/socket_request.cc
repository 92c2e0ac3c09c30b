/*
 * Carries a request to its answer. GiveSocket fills the handle at once, while
 * PendingSocketCallbacks holds the result until a posted task delivers it, so that callbacks don't
 * run inside a pool's own call. Cancel may withdraw the answer in between.
 */
#include "net/socket/pool/socket_request.h"

namespace net {

void SocketRequest::Begin() const {
    Check(callback != nullptr, "!request->callback().is_null()");
    Check(handle != nullptr, "request->handle()");
    net_log.LogBegin(NetLogEventType::SOCKET_POOL);
}

void SocketRequest::LogBoundTo(const ConnectJob& job) const {
    net_log.LogEventWithParameters(NetLogEventType::SOCKET_POOL_BOUND_TO_CONNECT_JOB, job.net_log().source().MakeParametersCallback());
}

void SocketRequest::GiveSocket(std::unique_ptr<ByteStreamSocket> socket, int pool_id, const ConnectTiming& timing) const {
    // Logged before the move, which leaves the pointer null.
    net_log.LogEventWithParameters(NetLogEventType::SOCKET_POOL_BOUND_TO_SOCKET, socket->GetNetLog().source().MakeParametersCallback());
    handle->SetSocket(std::move(socket));
    handle->set_pool_id(pool_id);
    handle->set_connect_timing(timing);
}

void PendingSocketCallbacks::InvokeUserCallbackLater(const SocketRequest& request, int result) {
    // A handle can have one undelivered answer; a second is an error of the pool.
    const bool is_new = pending_.emplace(request.handle, Decision{request.callback, result}).second;
    Check(is_new, "!ContainsKey(pending_callback_map_, handle)");
    if (const auto runner = GetCurrentThreadTaskRunner())  // a pool may outlive its loop
        runner->PostTask(weak_.GetWeakPtr().Bind([this, handle = request.handle] { InvokeUserCallback(handle); }));
}

void PendingSocketCallbacks::InvokeUserCallback(const ClientSocketHandle* handle) {
    // Taken out before the callback runs, which may use the same handle for a new request. After a
    // Cancel the task finds nothing here.
    const auto entry = pending_.extract(handle);
    if (!entry) return;
    Check(!handle->is_initialized(), "!handle->is_initialized()");
    entry.mapped().callback(entry.mapped().result);
}

bool PendingSocketCallbacks::Cancel(ClientSocketHandle* handle, ClientSocketPool& pool) {
    const auto entry = pending_.extract(handle);
    if (!entry) return false;
    if (auto socket = handle->PassSocket()) {
        // A socket that came with a failure must not be reused, but it still goes back through
        // ReleaseSocket.
        if (entry.mapped().result != OK) socket->Disconnect();
        pool.ReleaseSocket(handle->group_name(), std::move(socket), handle->pool_id());
    }
    return true;
}

}  // namespace net
