/*
 * Decides whether a QUIC configuration comes from the server it names: its signature must match
 * the leaf certificate's key, and the chain must hold for the host. VerifyProof parses the chain
 * and checks the signature at once, then hands the chain to the certificate verifier, which may
 * answer now or later. Both answers pass through AfterVerification, which adds the pins and the
 * error text. A waiting check lives as a Job in active_jobs_, and the late answer reaches it only
 * through a weak pointer, so destroying the verifier silences whoever still waits.
 */
#include "net/quic/handshake/proof_verifier.h"

#include "net/cert/decoded_certificate.h"
#include "net/crypto/signature_verifier.h"
#include "net/runtime/metrics/histogram_site.h"
#include "net/ssl/ssl_settings_service.h"
#include "platform/system/security.h"

namespace net {

static const HistogramSite kEVCertificateInWhitelist = HistogramSite::Boolean("Net.SSL_EVCertificateInWhitelist");

// All that one check needs after VerifyProof has returned. The certificate verifier is given
// pointers into details and to request, and members die in reverse order, so request has to stay
// the last one.
struct ProofVerifierVastelor::Job {
    const std::string host;
    const X509CertificateRef chain;
    std::string error_details;
    std::unique_ptr<ProofVerificationDetails> details;
    Callback callback;
    std::unique_ptr<CertVerifier::Request> request;  // ends before what it writes to
};

ProofVerifierVastelor::~ProofVerifierVastelor() = default;

static bool VerifySignature(const std::string& server_config, const std::string& signature, const std::string& leaf) {
    using namespace std::literals;
    constexpr std::string_view kEcdsaWithSha256 = "\x30\x0A\x06\x08\x2A\x86\x48\xCE\x3D\x04\x03\x02"sv;
    // The sv suffix keeps the final zero byte, so 29 bytes go ahead of the configuration; a plain
    // C string would stop at 28.
    constexpr std::string_view kLabel = "QUIC server config signature\0"sv;  // so that it can't be a signature of anything else

    const DecodedCertificate certificate(leaf);
    if (!certificate) return false;
    SignatureVerifier verifier;
    const PublicKeyType type = GetCertificatePublicKeyInfo(CreateCertificateHandle(leaf)).type;
    if (type == PublicKeyType::kECDSA) {
        if (!verifier.Begin(kEcdsaWithSha256, signature, certificate.SubjectPublicKeyInfo())) return false;
    } else if (type == PublicKeyType::kRSA) {
        if (!verifier.BeginRSAPSS(SignatureVerifier::SHA256, SignatureVerifier::SHA256, 32, signature, certificate.SubjectPublicKeyInfo()))
            return false;
    } else {
        LogError("Unsupported public key type " + std::to_string(int(type)));
        return false;
    }
    verifier.Update(kLabel);
    verifier.Update(server_config);
    return verifier.Finish();
}

QuicAsyncStatus ProofVerifierVastelor::VerifyProof(const std::string& host, const std::string& server_config,
                                                   const std::vector<std::string>& certs, const std::string& signature,
                                                   const ProofVerifyContext* context, std::string* error_details,
                                                   std::unique_ptr<ProofVerificationDetails>* details, Callback callback) {
    error_details->clear();
    if (!context) {
        *error_details = "Missing context";
        return QUIC_FAILURE;
    }
    const auto refuse = [&](const char* why) {
        *error_details = why;
        *details = std::make_unique<ProofVerificationDetails>();
        (*details)->cert_verify_result.cert_status = CERT_STATUS_INVALID;
        return QUIC_FAILURE;
    };
    if (certs.empty()) return refuse("Failed to create certificate chain. Certs are empty.");
    X509CertificateRef chain = X509Certificate::CreateFromDERCertChain({certs.begin(), certs.end()});
    if (!chain) return refuse("Failed to create certificate chain");
    if (!VerifySignature(server_config, signature, certs.front())) return refuse("Failed to verify signature of server config");

    // The job holds its own host, chain and details, since the caller's arguments may be gone when
    // a late answer comes.
    const auto job = std::make_shared<Job>(Job{host, std::move(chain), "", std::make_unique<ProofVerificationDetails>(), {}, {}});
    const std::weak_ptr<Job> weak = job;
    const int result =
        AfterVerification(*job, cert_verifier_->Verify(
                                    job->chain, host, "", context->cert_verify_flags, GetCRLSet(), &job->details->cert_verify_result,
                                    [this, weak](int later) {
                                        const std::shared_ptr<Job> done = weak.lock();
                                        if (!done) return;
                                        const bool ok = AfterVerification(*done, later) == OK;
                                        // The local pointer keeps the job alive past this, and
                                        // nothing below touches the verifier, so a callback that
                                        // destroys the verifier still finds its arguments intact.
                                        active_jobs_.erase(done);
                                        done->callback(ok, done->error_details, std::move(done->details));
                                    },
                                    &job->request, context->net_log));
    // The callback is stored only after Verify has returned, so the certificate verifier must not
    // run its own before that. An immediate answer leaves it unused.
    if (result == ERR_IO_PENDING) {
        job->callback = std::move(callback);
        active_jobs_.insert(job);
        return QUIC_PENDING;
    }
    *error_details = job->error_details;
    *details = std::move(job->details);
    return result == OK ? QUIC_SUCCESS : QUIC_FAILURE;
}

int ProofVerifierVastelor::AfterVerification(Job& job, int result) const {
    if (result == ERR_IO_PENDING) return result;
    const CertificateVerifyResult& found = job.details->cert_verify_result;
    // Pins are checked only where the chain is accepted or its fault is minor; a mismatch then
    // replaces even the minor error, while a graver one stands as it is.
    if (transport_security_state_ && (result == OK || IsMinorCertError(result, found.cert_status)) &&
        !transport_security_state_->VerifyPublicKeyPins(job.host, found.is_issued_by_known_root, found.public_key_hashes,
                                                        job.details->pinning_failure_log))
        result = ERR_SSL_PINNED_KEY_NOT_IN_CERT_CHAIN;
    // This only counts: for EV certificates the first 8 bytes of the SHA-256 are looked up, and
    // the answer doesn't change the result.
    if (const auto whitelist = GetEVCertificateWhitelist(); found.cert_status & CERT_STATUS_IS_EV && whitelist && whitelist->IsValid())
        kEVCertificateInWhitelist.Add(whitelist->ContainsCertificateHash(dulm::sha256(*job.chain->cert_handle()).substr(0, 8)));
    if (result != OK) job.error_details = "Failed to verify certificate chain: net::" + std::string(NetErrorShortName(result));
    return result;
}

}  // namespace net
