/*
 * Answers file and data addresses on the phone itself, without a connection. localAnswer turns
 * away other schemes, then has the file read or the text after the comma decoded, and either way
 * gives back the response and its complete bytes together. Redirects are checked with
 * isOnThisPhone too, so both places agree on what is local.
 */
#include "platform/url/loading/local_answer.h"

#include "net/url/percent_escape.h"
#include "platform/base/encoding.h"
#include "platform/storage/file_manager.h"

namespace dulm {

bool isOnThisPhone(const NSURL& url) { return url.isFileURL() || equalIgnoringAsciiCase(url.scheme(), "data"); }

static Result<NSCachedURLResponse> answerOfFile(const NSURL& url) {
    const auto file = NSFileManager::defaultManager().read(url.path());
    if (!file) return urlError(NSURLErrorFileDoesNotExist, url, "The file can't be read.", {{NSError::underlyingErrorKey, file.error()}});
    return NSCachedURLResponse{make<NSURLResponse>(url, "application/octet-stream", int64_t(file->size())), *file};
}

static Result<NSCachedURLResponse> answerInAddress(const NSURL& url) {
    constexpr std::string_view scheme = "data:", base64Mark = ";base64";
    const std::string_view text = url.absoluteString();
    const size_t comma = text.find(',');
    if (comma == std::string_view::npos) return urlError(NSURLErrorBadURL, url, "bad URL");
    std::string type = replaceAll(std::string(text.substr(scheme.size(), comma - scheme.size())), "%20", "");  // pages put blanks there
    std::string bytes;
    // A bare '#' begins the fragment and ends the data, while "%23" is decoded and stays part of
    // it. In "%41b" the triplet gives 'A', its two digits are skipped, and 'b' follows as it is.
    for (size_t i = comma + 1; i < text.size() && text[i] != '#'; ++i) {
        unsigned char byte = 0;
        const bool escaped = net::DecodePercentTripletAt(text, i, byte);
        bytes += escaped ? char(byte) : text[i];
        if (escaped) i += 2;
    }
    if (lowercaseAscii(type).ends_with(base64Mark)) {
        type.resize(type.size() - base64Mark.size());
        const auto decoded = bytesFromBase64(bytes);
        if (!decoded) return urlError(NSURLErrorCannotDecodeContentData, url, "cannot decode raw data");
        bytes = *decoded;
    }
    // ";charset=utf-8" becomes "text/plain;charset=utf-8".
    if (type.empty() || type[0] == ';') type.insert(0, "text/plain");
    // Made just to have its header taken apart into type and encoding.
    const NSHTTPURLResponse described(url, 0, "", {{"Content-Type", type}});
    return NSCachedURLResponse{make<NSURLResponse>(url, described.MIMEType, int64_t(bytes.size()), described.textEncodingName),
                               Data(bytes)};
}

Result<NSCachedURLResponse> localAnswer(const NSURL& url) {
    if (!isOnThisPhone(url)) return urlError(NSURLErrorUnsupportedURL, url, "unsupported URL");
    return url.isFileURL() ? answerOfFile(url) : answerInAddress(url);
}

}  // namespace dulm
