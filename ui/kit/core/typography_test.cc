/*
 * Checks which font the kit's type code hands out in three situations: with the kit's own files,
 * without them, and when asked for the bold or italic partner of a face. Each test builds a
 * SimulatedWorld first and then asks NRVTypography, FUETypography or the shared
 * NRVFenlixFontLoader. Those keep their loader and bundle name between calls, so the order of
 * steps inside a test matters. The tests that change these settings put the kit's own faces back
 * before they end.
 */
#include "ui/kit/core/typography.h"

#include <gtest/gtest.h>

#include "platform/dispatch/testing/world.h"
#include "platform/graphics/testing/fixed_typesetter.h"
#include "ui/kit/core/registration.h"

namespace dulm {
namespace {

TEST(Typography, TheKitsFacesComeFromTheirFiles) {
    SimulatedWorld world;
    // Has to come before registerKitClasses(): after that call the kit's fonts take over, as the
    // title font below shows.
    EXPECT_EQ(NRVTypography::defaultFontLoader()->regularFontOfSize(14), UIFont::systemFontOfSize(14));  // nobody has registered one
    registerKitClasses();
    EXPECT_EQ(NRVTypography::titleFont().fontName(), "Fenlix-Medium");
    EXPECT_EQ(NRVTypography::titleFont().pointSize(), 20);
    EXPECT_EQ(FUETypography::fenlixBoldItalicWithSize(9).fontName(), "Fenlix-BoldItalic");

    // A loader set by hand replaces the faces of the type scale but keeps its sizes, so the title
    // stays at 20 points. Setting null goes back to the kit's loader.
    NRVTypography::setFontLoader(make<NRVSystemFontLoader>());
    EXPECT_EQ(NRVTypography::titleFont(), UIFont::boldSystemFontOfSize(20));
    EXPECT_EQ(FUETypography::fenlixLightWithSize(9).fontName(), "Fenlix-Light");  // whatever the type scale uses
    NRVTypography::setFontLoader(nullptr);
    EXPECT_EQ(NRVTypography::display4Font().fontName(), "Fenlix-Light");

    // These are float values widened to double: 0.54f becomes 0.5400000214576721. EXPECT_EQ
    // compares exactly, so a plain 0.54 would not match.
    EXPECT_EQ(NRVTypography::captionFontOpacity(), 0.5400000214576721);
    EXPECT_EQ(NRVTypography::buttonFontOpacity(), 0.8700000047683716);
    EXPECT_EQ(FUETypography::defaultHintOpacity(), 0.25999999046325684);
}

TEST(Typography, WithoutFilesTheSystemsFontsTakeTheirPlace) {
    SimulatedWorld world;
    Typesetter::use(make<FixedTypesetter>());
    auto& loader = NRVFenlixFontLoader::sharedInstance();
    // Kept for comparison: naming the bundle already in use must leave the loaded resource alone,
    // while a different name must replace it.
    const auto before = loader.fontResource(NRVFenlixFontLoader::Bold);
    loader.setBundleFileName(NRVFenlixFontLoader::defaultBundleFileName);
    EXPECT_EQ(loader.fontResource(NRVFenlixFontLoader::Bold), before);
    loader.setBundleFileName("Nowhere.bundle");
    EXPECT_NE(loader.fontResource(NRVFenlixFontLoader::Bold), before);

    const UIFont regular = UIFont::systemFontOfSize(14), bold = UIFont::boldSystemFontOfSize(14),
                 italic = UIFont::italicSystemFontOfSize(14);
    // The faces fold into three system fonts. Light loses its lightness, medium counts as bold,
    // and bold italic keeps only its slant.
    EXPECT_EQ(loader.regularFontOfSize(14), regular);
    EXPECT_EQ(loader.lightFontOfSize(14), regular);
    EXPECT_EQ(loader.mediumFontOfSize(14), bold);
    EXPECT_EQ(loader.boldFontOfSize(14), bold);
    EXPECT_EQ(loader.boldItalicFontOfSize(14), italic);
    EXPECT_TRUE(loader.fontResource(NRVFenlixFontLoader::Bold)->hasFailedRegistration());

    loader.setBundleFileName("");
    EXPECT_EQ(loader.bundleFileName(), NRVFenlixFontLoader::defaultBundleFileName);
    EXPECT_EQ(loader.boldFontOfSize(14).fontName(), "Fenlix-Bold");
}

TEST(Typography, BoldAndItalicOfAFace) {
    SimulatedWorld world;
    struct Case {
        const char *name, *bold, *italic;
        bool isLargeAt14;
    };
    // The bold partner of a regular or light face is Medium, not Bold, and a face that is already
    // heavy stays as it is. System-Bold loses its weight when made italic, and unlike
    // Fenlix-Medium it does not count as large at 14 points.
    const Case cases[] = {{"Fenlix-Regular", "Fenlix-Medium", "Fenlix-Italic", false},
                          {"Fenlix-Light", "Fenlix-Medium", "Fenlix-LightItalic", false},
                          {"Fenlix-Medium", "Fenlix-Medium", "Fenlix-MediumItalic", true},
                          {"Fenlix-Bold", "Fenlix-Bold", "Fenlix-BoldItalic", true},
                          {"Fenlix-Italic", "Fenlix-MediumItalic", "Fenlix-Italic", false},
                          {"Fenlix-BoldItalic", "Fenlix-BoldItalic", "Fenlix-BoldItalic", true},
                          {"System", "System-Bold", "System-Italic", false},
                          {"System-Bold", "System-Bold", "System-Italic", false}};
    // The lookup below dereferences what fontWithName returns without a check, so the loader is
    // asked for each face beforehand.
    for (int face = 0; face < int(NRVFenlixFontLoader::numberOfFaces); ++face)
        NRVFenlixFontLoader::sharedInstance().fontOfSize(NRVFenlixFontLoader::Face(face), 14);
    for (auto& one : cases) {
        const UIFont font = *UIFont::fontWithName(one.name, 14);
        EXPECT_EQ(NRVFenlixFontLoader::boldFontFromFont(font).fontName(), one.bold) << one.name;
        EXPECT_EQ(FUETypography::italicFontFromFont(font).fontName(), one.italic) << one.name;
        EXPECT_EQ(FUETypography::isLargeForContrastRatios(font), one.isLargeAt14) << one.name;
        // The weight decides only between these sizes: at 13 points no row is large, at 18 each
        // one is.
        EXPECT_FALSE(FUETypography::isLargeForContrastRatios(font.fontWithSize(13)));
        EXPECT_TRUE(FUETypography::isLargeForContrastRatios(font.fontWithSize(18)));
    }
}

}  // namespace
}  // namespace dulm
