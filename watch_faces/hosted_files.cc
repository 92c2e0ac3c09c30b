/*
 * Builds addresses below a hosted folder, fetches files over https and reads loosely typed JSON.
 * The readers turn a wrong type into an empty result instead of failing, and isPackageName relies
 * on that.
 */
#include "watch_faces/hosted_files.h"

#include "net/url/percent_escape.h"
#include "platform/base/text.h"
#include "platform/url/url_error.h"

namespace dulm {

NSURL hostedFileURL(const NSURL& folder, const std::string& path) {
    // The added slashes let one search cover both ends: "../x" and "a/.." match, while "a..b"
    // stays allowed.
    if (("/" + path + "/").find("/../") != std::string::npos) return {};
    return NSURL::fromString(folder.absoluteString() + net::PercentEscapeForPath(path));
}

void fetchHostedFile(const std::shared_ptr<BVKSessionFetcher>& fetcher, std::function<void(const Result<Data>&)> completion) {
    if (!equalIgnoringAsciiCase(fetcher->mutableRequest()->URL.scheme(), "https"))
        return mainQueue()->async([completion] { completion(NSError(NSURLErrorDomain, NSURLErrorUnsupportedURL)); });
    fetcher->setUseBackgroundSession(true);
    fetcher->beginFetchWithCompletionHandler([completion](const std::optional<Data>& data, const NSError& error) {
        if (error) return completion(error);
        // A fetch can succeed without bringing a byte; that becomes a bad server response, so a
        // success always carries data.
        if (!data || data->empty()) return completion(NSError(NSURLErrorDomain, NSURLErrorBadServerResponse));
        completion(*data);
    });
}

bool isPackageName(const Value& name) {
    constexpr const char* allowed = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789_.";
    // A value that isn't a text reads as empty here and is refused by the same check as an empty
    // name.
    const std::string text = textIn(name);
    return !text.empty() && text.find_first_not_of(allowed) == std::string::npos;
}

std::string textIn(const Value& json) { return json.getIf<std::string>() ? json.string() : ""; }

std::vector<std::string> textsIn(const Value& json) {
    std::vector<std::string> texts;
    if (const auto* members = json.getIf<Array>())
        for (const Value& member : *members)
            if (const auto* text = member.getIf<std::string>()) texts.push_back(*text);
    return texts;
}

}  // namespace dulm
