/*
 * Gives the rows one place to ask for their shared picture, texts and overlay colour. Every member
 * is static, and the named accessors are thin wrappers around the two general lookups.
 */
#pragma once
#include "ui/kit/core/resources.h"

namespace dulm {

/// The pictures, texts and colours of the rows.
struct FUEContentViewsResources {
    static std::shared_ptr<UIImage> contentViewsImageWithResourceName(const std::string& name);
    static std::shared_ptr<UIImage> contentViewsErrorImage() { return contentViewsImageWithResourceName("ic_report_problem_red"); }
    static UIColor disabledOverlayBackgroundColor() { return UIColor::colorWithWhite(1, 0.5); }

    static std::string contentViewsStringForId(size_t stringId);  // empty for any other number than these
    // The numbers here and below are positions in contentViewsStringKeys, so both lists have to
    // change together.
    static std::string contentViewsCheckBoxDeselectAccessibilityHint() { return contentViewsStringForId(0); }
    static std::string contentViewsDefaultErrorString() { return contentViewsStringForId(1); }
    static std::string contentViewsCheckBoxSelectAccessibilityHint() { return contentViewsStringForId(2); }
    static std::string contentViewsNoNetworkString() { return contentViewsStringForId(3); }
    // In spite of its name, error rows use this text as their title, when a network error isn't
    // about being offline.
    static std::string contentViewsNoServerButtonString() { return contentViewsStringForId(4); }
    static std::string contentViewsTryAgainButtonString() { return contentViewsStringForId(5); }
};

}  // namespace dulm
