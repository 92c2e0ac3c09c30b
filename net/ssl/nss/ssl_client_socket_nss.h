#pragma once
#include "net/base/host_port_pair.h"
#include "net/socket/pool/client_socket_handle.h"
#include "net/ssl/nss/ssl_socket_core.h"
#include "net/ssl/ssl_client_socket.h"

namespace net {

/// TLS over a connected transport, by NSS: shakes hands, has the server's certificate judged, and then encrypts what passes. Nothing can
/// be read or written before the verdict. Lives on the network thread; what talks to NSS is the core.
class SSLClientSocketNSS : public SecureClientSocket {
public:
    /// NSS is called on that runner; usually it is the calling thread's.
    SSLClientSocketNSS(std::shared_ptr<TaskRunner> nss_task_runner, std::unique_ptr<ClientSocketHandle> transport,
                       const HostPortPair& host_and_port, const SSLSettings& settings, const SSLClientSocketContext& context);
    ~SSLClientSocketNSS() override { SSLClientSocketNSS::Disconnect(); }

    int Connect(CompletionCallback callback) override;
    void Disconnect() override;
    bool IsConnected() const override;
    bool IsConnectedAndIdle() const override;
    int Read(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) override;
    int Write(std::shared_ptr<IOBuffer> buffer, int length, CompletionCallback callback) override;

    // The transport's own.
    int SetReceiveBufferSize(int size) override { return transport().SetReceiveBufferSize(size); }
    int SetSendBufferSize(int size) override { return transport().SetSendBufferSize(size); }
    int GetPeerAddress(IPAndPort& address) const override { return transport().GetPeerAddress(address); }
    int GetLocalAddress(IPAndPort& address) const override { return transport().GetLocalAddress(address); }
    const BoundNetLog& GetNetLog() const override { return net_log_; }
    void MarkFirstSpeculationKind() override { transport().MarkFirstSpeculationKind(); }
    void MarkSecondSpeculationKind() override { transport().MarkSecondSpeculationKind(); }
    bool UsesTCPFastOpen() const override { return transport().UsesTCPFastOpen(); }
    bool HasCarriedData() const override { return core_->HasCarriedData(); }  // the handshake doesn't count

    bool WasProtocolNegotiated() const override { return core_->handshake().protocol_status == NextProtocolStatus::kNegotiated; }
    NextProtocol GetNegotiatedProtocol() const override;
    bool GetSSLInfo(SSLInfo& info) override;
    void GetSSLCertRequestInfo(SSLCertRequestInfo& info) override;

    int ExportKeyingMaterial(std::string_view label, std::optional<std::string_view> context, std::string& output,
                             size_t output_length) override;
    int GetChannelBinding(std::string& output) override;
    NextProtocolStatus GetNegotiationResult(std::string& protocol) const override;
    ChannelIDService* GetChannelIDService() const override { return context_.channel_id_service; }
    int GetSSLFailureState() const override { return completed_handshake_ ? 0 : 1; }

private:
    ByteStreamSocket& transport() const { return *transport_->socket(); }
    std::shared_ptr<SSLSocketCore> NewCore() const;
    void CheckThread() const;

    int ConfigureTLSDescriptor();
    int ChooseVersionsAndCiphers(PRFileDesc* tls_fd) const;
    int SetSessionPeer(PRFileDesc* tls_fd) const;

    // The steps of `Connect`: each goes on with the next, or answers ERR_IO_PENDING.
    int AfterTransport(int result);
    int AfterHandshake(int result);
    int VerifyCertificate();
    int AfterVerification(int result);
    void FinishConnect(int result);
    void CheckCertificateTransparency();
    void RecordStatistics() const;

    const std::shared_ptr<TaskRunner> network_task_runner_, nss_task_runner_;
    const std::unique_ptr<ClientSocketHandle> transport_;
    const HostPortPair host_and_port_;
    const SSLSettings settings_;
    const SSLClientSocketContext context_;
    const BoundNetLog net_log_;  // the transport's
    std::shared_ptr<SSLSocketCore> core_;

    CompletionCallback connect_callback_;
    std::unique_ptr<CertVerifier::Request> verify_request_;
    TimeTicks verify_start_time_;
    CertificateVerifyResult verify_result_;
    CTVerifyResult ct_result_;
    std::string pinning_failure_log_;
    bool completed_handshake_ = false;  // and the certificate's verdict is known, whatever it is
};

}  // namespace net
