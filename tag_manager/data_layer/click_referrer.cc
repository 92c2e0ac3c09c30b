#include "tag_manager/data_layer/click_referrer.h"

#include "platform/base/text.h"
#include "platform/dispatch/process.h"
#include "platform/url/url.h"
#include "tag_manager/base/log.h"
#include "tag_manager/base/property_list_util.h"
#include "tag_manager/base/value_escape_util.h"

namespace dulm {

namespace TAGClickReferrerUtil {

constexpr const char* fileName = "ClickReferrer";

namespace {
struct ClickReferrerCache : NSObject {
    Lock lock;
    std::optional<Dictionary> byConversionId;

    Dictionary& loaded() {
        if (byConversionId) return *byConversionId;
        const Value saved = TAGPropertyListUtil::readPropertyList(fileName);
        return byConversionId.emplace(saved.getIf<Dictionary>() ? *saved.getIf<Dictionary>() : Dictionary());
    }
};
}  // namespace

std::map<std::string, std::string> parseComponentsFromQueryParameters(std::string_view query) {
    std::map<std::string, std::string> components;
    for (const auto& piece : split(query, "&")) {
        const auto parts = split(piece, "=");
        const auto name = TAGValueEscapeUtil::urlDecode(parts.front());
        const auto value = TAGValueEscapeUtil::urlDecode(parts.back());
        if (parts.size() == 2 && name && value)
            components[*name] = *value;
        else
            TAGLog::warning("Invalid component: " + piece);
    }
    return components;
}

static std::optional<std::string> extractComponent(const std::string& component, std::string_view query) {
    if (query.empty()) return std::nullopt;
    const auto components = parseComponentsFromQueryParameters(query);
    const auto found = components.find(component);
    return found == components.end() ? std::nullopt : std::optional(found->second);
}

void addClickReferrer(const std::string& referrer) {
    const std::string conversionId = extractComponent("conv", referrer).value_or("");
    if (conversionId.empty()) return;
    auto& cache = shared<ClickReferrerCache>();
    std::lock_guard guard(cache.lock);
    cache.loaded()[conversionId] = referrer;
    TAGPropertyListUtil::writePropertyListAsync(fileName, cache.loaded());
}

std::optional<std::string> clickReferrerForConversionId(const std::string& conversionId, const std::optional<std::string>& component) {
    auto& cache = shared<ClickReferrerCache>();
    std::lock_guard guard(cache.lock);
    const auto found = cache.loaded().find(conversionId);
    const std::string referrer = found == cache.loaded().end() ? "" : found->second.string();
    if (referrer.empty()) return std::nullopt;
    return component ? extractComponent(*component, referrer) : referrer;
}

void clearCache() {
    auto& cache = shared<ClickReferrerCache>();
    std::lock_guard guard(cache.lock);
    cache.byConversionId.reset();
}

}  // namespace TAGClickReferrerUtil

void TAGBemtolkClickReferrerListener::changed(const Dictionary& update) {
    const std::string* link = nullptr;
    if (update.contains("bvk.url"))
        link = update.at("bvk.url").getIf<std::string>();
    else if (update.contains("bvk"))
        link = update.at("bvk")["url"].getIf<std::string>();
    if (!link) return;
    const NSURL url = NSURL::fromString(*link);
    if (const auto referrer = TAGClickReferrerUtil::extractComponent("referrer", url.query()))
        TAGClickReferrerUtil::addClickReferrer(*referrer);
}

}  // namespace dulm
