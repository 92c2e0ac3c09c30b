/*
 * Finds typefaces and gives their measures by asking whichever typesetter is in use at the moment
 * of the call. A `UIFont` holds just a face name, a family name and a size, so a change made with
 * `Typesetter::use` also changes what existing fonts answer. The typesetter in use is kept in one
 * shared place behind a lock, and the Pango one steps in while nothing has been put there.
 */
#include "platform/graphics/font.h"

#include "platform/dispatch/process.h"
#include "platform/graphics/pango_typesetter.h"

namespace dulm {

std::optional<UIFont> UIFont::fontWithName(const std::string& name, double size) {
    auto face = Typesetter::current().faceWithName(name);
    if (!face) return std::nullopt;
    return UIFont(std::move(face->name), std::move(face->family), size);
}

std::optional<UIFont> UIFont::fontWithFamily(const std::string& family, unsigned traits, double size) {
    auto face = Typesetter::current().faceInFamily(family, traits);
    if (!face) return std::nullopt;
    return UIFont(std::move(face->name), std::move(face->family), size);
}

// Puts the name together without asking a typesetter, so there is no empty result to handle. Bold
// must come before italic: traits 3 give "System-BoldItalic".
UIFont UIFont::system(unsigned traits, double size) {
    std::string name = Typesetter::systemFamily;
    if (traits) name += "-";
    if (traits & UIFontDescriptorTraitBold) name += "Bold";
    if (traits & UIFontDescriptorTraitItalic) name += "Italic";
    return UIFont(name, Typesetter::systemFamily, size);
}

double UIFont::ascender() const { return Typesetter::current().metrics(name_).ascender * size_; }
double UIFont::descender() const { return Typesetter::current().metrics(name_).descender * size_; }
double UIFont::capHeight() const { return Typesetter::current().metrics(name_).capHeight * size_; }
double UIFont::xHeight() const { return Typesetter::current().metrics(name_).xHeight * size_; }

bool UIFont::hasGlyphsForText(std::string_view text) const { return Typesetter::current().hasGlyphs(text, name_); }

Result<void> registerFontFile(const std::string& path) { return Typesetter::current().registerFile(path); }

struct TypesetterInUse : NSObject {
    Lock lock;
    std::shared_ptr<Typesetter> typesetter;
};

Typesetter& Typesetter::current() {
    auto& inUse = shared<TypesetterInUse>();
    std::lock_guard guard(inUse.lock);
    return inUse.typesetter ? *inUse.typesetter : shared<PangoTypesetter>();
}

// A null pointer brings the Pango typesetter back, because `current` falls back to it.
void Typesetter::use(std::shared_ptr<Typesetter> typesetter) {
    auto& inUse = shared<TypesetterInUse>();
    std::lock_guard guard(inUse.lock);
    inUse.typesetter = std::move(typesetter);
}

}  // namespace dulm
