/*
 * Finds fonts for the kit's faces and keeps the font loader that the type scale uses. A face's
 * loader is made on first use, registers its file with the system and then looks the font up by
 * name; if that yields nothing, a system font steps in. One table describes the faces and also
 * answers what is bold or italic and what a face turns into. The loader in use, and the factory
 * for a default one, are shared by the whole program under one lock.
 */
#include "ui/kit/core/typography.h"

#include "platform/storage/file_manager.h"
#include "platform/system/system_log.h"

namespace dulm {

bool NRVFontDiskLoader::registerFont() {
    // Either outcome is final for this object; a file that turns up later is found only by a new
    // loader, as after resetFontResources().
    if (isRegistered_ || hasFailedRegistration_) return isRegistered_;
    if (!NSFileManager::defaultManager().exists(fontURL_)) {
        hasFailedRegistration_ = true;
        NSLog(format("Failed to load font: file not found at %@", fontURL_));
        return false;
    }
    const auto registered = registerFontFile(fontURL_);
    // A file registered before, for instance by an earlier loader of the same face, is as good as
    // one registered now.
    isRegistered_ = registered || registered.error().code() == CTFontManagerAlreadyRegistered;
    hasFailedRegistration_ = !isRegistered_;
    if (hasFailedRegistration_) NSLog(format("Failed to load font: %@", registered.error()));
    return isRegistered_;
}

std::optional<UIFont> NRVFontDiskLoader::fontOfSize(double size) {
    // The result isn't needed: the lookup by name decides, and also finds a font that the system
    // knows from elsewhere.
    registerFont();
    return UIFont::fontWithName(fontName_, size);
}

namespace {

struct FaceFacts {
    const char* name;
    UIFont (*fallback)(double size);
    bool isBold, isItalic;
    NRVFenlixFontLoader::Face bold, italic;  // what it becomes
};
using Fenlix = NRVFenlixFontLoader;
// Indexed by Face, so the rows must keep the order of the enum. Regular and light faces become
// medium when made bold, not bold; a face that already has the trait names itself.
const FaceFacts faces[Fenlix::numberOfFaces] = {
    {"Fenlix-Regular", UIFont::systemFontOfSize, false, false, Fenlix::Medium, Fenlix::Italic},
    {"Fenlix-Italic", UIFont::italicSystemFontOfSize, false, true, Fenlix::MediumItalic, Fenlix::Italic},
    {"Fenlix-Bold", UIFont::boldSystemFontOfSize, true, false, Fenlix::Bold, Fenlix::BoldItalic},
    {"Fenlix-BoldItalic", UIFont::italicSystemFontOfSize, true, true, Fenlix::BoldItalic, Fenlix::BoldItalic},
    {"Fenlix-Medium", UIFont::boldSystemFontOfSize, true, false, Fenlix::Medium, Fenlix::MediumItalic},
    {"Fenlix-MediumItalic", UIFont::italicSystemFontOfSize, true, true, Fenlix::MediumItalic, Fenlix::MediumItalic},
    {"Fenlix-Light", UIFont::systemFontOfSize, false, false, Fenlix::Medium, Fenlix::LightItalic},
    {"Fenlix-LightItalic", UIFont::italicSystemFontOfSize, false, true, Fenlix::MediumItalic, Fenlix::LightItalic},
};

const FaceFacts* factsOfFont(std::string_view name) {
    const auto found = std::find_if(std::begin(faces), std::end(faces), [&](auto& one) { return one.name == name; });
    return found == std::end(faces) ? nullptr : found;
}

}  // namespace

UIFont NRVFenlixFontLoader::fontOfSize(Face face, double size) {
    const auto font = fontResource(face)->fontOfSize(size);
    return font ? *font : faces[face].fallback(size);
}

std::shared_ptr<NRVFontDiskLoader> NRVFenlixFontLoader::fontResource(Face face) {
    auto& resource = fontResources_[face];
    const std::string name = faces[face].name;
    if (!resource) resource = make<NRVFontDiskLoader>(name, baseBundle_->resourcePath + "/" + bundleFileName_ + "/" + name + ".ttf");
    return resource;
}

void NRVFenlixFontLoader::setBundleFileName(std::string name) {
    if (name.empty()) name = defaultBundleFileName;
    // The loaders hold full paths, so a new place makes them useless, while the same place keeps
    // them and what they have registered.
    if (name == bundleFileName_) return;
    bundleFileName_ = std::move(name);
    resetFontResources();
}

void NRVFenlixFontLoader::setBaseBundle(std::shared_ptr<NSBundle> bundle) {
    if (!bundle) bundle = baseBundleOfClass();
    if (bundle == baseBundle_) return;
    baseBundle_ = std::move(bundle);
    resetFontResources();
}

bool NRVFenlixFontLoader::isItalicFontName(std::string_view name) {
    const auto* facts = factsOfFont(name);
    return facts && facts->isItalic;
}

bool NRVFenlixFontLoader::isBoldFontName(std::string_view name) {
    const auto* facts = factsOfFont(name);
    return facts && facts->isBold;
}

UIFont NRVFenlixFontLoader::boldFontFromFont(const UIFont& font) {
    const auto* facts = factsOfFont(font.fontName());
    if (!facts) return UIFont::boldSystemFontOfSize(font.pointSize());
    // The size is kept: Fenlix-Light at 14 becomes Fenlix-Medium at 14, and Fenlix-Medium comes
    // back as it is.
    return facts->isBold ? font : sharedInstance().fontOfSize(facts->bold, font.pointSize());
}

UIFont NRVFenlixFontLoader::italicFontFromFont(const UIFont& font) {
    const auto* facts = factsOfFont(font.fontName());
    if (!facts) return UIFont::italicSystemFontOfSize(font.pointSize());
    return facts->isItalic ? font : sharedInstance().fontOfSize(facts->italic, font.pointSize());
}

struct FontLoaderInUse : NSObject {
    Lock lock;
    std::function<NRVTypography::FontLoader()> factory;
    NRVTypography::FontLoader loader;
};

NRVTypography::FontLoader NRVTypography::fontLoader() {
    auto& inUse = shared<FontLoaderInUse>();
    std::lock_guard guard(inUse.lock);
    // defaultFontLoader() takes the same lock again, so Lock has to let its holder do so. The
    // factory, too, runs with the lock held.
    if (!inUse.loader) inUse.loader = defaultFontLoader();
    return inUse.loader;
}

void NRVTypography::setFontLoader(FontLoader loader) {
    auto& inUse = shared<FontLoaderInUse>();
    std::lock_guard guard(inUse.lock);
    inUse.loader = std::move(loader);
}

NRVTypography::FontLoader NRVTypography::defaultFontLoader() {
    auto& inUse = shared<FontLoaderInUse>();
    std::lock_guard guard(inUse.lock);
    return inUse.factory ? inUse.factory() : make<NRVSystemFontLoader>();
}

void NRVTypography::registerFontLoader(std::function<FontLoader()> factory) {
    auto& inUse = shared<FontLoaderInUse>();
    std::lock_guard guard(inUse.lock);
    // Affects only defaults made from now on; a loader already in use stays until setFontLoader()
    // replaces or clears it.
    inUse.factory = std::move(factory);
}

bool FUETypography::isLargeForContrastRatios(const UIFont& font) {
    // Fenlix-Medium counts as bold and is large from 14 on, Fenlix-Regular only from 18.
    return font.pointSize() >= 18 || (font.pointSize() >= 14 && NRVFenlixFontLoader::isBoldFontName(font.fontName()));
}

}  // namespace dulm
