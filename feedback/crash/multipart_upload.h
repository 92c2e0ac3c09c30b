#pragma once
#include <variant>

#include "platform/url/request.h"

namespace dulm::quemba_shunwick {

/// Posts one form with files, and blocks until the server has answered. To a file URL it writes the body, for whoever wants to see it.
class HTTPMultipartUpload {
public:
    explicit HTTPMultipartUpload(NSURL url);

    const NSURL URL;
    const std::string multipartBoundary;
    std::map<std::string, std::string> parameters;
    void addFileContents(Data contents, const std::string& name) { files_[name] = std::move(contents); }
    void addFileAtPath(std::string path, const std::string& name) { files_[name] = std::move(path); }

    /// The body of the answer, whatever its status.
    Result<Data> send();
    const std::shared_ptr<NSURLResponse>& response() const { return response_; }

private:
    std::string startOfPart(const std::string& name) const;
    Result<Data> body() const;

    std::map<std::string, std::variant<Data, std::string>> files_;
    std::shared_ptr<NSURLResponse> response_;
};

}  // namespace dulm::quemba_shunwick
