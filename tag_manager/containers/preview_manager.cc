/*
 * Recognizes the links that start and end a container preview, and keeps the container id and
 * request path that a start link sets together under one mutex. The end link drops only the path,
 * so containerId() still answers afterwards while buwoUrlPath() gives none.
 */
#include "tag_manager/containers/preview_manager.h"

#include "platform/base/text.h"
#include "platform/text/regular_expression.h"
#include "tag_manager/base/log.h"

namespace dulm {

// Relies on the id coming first, as both link patterns demand: "id=C1&bvk_auth=x" gives "C1". A
// query whose first pair has no "=" gives an empty id.
static std::string containerIdForQuery(std::string_view query) {
    const auto firstPair = split(split(query, "&").front(), "=");
    return firstPair.size() > 1 ? firstPair[1] : "";
}

bool TAGPreviewManager::generatePreviewDataForUrl(const NSURL& url) {
    static const NSRegularExpression enter(R"(^tagmanager.c.\S+:\/\/preview\/p\?id=\S+&bvk_auth=\S+&bvk_preview=\d+$)");
    static const NSRegularExpression leave(R"(^tagmanager.c.\S+:\/\/preview\/p\?id=\S+&bvk_preview=$)");
    if (!url) return false;
    const std::string line = "Preview Url = " + withoutAuthorization(url.absoluteString());
    TAGLog::info(line);

    const std::string id = containerIdForQuery(url.query());
    if (enter.firstMatchInString(url.absoluteString())) {
        std::lock_guard guard(mutex_);
        containerId_ = id;
        buwoUrlPath_ = "/r?" + std::string(url.query());
        return true;
    }
    // containerId() locks mutex_ itself, so it has to be called before the guard below is taken.
    // An end link for another container falls through and is refused.
    if (leave.firstMatchInString(url.absoluteString()) && containerId() == id) {
        std::lock_guard guard(mutex_);
        buwoUrlPath_.reset();
        return true;
    }
    TAGLog::info("Not a tag manager " + line);
    return false;
}

void TAGPreviewManager::clear() {
    std::lock_guard guard(mutex_);
    containerId_.reset();
    buwoUrlPath_.reset();
}

std::optional<std::string> TAGPreviewManager::containerId() const {
    std::lock_guard guard(mutex_);
    return containerId_;
}

std::optional<std::string> TAGPreviewManager::buwoUrlPath(const std::string& containerId) const {
    std::lock_guard guard(mutex_);
    return containerId_ == containerId ? buwoUrlPath_ : std::nullopt;
}

std::string TAGPreviewManager::withoutAuthorization(std::string_view url) {
    static const NSRegularExpression authorization("bvk_auth=[^&]*");
    return authorization.stringByReplacingMatchesInString(url, "bvk_auth=_snip_");
}

}  // namespace dulm
