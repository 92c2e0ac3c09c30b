#pragma once
#include "foundation/config/updatable_resource.h"
#include "platform/graphics/color.h"
#include "platform/url/url.h"
#include "platform_utils/cache/persistent_cache.h"

namespace dulm {

/// Which colour a header above a web page has: what pages of that host said of themselves, else what a list of domains says. Main thread.
class JEUWebHeaderColors : public NSObject {
public:
    static JEUWebHeaderColors& sharedInstance() { return shared<JEUWebHeaderColors>(); }
    const Dictionary& domainToColorMap() const { return domainToColorMap_; }
    const std::shared_ptr<VRNPersistentCache>& domainThemeColorCache() const { return domainThemeColorCache_; }

protected:
    void didMake() override;

private:
    std::shared_ptr<BXRUpdatableResource> resource_;
    Dictionary domainToColorMap_;
    std::shared_ptr<VRNPersistentCache> domainThemeColorCache_;
};

UIColor webHeaderColorForURL(const NSURL& url);
void cacheThemeColor(const UIColor& color, const NSURL& forURL);  // for all pages of its host, and of hosts below that

double jeu_luminance(const UIColor& color);  // from 0 to 1
UIColor progressBarColor(const UIColor& onColor);

// As the cache keeps them: "255,128,0,255"
std::optional<std::string> stringForCache(const UIColor& color);  // none for a pattern
std::optional<UIColor> colorFromCachedString(const std::string& text);

}  // namespace dulm
