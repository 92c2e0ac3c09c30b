#pragma once
#include "net/base/load_timing_info.h"
#include "net/socket/pool/client_socket_pool.h"

namespace net {

struct HttpResponseInfo;

/// The caller's end of a pool: asks for a socket, holds it, and gives it back when it is reset or destroyed. After a failure it tells
/// what went wrong. Lives on the network thread.
///
///     free --Init--> pending --a socket--> initialized --Reset--> free
///                       `------an error without a socket, or Reset--> free
class ClientSocketHandle {
public:
    enum ReuseType { UNUSED, UNUSED_IDLE, REUSED_IDLE };

    ClientSocketHandle() = default;
    ClientSocketHandle(const ClientSocketHandle&) = delete;
    ~ClientSocketHandle() { Reset(); }

    /// Resets it first. The callback may destroy the handle, or use it again.
    template <class Pool>
    int Init(std::string group_name, std::shared_ptr<const typename Pool::Params> params, PriorityLevel priority,
             CompletionCallback callback, Pool* pool, const BoundNetLog& net_log) {
        return InitWithAnyParams(std::move(group_name), std::move(params), priority, std::move(callback), pool, net_log);
    }
    /// Cancels the request or returns the socket. Disconnect one first that must not be used again.
    void Reset();

    bool is_initialized() const { return is_initialized_; }
    LoadState GetLoadState() const;  // while it is pending
    bool IsPoolStalled() const { return pool_ && pool_->IsStalled(); }
    /// For who holds the socket for long, and may be asked to let go of it.
    void AddHigherLayeredPool(HigherLayeredPool* higher_pool);
    void RemoveHigherLayeredPool(HigherLayeredPool* higher_pool);

    ByteStreamSocket* socket() const { return socket_.get(); }
    const std::string& group_name() const { return group_name_; }
    bool is_reused() const { return reuse_type_ == REUSED_IDLE; }
    Duration setup_time() const { return setup_time_; }
    bool FillLoadTimingInfo(bool is_reused, LoadTimingInfo& info) const;  // false without a socket

    // What pools set.
    void SetSocket(std::unique_ptr<ByteStreamSocket> socket) { socket_ = std::move(socket); }
    std::unique_ptr<ByteStreamSocket> PassSocket() { return std::move(socket_); }  // its pool goes on counting it until it is released
    ReuseType reuse_type() const { return reuse_type_; }
    void set_reuse_type(ReuseType type) { reuse_type_ = type; }
    Duration idle_time() const { return idle_time_; }
    void set_idle_time(Duration time) { idle_time_ = time; }
    /// A socket that was idle for longer than that isn't taken again: its server may be about to close it.
    void SetLongestIdleTime(Duration time) { longest_idle_time_ = time; }
    Duration longest_idle_time() const { return longest_idle_time_; }
    int pool_id() const { return pool_id_; }
    void set_pool_id(int id) { pool_id_ = id; }
    const ConnectTiming& connect_timing() const { return connect_timing_; }
    void set_connect_timing(const ConnectTiming& timing) { connect_timing_ = timing; }

    /// What a connect job that failed leaves behind, until the next `Init` or `Reset`.
    struct ErrorState {
        bool is_ssl_error = false;                                        // it was in the TLS handshake, or after
        std::shared_ptr<const HttpResponseInfo> ssl_error_response_info;  // a proxy's answer, or a wish for a client certificate
        int ssl_failure_state = 0;
        std::unique_ptr<ClientSocketHandle> pending_http_proxy_connection;  // the tunnel whose proxy asks for a password
    };
    ErrorState& error_state() { return error_state_; }
    const ErrorState& error_state() const { return error_state_; }
    const ConnectionAttempts& connection_attempts() const { return connection_attempts_; }  // stay until they are set again
    void set_connection_attempts(ConnectionAttempts attempts) { connection_attempts_ = std::move(attempts); }

private:
    int InitWithAnyParams(std::string group_name, std::shared_ptr<const SocketParams> params, PriorityLevel priority,
                          CompletionCallback callback, ClientSocketPool* pool, const BoundNetLog& net_log);
    void OnIOComplete(int result);
    void HandleInitCompletion(int result);
    void ResetInternal(bool cancel);

    bool is_initialized_ = false;
    ClientSocketPool* pool_ = nullptr;
    HigherLayeredPool* higher_pool_ = nullptr;
    std::string group_name_;
    CompletionCallback user_callback_;
    NetLogSource requesting_source_;
    TimeTicks init_time_;

    std::unique_ptr<ByteStreamSocket> socket_;
    ReuseType reuse_type_ = UNUSED;
    Duration idle_time_, setup_time_, longest_idle_time_ = Duration::Max();
    int pool_id_ = -1;
    ConnectTiming connect_timing_;

    ErrorState error_state_;
    ConnectionAttempts connection_attempts_;
};

}  // namespace net
