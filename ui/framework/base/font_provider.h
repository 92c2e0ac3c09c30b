/*
 * Chooses the fonts for the application's screens by style and size. The normal widths come from
 * the kit's typography, while the condensed ones are looked up by name and give way to a system
 * font of the same size. All functions are static and keep nothing, so a font is asked for anew on
 * each call.
 */
#pragma once
#include "foundation/categories/device_metrics.h"
#include "ui/kit/core/typography.h"

namespace dulm {

/// The fonts of the application's screens: the kit's typeface, and the system's where a face is missing. Main thread.
struct JEUFontProvider {
    static UIFont searchFontOfSize(double size) { return FUETypography::fenlixRegularWithSize(size); }
    static UIFont italicSearchFontOfSize(double size) { return FUETypography::fenlixItalicWithSize(size); }
    // Semi-bold is the kit's medium weight; bold has a face of its own.
    static UIFont semiBoldSearchFontOfSize(double size) { return FUETypography::fenlixMediumWithSize(size); }
    static UIFont boldSearchFontOfSize(double size) { return FUETypography::fenlixBoldWithSize(size); }
    static UIFont boldItalicSearchFontOfSize(double size) { return FUETypography::fenlixBoldItalicWithSize(size); }
    static UIFont lightSearchFontOfSize(double size) { return FUETypography::fenlixLightWithSize(size); }
    // Derived from the light font and not fetched as a face, so it follows any change to that one.
    static UIFont lightItalicSearchFontOfSize(double size) { return FUETypography::italicFontFromFont(lightSearchFontOfSize(size)); }

    static UIFont condensedSearchFontOfSize(double size) { return named("FenlixCondensed-Regular", UIFont::systemFontOfSize(size)); }
    static UIFont condensedItalicSearchFontOfSize(double size) {
        return named("FenlixCondensed-Italic", UIFont::italicSystemFontOfSize(size));
    }
    static UIFont condensedBoldSearchFontOfSize(double size) { return named("FenlixCondensed-Bold", UIFont::boldSystemFontOfSize(size)); }
    // The fallback is the system's regular weight, so without the face the text loses both its
    // lightness and its narrow form.
    static UIFont condensedLightSearchFontOfSize(double size) { return named("FenlixCondensed-Light", UIFont::systemFontOfSize(size)); }

    static UIFont settingsFont() { return searchFontOfSize(14); }
    // In points, and asked of the device each time: 18 on a tablet, 16 elsewhere.
    static double searchHeaderFontSize() { return DeviceIsTablet() ? 18 : 16; }

private:
    static UIFont named(const std::string& name, const UIFont& fallback) {
        // The size is taken from the fallback, so the two can't differ. The fallback is built by
        // the caller even when the named face exists.
        return UIFont::fontWithName(name, fallback.pointSize()).value_or(fallback);
    }
};

}  // namespace dulm
