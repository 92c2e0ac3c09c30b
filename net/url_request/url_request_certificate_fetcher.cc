#include "net/url_request/url_request_certificate_fetcher.h"

#include "net/url_request/url_request.h"
#include "net/url_request/url_request_context.h"

namespace net {

class URLRequestCertificateFetch : public CertificateFetch, private RequestDelegate {
public:
    URLRequestCertificateFetch(URLRequestContext& context, CertificateFetchOrder order, Delegate* delegate)
        : delegate_(delegate), request_(context.NewRequest(order.url, LOWEST, this)) {
        request_->AssignMethod(std::move(order.method));
        for (const auto& [name, value] : order.headers) request_->AddExtraHeader(name, value, true);
        if (order.upload) request_->AttachUploadStream(std::move(order.upload));
        request_->StoreLoadFlags(order.load_flags);
    }

    void Start() override { request_->Start(); }
    int Read(std::shared_ptr<IOBuffer> buffer, int length) override {
        int count = 0;
        return request_->ReadBody(std::move(buffer), length, count) ? count : int(ERR_IO_PENDING);
    }

    int GetResponseCode() const override { return request_->ResponseStatusCode(); }
    std::string GetMimeType() const override { return request_->ResponseMimeType(); }
    std::string GetRawHeaders() const override {
        const auto& headers = request_->ParsedResponseHeaders();
        return headers ? headers->raw_text() : "";
    }

private:
    void RedirectArrived(URLRequest*, const RedirectRecord& redirect, bool&) override { delegate_->OnReceivedRedirect(redirect.new_url); }
    void ResponseBegun(URLRequest*) override { delegate_->OnResponseStarted(request_->status().error); }
    void BodyReadDone(URLRequest*, int bytes_read) override {
        delegate_->OnReadCompleted(bytes_read < 0 ? request_->status().error : bytes_read);
    }

    Delegate* const delegate_;
    const std::unique_ptr<URLRequest> request_;
};

std::unique_ptr<CertificateFetch> URLRequestCertificateFetcher::NewRequest(CertificateFetchOrder order,
                                                                           CertificateFetch::Delegate* delegate) {
    return std::make_unique<URLRequestCertificateFetch>(*context_, std::move(order), delegate);
}

}  // namespace net
