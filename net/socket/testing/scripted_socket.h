#pragma once
#include <deque>

#include "net/runtime/timer.h"
#include "net/socket/client_socket_factory.h"
#include "net/socket/testing/scripted_ssl_socket.h"

namespace net {

class ScriptedSocket;

/// The other end of a ScriptedSocket. What it sends arrives only when all that it has expected before was written. More can be added at
/// any time; after the last line it is silent.
///
///     factory.Next().Expects("GET / HTTP/1.1\r\n\r\n").Sends("HTTP/1.1 200 OK\r\n\r\n").Closes();
class SocketScript {
public:
    enum Pace { kAtOnce, kLater, kBySeed };  // kBySeed: the world chooses for each operation, and a piece's size up to the largest
    Pace pace = kLater;
    int largest_piece = 1 << 30;  // of a read or write
    int connect_result = OK;      // ERR_IO_PENDING: never
    Duration connect_delay;
    int write_error = OK;  // ERR_IO_PENDING: takes nothing more, and never says so

    SocketScript& Expects(std::string_view bytes);  // other bytes in their place are a complaint
    SocketScript& Sends(std::string bytes) { return Add(std::move(bytes), OK); }
    SocketScript& Closes() { return Add("", OK); }
    SocketScript& Fails(int error) { return Add("", error); }

    AddressList addresses;  // that the socket was made for
    std::string written;
    bool IsDone() const;  // all that was expected is written, and all that was sent is read
    bool HasSocket() const { return socket_ != nullptr; }

private:
    friend class ScriptedSocket;
    struct Line {
        size_t after_written;
        std::string bytes;  // none: the end, with `result`
        int result;
    };
    SocketScript& Add(std::string bytes, int result);
    Line* Arrived();

    std::string expected_;
    std::deque<Line> lines_;
    ScriptedSocket* socket_ = nullptr;
};

/// Needs a message loop.
class ScriptedSocket : public ByteStreamSocket {
public:
    explicit ScriptedSocket(std::shared_ptr<SocketScript> script, NetLog* net_log = nullptr);
    ~ScriptedSocket() override { script_->socket_ = nullptr; }

    int Connect(CompletionCallback callback) override;
    void Disconnect() override;
    bool IsConnected() const override;
    bool IsConnectedAndIdle() const override { return is_connected_ && !script_->Arrived(); }
    int Read(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) override;
    int Write(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) override;

    int SetReceiveBufferSize(int) override { return OK; }
    int SetSendBufferSize(int) override { return OK; }
    int GetPeerAddress(IPAndPort& address) const override;
    int GetLocalAddress(IPAndPort& address) const override;
    const BoundNetLog& GetNetLog() const override { return net_log_; }
    bool HasCarriedData() const override { return has_carried_data_; }

private:
    friend class SocketScript;
    bool AnswersAtOnce() const;
    size_t PieceOf(size_t available) const;
    int TakeArrived(IOBuffer& buffer, int length);
    int TakeWritten(const IOBuffer& buffer, int length);
    void WakeReader();

    const std::shared_ptr<SocketScript> script_;
    const BoundNetLog net_log_;
    bool is_connected_ = false, has_carried_data_ = false;
    Closure waiting_read_;
    OneShotTimer connect_timer_, read_timer_, write_timer_;
};

/// Gives each new TCP socket the next script; when there is none, one that connects and says nothing. TLS sockets have scripts of their
/// own; without one they connect. UDP is the network's.
class ScriptedSocketFactory : public ClientSocketFactory {
public:
    SocketScript& Next() { return *scripts_.emplace_back(std::make_shared<SocketScript>()); }  // adds one
    size_t made() const { return made_; }
    SocketScript& operator[](size_t index) { return *scripts_.at(index); }
    std::function<void(SocketScript&)> prepare;  // sees each script when its socket is made

    SSLScript& NextSSL() { return *ssl_scripts_.emplace_back(std::make_shared<SSLScript>()); }
    size_t ssl_made() const { return ssl_made_; }
    SSLScript& ssl(size_t index) { return *ssl_scripts_.at(index); }
    int cleared_session_caches = 0;

    std::unique_ptr<ByteStreamSocket> CreateTransportClientSocket(const AddressList& addresses, NetLog* net_log,
                                                                  const NetLogSource&) override;
    std::unique_ptr<ConnectedDatagramSocket> CreateDatagramClientSocket(ConnectedDatagramSocket::BindType bind_type,
                                                                        ConnectedDatagramSocket::RandomIntSource random_int,
                                                                        NetLog* net_log, const NetLogSource& source) override;
    std::unique_ptr<SecureClientSocket> CreateSSLClientSocket(std::unique_ptr<ClientSocketHandle> transport,
                                                              const HostPortPair& host_and_port, const SSLSettings& settings,
                                                              const SSLClientSocketContext& context) override;
    void ClearTLSSessionCache() override { ++cleared_session_caches; }

private:
    std::vector<std::shared_ptr<SocketScript>> scripts_;
    size_t made_ = 0;
    std::vector<std::shared_ptr<SSLScript>> ssl_scripts_;
    size_t ssl_made_ = 0;
};

}  // namespace net
