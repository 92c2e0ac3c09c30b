#pragma once
#include "net/url_request/request_job_factory.h"
#include "net/url_request/url_request_job.h"

namespace net {

/// Remembers which part of the body is wanted.
class RangeRequestJob : public URLRequestJob {
public:
    using URLRequestJob::URLRequestJob;
    void ApplyExtraHeaders(const HttpRequestHeaders& headers) override;

protected:
    std::vector<ByteRange> ranges_;  // none: all of it
};

/// Serves a body that is in memory, or one part of it. Who derives from it says what there is.
class SimpleRequestJob : public RangeRequestJob {
public:
    using RangeRequestJob::RangeRequestJob;
    void Start() override;
    std::string ResponseMimeType() const override { return mime_type_; }
    std::string ResponseCharset() const override { return charset_; }

protected:
    /// At once, or ERR_IO_PENDING, and calls back.
    virtual int ProduceData(std::string& mime_type, std::string& charset, std::shared_ptr<const std::string>& data,
                            CompletionCallback callback) = 0;
    bool ReadRawBytes(std::shared_ptr<IOBuffer> buffer, int size, int& bytes_read) override;

private:
    void AskForData();
    void DataProduced(int result);

    ByteRange range_;
    std::string mime_type_, charset_;
    std::shared_ptr<const std::string> data_;
    int64_t next_offset_ = 0;
};

/// What a URL such as "data:text/html;charset=utf-8,%3Cb%3E" holds. Without a type it is plain text in US-ASCII.
struct DataURLContent {
    std::string mime_type, charset, data;
};
std::optional<DataURLContent> ParseDataURL(const QURL& url);

class DataRequestJob : public SimpleRequestJob {
public:
    using SimpleRequestJob::SimpleRequestJob;

protected:
    int ProduceData(std::string& mime_type, std::string& charset, std::shared_ptr<const std::string>& data, CompletionCallback) override;
};

/// For the scheme "data".
class DataSchemeHandler : public SchemeHandler {
public:
    std::shared_ptr<URLRequestJob> CreateJobFor(URLRequest* request, NetworkDelegate* delegate) override {
        return std::make_shared<DataRequestJob>(request, delegate);
    }
    bool AllowsRedirectTarget(const QURL&) const override { return false; }
};

}  // namespace net
