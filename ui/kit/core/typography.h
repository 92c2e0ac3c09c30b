#pragma once
#include <array>
#include <functional>
#include <string>

#include "platform/dispatch/process.h"
#include "platform/graphics/font.h"
#include "platform/system/bundle.h"

namespace dulm {

/// Where the type scale takes its fonts from.
class NRVTypographyFontLoading {
public:
    virtual ~NRVTypographyFontLoading() = default;
    virtual UIFont lightFontOfSize(double size) = 0;
    virtual UIFont regularFontOfSize(double size) = 0;
    virtual UIFont mediumFontOfSize(double size) = 0;
};

class NRVSystemFontLoader : public NSObject, public NRVTypographyFontLoading {
public:
    UIFont lightFontOfSize(double size) override { return UIFont::systemFontOfSize(size); }
    UIFont regularFontOfSize(double size) override { return UIFont::systemFontOfSize(size); }
    UIFont mediumFontOfSize(double size) override { return UIFont::boldSystemFontOfSize(size); }
};

/// One font file among the resources, made known to the system when the font is first asked for. A file that can't be read
/// is looked at only once.
class NRVFontDiskLoader : public NSObject {
public:
    NRVFontDiskLoader(std::string fontName, std::string fontURL) : fontName_(std::move(fontName)), fontURL_(std::move(fontURL)) {}

    bool registerFont();
    std::optional<UIFont> fontOfSize(double size);

    const std::string& fontName() const { return fontName_; }
    const std::string& fontURL() const { return fontURL_; }  // a path
    bool isRegistered() const { return isRegistered_; }
    bool hasFailedRegistration() const { return hasFailedRegistration_; }

private:
    const std::string fontName_, fontURL_;
    bool isRegistered_ = false, hasFailedRegistration_ = false;
};

/// The kit's own typeface in its eight faces. Where a face's file is missing, the system's font of the same kind takes its
/// place, so a text is never without one. Lives on the main thread.
class NRVFenlixFontLoader : public NSObject, public NRVTypographyFontLoading {
public:
    static NRVFenlixFontLoader& sharedInstance() { return shared<NRVFenlixFontLoader>(); }
    static std::shared_ptr<NSBundle> baseBundleOfClass() { return strong(&NSBundle::mainBundle()); }
    static constexpr const char* defaultBundleFileName = "BosquoneFenlixFontLoader.bundle";

    enum Face { Regular, Italic, Bold, BoldItalic, Medium, MediumItalic, Light, LightItalic };
    static constexpr size_t numberOfFaces = 8;
    UIFont fontOfSize(Face face, double size);
    UIFont regularFontOfSize(double size) override { return fontOfSize(Regular, size); }
    UIFont mediumFontOfSize(double size) override { return fontOfSize(Medium, size); }
    UIFont lightFontOfSize(double size) override { return fontOfSize(Light, size); }
    UIFont boldFontOfSize(double size) { return fontOfSize(Bold, size); }
    UIFont italicFontOfSize(double size) { return fontOfSize(Italic, size); }
    UIFont lightItalicFontOfSize(double size) { return fontOfSize(LightItalic, size); }
    UIFont mediumItalicFontOfSize(double size) { return fontOfSize(MediumItalic, size); }
    UIFont boldItalicFontOfSize(double size) { return fontOfSize(BoldItalic, size); }

    /// Each made on first use.
    std::shared_ptr<NRVFontDiskLoader> fontResource(Face face);
    void setFontResource(Face face, std::shared_ptr<NRVFontDiskLoader> loader) { fontResources_[face] = std::move(loader); }
    void resetFontResources() { fontResources_ = {}; }

    /// The folder of the font files, and the bundle in which it lies; empty and null: the usual ones. Another place makes every
    /// face be looked up anew.
    const std::string& bundleFileName() const { return bundleFileName_; }
    void setBundleFileName(std::string name);
    const std::shared_ptr<NSBundle>& baseBundle() const { return baseBundle_; }
    void setBaseBundle(std::shared_ptr<NSBundle> bundle);

    static bool isItalicFontName(std::string_view name);
    static bool isBoldFontName(std::string_view name);  // medium counts as bold
    /// A face's own bold or italic one; the system's for any other font.
    static UIFont boldFontFromFont(const UIFont& font);
    static UIFont italicFontFromFont(const UIFont& font);

private:
    NRVFenlixFontLoader() : baseBundle_(baseBundleOfClass()) {}
    friend std::shared_ptr<NRVFenlixFontLoader> make<NRVFenlixFontLoader>();
    std::shared_ptr<NSBundle> baseBundle_;
    std::string bundleFileName_ = defaultBundleFileName;
    std::array<std::shared_ptr<NRVFontDiskLoader>, numberOfFaces> fontResources_;
};

/// The type scale: every kind of text has its font, and the alpha with which it is drawn on a light background.
class NRVTypography {
public:
    using FontLoader = std::shared_ptr<NRVTypographyFontLoading>;
    static FontLoader fontLoader();
    static void setFontLoader(FontLoader loader);  // null: the default
    static FontLoader defaultFontLoader();         // the registered one, else the system's
    /// Called when the program starts (`registerKitClasses`).
    static void registerFontLoader(std::function<FontLoader()> factory);

    static UIFont display4Font() { return fontLoader()->lightFontOfSize(112); }
    static UIFont display3Font() { return fontLoader()->regularFontOfSize(56); }
    static UIFont display2Font() { return fontLoader()->regularFontOfSize(45); }
    static UIFont display1Font() { return fontLoader()->regularFontOfSize(34); }
    static UIFont headlineFont() { return fontLoader()->regularFontOfSize(24); }
    static UIFont titleFont() { return fontLoader()->mediumFontOfSize(20); }
    static UIFont subheadFont() { return fontLoader()->regularFontOfSize(16); }
    static UIFont body2Font() { return fontLoader()->mediumFontOfSize(14); }
    static UIFont body1Font() { return fontLoader()->regularFontOfSize(14); }
    static UIFont captionFont() { return fontLoader()->regularFontOfSize(12); }
    static UIFont buttonFont() { return fontLoader()->mediumFontOfSize(14); }

    static constexpr double display4FontOpacity() { return secondaryOpacity; }
    static constexpr double display3FontOpacity() { return secondaryOpacity; }
    static constexpr double display2FontOpacity() { return secondaryOpacity; }
    static constexpr double display1FontOpacity() { return secondaryOpacity; }
    static constexpr double headlineFontOpacity() { return primaryOpacity; }
    static constexpr double titleFontOpacity() { return primaryOpacity; }
    static constexpr double subheadFontOpacity() { return primaryOpacity; }
    static constexpr double body2FontOpacity() { return primaryOpacity; }
    static constexpr double body1FontOpacity() { return primaryOpacity; }
    static constexpr double captionFontOpacity() { return secondaryOpacity; }
    static constexpr double buttonFontOpacity() { return primaryOpacity; }

private:
    // Single precision, widened: colours made from them are compared with others made the same way.
    static constexpr double secondaryOpacity = 0.54F, primaryOpacity = 0.87F;
};

/// The same, and the kit's typeface in any size.
class FUETypography : public NRVTypography {
public:
    static UIFont fenlixRegularWithSize(double size) { return NRVFenlixFontLoader::sharedInstance().regularFontOfSize(size); }
    static UIFont fenlixMediumWithSize(double size) { return NRVFenlixFontLoader::sharedInstance().mediumFontOfSize(size); }
    static UIFont fenlixLightWithSize(double size) { return NRVFenlixFontLoader::sharedInstance().lightFontOfSize(size); }
    static UIFont fenlixItalicWithSize(double size) { return NRVFenlixFontLoader::sharedInstance().italicFontOfSize(size); }
    static UIFont fenlixBoldWithSize(double size) { return NRVFenlixFontLoader::sharedInstance().boldFontOfSize(size); }
    static UIFont fenlixBoldItalicWithSize(double size) { return NRVFenlixFontLoader::sharedInstance().boldItalicFontOfSize(size); }
    static UIFont italicFontFromFont(const UIFont& font) { return NRVFenlixFontLoader::italicFontFromFont(font); }
    static UIFont textFieldFont() { return fenlixRegularWithSize(16); }
    static double defaultHintOpacity() { return 0.26F; }  // of placeholders

    /// Large text is readable with less contrast.
    static bool isLargeForContrastRatios(const UIFont& font);
};

}  // namespace dulm
