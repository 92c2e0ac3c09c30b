#pragma once
#include <memory>
#include <optional>
#include <string>

#include "platform/base/object.h"
#include "platform/base/result.h"

namespace dulm {

enum UIFontDescriptorSymbolicTraits : unsigned { UIFontDescriptorTraitItalic = 1, UIFontDescriptorTraitBold = 2 };

/// A typeface in a size. A value; equal when name and size are.
class UIFont {
public:
    /// None when there is no font of that PostScript name.
    static std::optional<UIFont> fontWithName(const std::string& name, double size);
    /// The font of a family that has exactly those traits; none when the family has no such one.
    static std::optional<UIFont> fontWithFamily(const std::string& family, unsigned traits, double size);
    static UIFont systemFontOfSize(double size) { return system(0, size); }
    static UIFont boldSystemFontOfSize(double size) { return system(UIFontDescriptorTraitBold, size); }
    static UIFont italicSystemFontOfSize(double size) { return system(UIFontDescriptorTraitItalic, size); }

    const std::string& fontName() const { return name_; }
    const std::string& familyName() const { return family_; }
    double pointSize() const { return size_; }
    UIFont fontWithSize(double size) const { return UIFont(name_, family_, size); }

    double ascender() const;
    double descender() const;  // below 0
    double capHeight() const;
    double xHeight() const;
    double lineHeight() const { return ascender() - descender(); }
    bool hasGlyphsForText(std::string_view text) const;  // of its own, not borrowed from another font
    friend bool operator==(const UIFont& a, const UIFont& b) { return a.name_ == b.name_ && a.size_ == b.size_; }

private:
    UIFont(std::string name, std::string family, double size) : name_(std::move(name)), family_(std::move(family)), size_(size) {}
    static UIFont system(unsigned traits, double size);
    std::string name_, family_;
    double size_;
};

/// Makes the fonts of a file available to the running process, under their own names and under the file's. Fails with
/// the domain "CTFontManagerErrorDomain" and one of these codes.
enum CTFontManagerError { CTFontManagerFileNotFound = 101, CTFontManagerUnrecognizedFormat = 103, CTFontManagerAlreadyRegistered = 105 };
Result<void> registerFontFile(const std::string& path);

/// Knows the fonts and how wide texts are in them; everything that measures text asks the one of the running process. The
/// text-layout library's is there from the start. Tests that check numbers use `FixedTypesetter` instead.
class Typesetter : public NSObject {
public:
    struct Face {
        std::string name, family;
    };
    struct Metrics {  // for size 1
        double ascender, descender, capHeight, xHeight;
    };
    static constexpr const char* systemFamily = "System";  // its faces are "System", "System-Bold", "System-Italic", "System-BoldItalic"

    static Typesetter& current();
    static void use(std::shared_ptr<Typesetter> typesetter);

    virtual std::optional<Face> faceWithName(const std::string& name) = 0;
    virtual std::optional<Face> faceInFamily(const std::string& family, unsigned traits) = 0;
    virtual Result<void> registerFile(const std::string& path) = 0;
    virtual Metrics metrics(const std::string& faceName) = 0;
    virtual double width(std::string_view text, const UIFont& font) = 0;  // on one line
    virtual bool hasGlyphs(std::string_view /*text*/, const std::string& /*faceName*/) { return true; }
};

}  // namespace dulm
