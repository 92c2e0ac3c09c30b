#pragma once
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "net/base/upload_data_stream.h"
#include "net/url/qurl.h"

// How a verification reaches the network: what the stack's URL requests do for it, as far as it needs them. All of it lives on the network
// thread.

namespace net {

/// What to ask for.
struct CertificateFetchOrder {
    QURL url;
    std::string method;
    std::vector<std::pair<std::string, std::string>> headers;
    std::unique_ptr<UploadDataStream> upload;  // or null
    int load_flags = 0;
};

/// A request under way; destroying it cancels, also inside the delegate's calls.
class CertificateFetch {
public:
    class Delegate {
    public:
        virtual ~Delegate() = default;
        virtual void OnReceivedRedirect(const QURL& new_url) = 0;  // which is followed, unless the request is destroyed
        virtual void OnResponseStarted(int result) = 0;            // OK or an error
        virtual void OnReadCompleted(int result) = 0;              // after a read that was pending: a count or an error
    };

    virtual ~CertificateFetch() = default;
    virtual void Start() = 0;                                            // the delegate may be called before it returns
    virtual int Read(std::shared_ptr<IOBuffer> buffer, int length) = 0;  // a count, 0 at the end, ERR_IO_PENDING or another error

    virtual int GetResponseCode() const = 0;
    virtual std::string GetMimeType() const = 0;
    virtual std::string GetRawHeaders() const = 0;
};

class CertificateFetcher {
public:
    virtual ~CertificateFetcher() = default;
    virtual std::unique_ptr<CertificateFetch> NewRequest(CertificateFetchOrder order, CertificateFetch::Delegate* delegate) = 0;
};

}  // namespace net
