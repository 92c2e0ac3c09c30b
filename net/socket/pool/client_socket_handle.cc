/*
 * Carries one socket request from asking a pool to giving the socket back. InitWithAnyParams
 * clears the earlier use, asks the pool, and either settles the result at once through
 * HandleInitCompletion or keeps the callback for OnIOComplete. ResetInternal ends whatever state
 * the handle is in, telling from group_name_, is_initialized_ and socket_ whether the pool has to
 * take a socket back, cancel a request or do nothing.
 */
#include "net/socket/pool/client_socket_handle.h"

namespace net {

int ClientSocketHandle::InitWithAnyParams(std::string group_name, std::shared_ptr<const SocketParams> params, PriorityLevel priority,
                                          CompletionCallback callback, ClientSocketPool* pool, const BoundNetLog& net_log) {
    requesting_source_ = net_log.source();
    Check(!group_name.empty(), "!group_name.empty()");
    Reset();
    pool_ = pool;
    group_name_ = std::move(group_name);
    init_time_ = TimeTicks::Now();
    const auto done = [this](int result) { OnIOComplete(result); };
    const int result = pool_->RequestSocket(group_name_, std::move(params), priority, this, done, net_log);
    // The callback is kept only for a pending request; a result known at once goes back as the
    // return value, and the callback never runs.
    if (result == ERR_IO_PENDING)
        user_callback_ = std::move(callback);
    else
        HandleInitCompletion(result);
    return result;
}

void ClientSocketHandle::OnIOComplete(int result) {
    // Taken out first, since HandleInitCompletion may reset the handle and the callback may
    // destroy it; no member may be touched after the call.
    const CompletionCallback callback = std::exchange(user_callback_, nullptr);
    HandleInitCompletion(result);
    callback(result);
}

void ClientSocketHandle::HandleInitCompletion(int result) {
    Check(result != ERR_IO_PENDING, "ERR_IO_PENDING != result");
    // The pool is done with this request, so there is nothing to cancel, and error_state_ stays
    // readable because ResetInternal leaves it alone. An error that came with a socket goes on, so
    // that a later reset releases that socket.
    if (result != OK && !socket_) return ResetInternal(false);
    is_initialized_ = true;
    if (result != OK) return;
    Check(pool_id_ != -1, "-1 != pool_id_. Pool should have set |pool_id_| to a valid value");
    setup_time_ = TimeTicks::Now() - init_time_;
    socket_->GetNetLog().LogBeginWithParameters(NetLogEventType::SOCKET_IN_USE, requesting_source_.MakeParametersCallback());
}

void ClientSocketHandle::Reset() {
    ResetInternal(true);
    error_state_ = {};
}

void ClientSocketHandle::ResetInternal(bool cancel) {
    if (!group_name_.empty()) {
        Check(pool_ != nullptr, "pool_");
        if (is_initialized_ && socket_) {
            socket_->GetNetLog().LogEnd(NetLogEventType::SOCKET_IN_USE);
            pool_->ReleaseSocket(group_name_, PassSocket(), pool_id_);
        } else if (!is_initialized_ && cancel) {
            pool_->CancelRequest(group_name_, this);
        }
    }
    is_initialized_ = false;
    socket_.reset();
    group_name_.clear();
    reuse_type_ = UNUSED;
    user_callback_ = nullptr;
    // Has to come before pool_ is cleared, since the removal goes through it.
    if (higher_pool_) RemoveHigherLayeredPool(higher_pool_);
    pool_ = nullptr;
    idle_time_ = {};
    init_time_ = {};
    setup_time_ = {};
    connect_timing_ = {};
    pool_id_ = -1;
}

LoadState ClientSocketHandle::GetLoadState() const {
    Check(!is_initialized_, "!is_initialized()");
    Check(!group_name_.empty(), "!group_name_.empty()");
    return pool_ ? pool_->GetLoadState(group_name_, this) : LoadState::IDLE;
}

void ClientSocketHandle::AddHigherLayeredPool(HigherLayeredPool* higher_pool) {
    Check(higher_pool != nullptr, "higher_pool");
    Check(!higher_pool_, "!higher_pool_");
    if (!pool_) return;
    pool_->AddHigherLayeredPool(higher_pool);
    higher_pool_ = higher_pool;
}

void ClientSocketHandle::RemoveHigherLayeredPool(HigherLayeredPool* higher_pool) {
    Check(higher_pool_ != nullptr, "higher_pool_");
    CheckEqual(higher_pool_, higher_pool, "higher_pool_ == higher_pool");
    pool_->RemoveHigherLayeredPool(std::exchange(higher_pool_, nullptr));
}

bool ClientSocketHandle::FillLoadTimingInfo(bool is_reused, LoadTimingInfo& info) const {
    if (!socket_) return false;
    info.socket_log_id = socket_->GetNetLog().source().id;
    info.socket_reused = is_reused;
    // A reused socket was connected for an earlier user, so its connect times are left out.
    if (!is_reused) info.connect_timing = connect_timing_;
    return true;
}

}  // namespace net
