#pragma once
#include "platform/url/request.h"

namespace dulm {

class NSFileHandle;

/// The file that a download goes into, and what it takes to go on with it later. For one thread at a time.
class DownloadFile {
public:
    /// A download that broke off, and its request. None when that is no resume data, or its file has gone.
    static std::optional<std::pair<DownloadFile, std::shared_ptr<NSURLRequest>>> fromResumeData(const Data& resumeData);
    /// The file stays where it is, with this note of what it is a part of. None when the server couldn't go on.
    std::optional<Data> resumeData(NSURLRequest& request);

    void askForTheRest(HTTPHeaderFields& fields) const;
    /// Opens it for the body of that response, and keeps of an earlier one only what lies before it.
    Result<> begin(NSURLRequest& request, const NSURLResponse& response);
    Result<> open(const NSURL& source);
    Result<> write(std::string_view bytes, const NSURL& source);  // nothing after a failure
    void close() { file_ = nullptr; }
    void remove();

    const std::string& path() const { return path_; }
    int64_t size() const { return size_; }

private:
    std::string path_;
    std::string validator_;  // of the response that it belongs to: an entity tag, or a date
    int64_t size_ = 0;
    std::shared_ptr<NSFileHandle> file_;
};

}  // namespace dulm
