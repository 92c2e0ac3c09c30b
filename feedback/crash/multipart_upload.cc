/*
 * Builds a multipart form and posts it, or writes it to a file. send has body put the whole form
 * together in memory, parameters first and files after them, before it opens any connection. A
 * failure to build it, or to get an answer, is returned as the error.
 */
#include "feedback/crash/multipart_upload.h"

#include "net/url/percent_escape.h"
#include "platform/storage/file_manager.h"
#include "platform/url/connection.h"

namespace dulm::quemba_shunwick {

constexpr Duration uploadTimeout = 10s;

HTTPMultipartUpload::HTTPMultipartUpload(NSURL url)
    : URL(std::move(url)),
      multipartBoundary(format("---------------------------%08X%08X", randomBelow(INT32_MAX), randomBelow(INT32_MAX))) {}

std::string HTTPMultipartUpload::startOfPart(const std::string& name) const {
    return format("--%@\r\nContent-Disposition: form-data; name=\"%@\"", multipartBoundary, net::PercentEscapeForURL(name));
}

Result<Data> HTTPMultipartUpload::body() const {
    std::string text;
    for (const auto& [name, value] : parameters) text += startOfPart(name) + "\r\n\r\n" + value + "\r\n";
    std::vector<std::string> fileParts;
    for (const auto& [name, file] : files_) {
        const auto* path = std::get_if<std::string>(&file);
        // Files given by path are read at this point, not when they were added. One that can't be
        // read stops the upload before anything is sent.
        const Result<Data> contents = path ? NSFileManager::defaultManager().read(*path) : std::get<Data>(file);
        if (!contents) return contents;
        fileParts.push_back(startOfPart(name) + "; filename=\"minidump.dmp\"\r\nContent-Type: application/octet-stream\r\n\r\n" +
                            contents->string());
    }
    // File parts have no line break at their end: join puts one between them, and the last comes
    // with the closing boundary.
    return Data(text + join(fileParts, "\r\n") + "\r\n--" + multipartBoundary + "--\r\n");
}

Result<Data> HTTPMultipartUpload::send() {
    const auto form = body();
    if (!form) return form;
    if (URL.isFileURL()) {
        // Success gives empty data, and response_ is left as it was, since no server has answered.
        const auto written = NSFileManager::defaultManager().write(*form, URL.path());
        return written ? Result<Data>(Data()) : written.error();
    }
    const auto request = make<NSMutableURLRequest>(URL, uploadTimeout);
    request->HTTPMethod = "POST";
    request->setValue(format("multipart/form-data; boundary=%@", multipartBoundary), "Content-type");
    request->HTTPBody = *form;
    const auto answer = NSURLConnection::sendSynchronousRequest(request);
    if (!answer) return answer.error();
    response_ = answer->response;
    return answer->data;
}

}  // namespace dulm::quemba_shunwick
