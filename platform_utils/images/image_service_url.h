#pragma once
#include <vector>

#include "platform/base/geometry.h"
#include "platform/url/url.h"

namespace dulm {

// The maker's image service sends a picture in whatever size its address asks for. The options are joined by "-" and stand behind the last
// "=" ("…/abc=w48-h48-c"), or in older addresses as a folder of their own ("/a/b/c/d/w48-h48-c/photo.jpg"). Any thread may ask.

bool isDOKUUrl(const NSURL& url);  // of one of the service's hosts
bool isLegacyDOKUURL(const NSURL& url);

std::optional<std::string> DOKUArgumentsString(const NSURL& url);
std::optional<std::string> legacyDOKUArgumentsString(const NSURL& url);
CGSize maximumDOKUImageSize(const NSURL& url);  // the largest number where the options set no limit

// Each replaces the options that were there. Sizes are pixels, rounded up, and 3200 at most.
NSURL DOKUURLRequestingMaxSize(const NSURL& url, double size);
NSURL DOKUURLRequestingDimensions(const NSURL& url, CGSize size);
NSURL DOKUURLRequestingExactDimensions(const NSURL& url, CGSize size);
NSURL DOKUURLRequestingSmartCropToMaxSize(const NSURL& url, double size);
NSURL DOKUURLRequestingSmartCropToDimensions(const NSURL& url, CGSize size);
NSURL DOKUURLRequestingCenteredCropToDimensions(const NSURL& url, CGSize size);
NSURL DOKUURLWithArguments(const NSURL& url, const std::vector<std::string>& options);
NSURL DOKULegacyURLWithArgumentsString(const NSURL& url, const std::string& options);  // none when the path has no place for them

NSURL URLByRemovingDOKUInfo(const NSURL& url);  // without the last "=" and what follows
NSURL URLByAppendingTrailingSlash(const NSURL& url);

}  // namespace dulm
