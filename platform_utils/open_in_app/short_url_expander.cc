/*
 * Turns a link on the short host into the address it leads to by one blocking request, and
 * recognises by its form alone a link that is meant for one application. Where expansion fails at
 * some step, the link comes back as it was given, so the result alone doesn't tell a caller why
 * nothing changed.
 */
#include "platform_utils/open_in_app/short_url_expander.h"

#include "foundation/config/hosts.h"
#include "foundation/web/url_manipulation.h"
#include "platform/base/text.h"
#include "platform/storage/json.h"
#include "platform/text/regular_expression.h"
#include "platform/url/connection.h"

namespace dulm {

bool VRNShortURLExpander::isShortURL(const NSURL& url) const { return url.host() == hosts::shortLinks; }

NSURL VRNShortURLExpander::expandShortURL(const NSURL& url) const {
    if (!isShortURL(url)) return url;
    NSURL question =
        bxr_URLByAppendingQueryValue(NSURL::fromString(hosts::https(hosts::apis, "/links/expand")), url.absoluteString(), "shortUrl");
    if (!apiKey_.empty()) question = bxr_URLByAppendingQueryValue(question, apiKey_, "key");
    const auto answer = NSURLConnection::sendSynchronousRequest(make<NSMutableURLRequest>(question));
    const auto reply = answer ? valueFromJsonData(answer->data) : Result<Value>(answer.error());
    // The order matters: `*reply` may be read only once the reply is known to hold a value.
    if (!reply || !(*reply)["error"].isNull() || (*reply)["status"] != Value("OK")) return url;
    const NSURL expanded = NSURL::fromString((*reply)["longUrl"].string());
    return expanded ? expanded : url;
}

bool isDurableDeepLinkURL(const std::string& url) {
    static const std::string domain = replaceAll(hosts::shortLinks, ".", "\\.");
    // The alternation stays within the group: either a name and ".app." stand before the domain,
    // or "/app" follows it. Both need one more slash behind them.
    static const NSRegularExpression pattern(R"(^https?://(?:[^\s/]+\.app\.)" + domain + "|" + domain + R"(/app)/)",
                                             NSRegularExpressionCaseInsensitive);
    return pattern.firstMatchInString(url).has_value();
}

}  // namespace dulm
