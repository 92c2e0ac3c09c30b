/*
 * Looks up the pictures and texts of the rows in their own bundle through the shared FUEResources.
 * Texts are asked for by number, which is a position in the table of keys.
 */
#include "ui/kit/rows/row_resources.h"

namespace dulm {

constexpr const char* contentViewsBundle = "QuembaKitContentViews.bundle";
// The order is fixed by the numbers in the header's accessors: a key inserted in the middle would
// shift the texts after it. New keys belong at the end.
constexpr const char* contentViewsStringKeys[] = {"CheckBoxDeselectAccessibilityHint",
                                                  "DefaultErrorTitle",
                                                  "CheckBoxSelectAccessibilityHint",
                                                  "NoNetworkAlertTitle",
                                                  "NoServerAlertTitle",
                                                  "TryAgainButton"};

std::shared_ptr<UIImage> FUEContentViewsResources::contentViewsImageWithResourceName(const std::string& name) {
    return FUEResources::sharedInstance().imageWithResourceName(name, contentViewsBundle);
}

std::string FUEContentViewsResources::contentViewsStringForId(size_t stringId) {
    // Both a number past the table and a key without a text give an empty string, so callers can't
    // tell the two apart.
    if (stringId >= std::size(contentViewsStringKeys)) return "";
    return FUEResources::sharedInstance().stringForKey(contentViewsStringKeys[stringId], contentViewsBundle).value_or("");
}

}  // namespace dulm
