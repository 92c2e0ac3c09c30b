#pragma once
#include "net/cert/certificate_fetcher.h"

namespace net {

class URLRequestContext;

/// Verifications reach the network by the requests of a context, which outlives it: `SetOCSPRequestContext(&fetcher);`
class URLRequestCertificateFetcher : public CertificateFetcher {
public:
    explicit URLRequestCertificateFetcher(URLRequestContext* context) : context_(context) {}
    std::unique_ptr<CertificateFetch> NewRequest(CertificateFetchOrder order, CertificateFetch::Delegate* delegate) override;

private:
    URLRequestContext* const context_;
};

}  // namespace net
