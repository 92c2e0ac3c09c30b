#pragma once
#include "net/base/directory_lister.h"
#include "net/base/file_stream.h"
#include "net/url_request/jobs/simple_job.h"

namespace net {

/// Serves a file of this phone, or one part of it. A folder sends the request to the URL that ends in "/".
class FileRequestJob : public RangeRequestJob {
public:
    FileRequestJob(URLRequest* request, NetworkDelegate* network_delegate, FilePath path, std::shared_ptr<TaskRunner> file_runner)
        : RangeRequestJob(request, network_delegate),
          path_(std::move(path)),
          file_runner_(std::move(file_runner)),
          stream_(std::make_unique<FileStream>(file_runner_)) {}

    void Start() override;
    void Terminate() override;
    std::string ResponseMimeType() const override { return facts_.mime_type; }
    bool CheckRedirectResponse(QURL& location, int& status_code) const override;

protected:
    std::unique_ptr<ContentFilter> BuildContentFilter() override;
    bool ReadRawBytes(std::shared_ptr<IOBuffer> buffer, int size, int& bytes_read) override;

private:
    struct FileFacts {
        bool exists = false, is_directory = false;
        int64_t size = 0;
        std::string mime_type;  // empty: unknown
    };
    static FileFacts GatherFacts(const FilePath& path);
    void FactsGathered(const FileFacts& facts);
    void Opened(int result);
    void Seeked(int64_t position);
    void ReadFinished(int result);

    const FilePath path_;
    const std::shared_ptr<TaskRunner> file_runner_;
    std::unique_ptr<FileStream> stream_;
    FileFacts facts_;
    ByteRange range_;
    int64_t remaining_bytes_ = 0;
};

/// Serves a page that lists a folder.
class FileDirectoryRequestJob : public URLRequestJob, private DirectoryListerDelegate {
public:
    FileDirectoryRequestJob(URLRequest* request, NetworkDelegate* network_delegate, const FilePath& path)
        : URLRequestJob(request, network_delegate), path_(path), lister_(path, this) {}

    void Start() override;
    void Terminate() override;
    std::string ResponseMimeType() const override { return "text/html"; }
    std::string ResponseCharset() const override { return "utf-8"; }

protected:
    bool ReadRawBytes(std::shared_ptr<IOBuffer> buffer, int size, int& bytes_read) override;

private:
    void OnEntry(const DirectoryListerData& entry) override;
    void OnListingDone(int result) override;
    bool TakePage(IOBuffer& buffer, int size, int& bytes_read);
    void CompleteRead();

    const FilePath path_;
    DirectoryLister lister_;
    bool is_complete_ = false, has_header_ = false;
    std::string page_;                          // what hasn't been read of it
    std::shared_ptr<IOBuffer> waiting_buffer_;  // of a read that found nothing
    int waiting_size_ = 0;
};

/// For the scheme "file". Without a network delegate that allows it, no file is served.
class FileSchemeHandler : public SchemeHandler {
public:
    explicit FileSchemeHandler(std::shared_ptr<TaskRunner> file_runner) : file_runner_(std::move(file_runner)) {}
    std::shared_ptr<URLRequestJob> CreateJobFor(URLRequest* request, NetworkDelegate* delegate) override;
    bool AllowsRedirectTarget(const QURL&) const override { return false; }

private:
    const std::shared_ptr<TaskRunner> file_runner_;
};

}  // namespace net
