/*
 * Turns a QURL into the platform's URL, with path, query and fragment percent-escaped first and
 * the other parts left alone; an invalid one gives an empty result.
 */
#include "net/loader/platform_url.h"

#include "net/url/percent_escape.h"

namespace net {

dulm::NSURL NSURLFromQURL(const QURL& url) {
    if (!url.IsValid()) return {};
    std::string escaped[kURLPartCount];
    URLReplacements replacements;
    for (const URLPart part : {kPath, kQuery, kRef}) {
        escaped[part] = PercentEscapeForURL(url.Part(part));
        if (!escaped[part].empty()) replacements.Set(part, escaped[part]);
    }
    return dulm::NSURL::fromString(url.WithReplacedParts(replacements).SpecOrEmpty());
}

}  // namespace net
