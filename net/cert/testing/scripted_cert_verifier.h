#pragma once
#include <map>

#include "net/cert/cert_verifier.h"
#include "net/runtime/timer.h"

namespace net {

/// Says of each host's certificate what a test has told it; all others are fine. Needs a message loop.
///
///     verifier.verdicts["bad.test"] = ERR_CERT_DATE_INVALID;
class ScriptedCertVerifier : public CertVerifier {
public:
    std::map<std::string, int> verdicts;                     // by host
    std::map<std::string, CertificateVerifyResult> results;  // by host; else the certificate itself, and the verdict's status
    bool is_synchronous = false;                             // answers without the callback
    Duration delay;                                          // of the others
    std::vector<std::string> questions;                      // the hosts, in order

    int Verify(X509CertificateRef certificate, const std::string& host, const std::string&, int, CRLSetRef, CertificateVerifyResult* result,
               CompletionCallback callback, std::unique_ptr<Request>* request, const BoundNetLog&) override {
        questions.push_back(host);
        const auto verdict = verdicts.find(host);
        const int answer = verdict == verdicts.end() ? OK : verdict->second;
        CertificateVerifyResult found;
        found.verified_cert = std::move(certificate);
        found.cert_status = CertStatusFromNetError(answer);
        if (const auto scripted = results.find(host); scripted != results.end()) found = scripted->second;
        if (is_synchronous) {
            *result = std::move(found);
            return answer;
        }
        auto waiting = std::make_unique<Waiting>();
        waiting->timer.Start(delay, [=, callback = std::move(callback)] {
            *result = found;
            callback(answer);
        });
        *request = std::move(waiting);
        return ERR_IO_PENDING;
    }

private:
    struct Waiting : Request {
        OneShotTimer timer;
    };
};

}  // namespace net
