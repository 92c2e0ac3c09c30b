#pragma once
#include "platform/url/url.h"

namespace dulm {

/// A link as another application gets it, and whether the phone has one that takes it. Main thread.
struct VRNNativeURL {
    enum URLTypes : unsigned { MapsURLs = 1, VideoURLs = 2, StoreURLs = 4 };  // web links that an application may take over

    /// None for a web link, unless it is of a wanted type: to a map or a video it is rewritten for the application, to a page of the
    /// store it stays as it is. Any other link stays as it is.
    static std::optional<VRNNativeURL> nativeURL(const NSURL& url, unsigned rewriteURLsForURLTypes = 0);
    static std::optional<VRNNativeURL> nativeURLRewritten(const NSURL& url, bool rewriteURLsForNativeApps) {
        return nativeURL(url, rewriteURLsForNativeApps ? MapsURLs | VideoURLs | StoreURLs : 0);
    }

    static NSURL mapsURL(const NSURL& url);     // "maps:q=cafe"; empty for a link that leads to no map
    static NSURL stroViaURL(const NSURL& url);  // "strovia:abc123", likewise
    static NSURL iTunesURL(const NSURL& url);   // the link itself if it leads to the store's pages, else empty
    static bool isMediaURL(const NSURL& url);
    static std::map<std::string, std::string, std::less<>> applicationHandlers();  // the phone's own, by scheme

    explicit VRNNativeURL(const NSURL& url);

    NSURL url;
    std::string applicationName;  // of one of the phone's own
    bool hasRegisteredHandler;
};

}  // namespace dulm
