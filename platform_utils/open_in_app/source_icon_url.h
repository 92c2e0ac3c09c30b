#pragma once
#include "platform/url/url.h"

namespace dulm {

/// The address of an application's icon, with a list of the sizes in which it exists: "…/icon_%25size%25.png?size=29%2C58".
struct VRNSourceIconURL {
    static NSURL sourceIconURL(const std::string& baseURLString, const std::string& appName, const std::string& iconNameTemplate,
                               const std::vector<std::string>& sizeStrings);
    static std::optional<std::vector<std::string>> availableSizesForSourceIconURL(const NSURL& url);
    static NSURL URLForSize(const std::string& size, const NSURL& sourceIconURL);  // empty for a size that isn't listed
};

}  // namespace dulm
