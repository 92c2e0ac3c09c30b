/*
 * Takes referrers out of links that arrive in data layer updates and keeps them, in memory and in
 * a file, by conversion id. The listener extracts the link's "referrer" parameter, which is itself
 * a query string; its "conv" component becomes the key and the whole string the value. Lookups
 * return that string or one component of it.
 */
#include "tag_manager/data_layer/click_referrer.h"

#include "platform/base/text.h"
#include "platform/storage/kept_file.h"
#include "platform/url/url.h"
#include "tag_manager/base/log.h"
#include "tag_manager/base/value_escape_util.h"

namespace dulm {

namespace TAGClickReferrerUtil {

constexpr const char* fileName = "ClickReferrer";

namespace {
class ClickReferrerCache : public NSObject {
public:
    void add(const std::string& conversionId, const std::string& referrer) {
        {
            // Released before file_ is told of the change, since content() takes the same lock to
            // supply what is saved.
            std::lock_guard guard(lock_);
            byConversionId_[conversionId] = referrer;
        }
        file_.changed();
    }
    std::string referrer(const std::string& conversionId) {
        // Must precede the lookup, or referrers saved by an earlier run could be missed.
        file_.read();
        std::lock_guard guard(lock_);
        const auto found = byConversionId_.find(conversionId);
        return found == byConversionId_.end() ? "" : found->second.string();
    }

private:
    bool takeIn(const Value& saved) {
        std::lock_guard guard(lock_);
        // insert leaves existing keys alone, so a referrer added before the file was read is not
        // replaced by the older saved one.
        if (const auto* referrers = saved.getIf<Dictionary>()) byConversionId_.insert(referrers->begin(), referrers->end());
        return saved.getIf<Dictionary>();
    }
    Value content() {
        std::lock_guard guard(lock_);
        return byConversionId_;
    }

    Lock lock_;
    Dictionary byConversionId_;
    // Declared last so that it is destroyed first: its callbacks use the lock and the dictionary
    // above.
    KeptFile file_{*this,
                   pathAppending(NSFileManager::defaultManager().documentsFolder(), fileName),
                   {.takeIn = [this](const Value& saved) { return takeIn(saved); }, .content = [this] { return content(); }}};
};
}  // namespace

// Splits before decoding, so an escaped "&" or "=" stays inside its value: "a=b%26c" gives "b&c"
// for "a". A piece without exactly one "=" or that can't be decoded is skipped with a warning, and
// the last of repeated names wins.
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

// The query "referrer=conv%3D7%26a%3Db" arrives here as "conv=7&a=b" and is stored whole under
// "7". Without a conversion id there is no key, and the referrer is dropped.
void addClickReferrer(const std::string& referrer) {
    const std::string conversionId = extractComponent("conv", referrer).value_or("");
    if (conversionId.empty()) return;
    shared<ClickReferrerCache>().add(conversionId, referrer);
}

// With "conv=7&a=b" stored, "7" and component "a" give "b"; with no component the whole string
// comes back. An unknown id or an absent component gives none.
std::optional<std::string> clickReferrerForConversionId(const std::string& conversionId, const std::optional<std::string>& component) {
    const std::string referrer = shared<ClickReferrerCache>().referrer(conversionId);
    if (referrer.empty()) return std::nullopt;
    return component ? extractComponent(*component, referrer) : referrer;
}

}  // namespace TAGClickReferrerUtil

void TAGBemtolkClickReferrerListener::changed(const Dictionary& update) {
    const std::string* link = nullptr;
    // The flat key wins over the nested one: if "bvk.url" is present but not a string, "bvk" is
    // not tried.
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
