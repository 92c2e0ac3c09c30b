#pragma once
#include <functional>
#include <set>

#include "net/cert/cert_verifier.h"
#include "net/quic/handshake/async_status.h"
#include "net/ssl/ssl_client_socket.h"

namespace net {

/// What was found about a server's certificates, whether they are accepted or not.
struct ProofVerificationDetails {
    CertificateVerifyResult cert_verify_result;
    std::string pinning_failure_log;  // why its keys aren't those that the host must have

    /// For the next connection, which has failed at nothing yet.
    std::unique_ptr<ProofVerificationDetails> Clone() const {
        return std::make_unique<ProofVerificationDetails>(ProofVerificationDetails{cert_verify_result, ""});
    }
};

/// Who asks.
struct ProofVerifyContext {
    int cert_verify_flags = 0;
    BoundNetLog net_log;
};

/// Tells whether a configuration is from the server that it claims to be from. Lives on the network thread.
class ProofVerifier {
public:
    using Callback = std::function<void(bool ok, const std::string& error_details, std::unique_ptr<ProofVerificationDetails> details)>;

    virtual ~ProofVerifier() = default;
    /// The certificates are in DER form, the leaf first. Unless it is pending, the error's text and the details are filled at once.
    virtual QuicAsyncStatus VerifyProof(const std::string& host, const std::string& server_config, const std::vector<std::string>& certs,
                                        const std::string& signature, const ProofVerifyContext* context, std::string* error_details,
                                        std::unique_ptr<ProofVerificationDetails>* details, Callback callback) = 0;
};

/// Wants the configuration signed by the leaf's key, and a chain that TLS would accept for the host, pins included. When it dies, those who
/// still wait are never called.
class ProofVerifierVastelor : public ProofVerifier {
public:
    /// Both outlive it. There may be no pins.
    ProofVerifierVastelor(CertVerifier* cert_verifier, PublicKeyPins* transport_security_state)
        : cert_verifier_(cert_verifier), transport_security_state_(transport_security_state) {}
    ~ProofVerifierVastelor() override;

    QuicAsyncStatus VerifyProof(const std::string& host, const std::string& server_config, const std::vector<std::string>& certs,
                                const std::string& signature, const ProofVerifyContext* context, std::string* error_details,
                                std::unique_ptr<ProofVerificationDetails>* details, Callback callback) override;

private:
    struct Job;
    int AfterVerification(Job& job, int result) const;

    CertVerifier* const cert_verifier_;
    PublicKeyPins* const transport_security_state_;
    std::set<std::shared_ptr<Job>> active_jobs_;
};

}  // namespace net
