/*
 * Answers font questions from one map of names to family and traits, which starts with the
 * system's four faces and grows through `add` and `registerFile`; both lookups read it, while a
 * width depends on the text and the point size alone.
 */
#include "platform/graphics/testing/fixed_typesetter.h"

#include <filesystem>

#include "platform/text/unicode.h"

namespace dulm {

std::optional<Typesetter::Face> FixedTypesetter::faceWithName(const std::string& name) {
    const auto found = faces_.find(name);
    if (found == faces_.end()) return std::nullopt;
    return Face{name, found->second.first};
}

std::optional<Typesetter::Face> FixedTypesetter::faceInFamily(const std::string& family, unsigned traits) {
    for (auto& [name, face] : faces_)
        if (face == std::pair(family, traits)) return Face{name, family};
    return std::nullopt;
}

Result<void> FixedTypesetter::registerFile(const std::string& path) {
    auto failure = [](CTFontManagerError code) { return NSError("CTFontManagerErrorDomain", code); };
    if (!std::filesystem::exists(path)) return failure(CTFontManagerFileNotFound);
    // The file's contents are never read: "fonts/Foo.ttf" becomes font and family "Foo" without
    // traits, and an equal stem from another folder counts as registered already.
    const std::string name = std::filesystem::path(path).stem();
    if (faces_.contains(name)) return failure(CTFontManagerAlreadyRegistered);
    add(name, name);
    return {};
}

double FixedTypesetter::width(std::string_view text, const UIFont& font) {
    double width = 0;
    // Goes by composed characters, not bytes: "il" at size 10 is (0.3 + 0.3) * 10 = 6 wide.
    for (NSRange next = composedCharacterAt(text, 0); next.found(); next = composedCharacterAt(text, next.end()))
        width += std::string_view(" il.").find(next.in(text)) != std::string_view::npos ? 0.3 : 0.6;
    return width * font.pointSize();
}

}  // namespace dulm
