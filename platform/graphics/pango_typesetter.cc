/*
 * Measures and draws single lines of text with Pango, and finds faces through Fontconfig. A font
 * name becomes a description in `Library::find`, a description and a text become a layout in
 * `Library::layout`, and `Library::shape` keeps layouts so that `width` and `show` can share them.
 * What is remembered is guarded by one lock, which the public methods take before they touch it;
 * the methods of `Library` rely on that. Registering a file drops the kept layouts and the answers
 * about families and starts a new font map.
 */
#include "platform/graphics/pango_typesetter.h"

#include <fontconfig/fontconfig.h>
#include <pango/pangocairo.h>
#include <pango/pangofc-fontmap.h>

#include <filesystem>
#include <unordered_map>

#include "platform/base/text.h"

namespace dulm {

constexpr const char* standInForSystemFont = "Lato,sans-serif";

template <auto release>
struct Releases {
    template <class T>
    void operator()(T* thing) const {
        release(thing);
    }
};
using Description = std::unique_ptr<PangoFontDescription, Releases<pango_font_description_free>>;
using Pattern = std::unique_ptr<FcPattern, Releases<FcPatternDestroy>>;
using FontSet = std::unique_ptr<FcFontSet, Releases<FcFontSetDestroy>>;
using Layout = std::unique_ptr<PangoLayout, Releases<g_object_unref>>;

struct PangoTypesetter::Library {
    std::unique_ptr<PangoFontMap, Releases<g_object_unref>> fonts;
    std::unique_ptr<PangoContext, Releases<g_object_unref>> context;
    // By the name that was asked for. Entries are never removed, so the pointers that `find` gives
    // out stay good.
    std::map<std::string, Description> descriptions;
    std::map<std::string, std::string> files;  // the names that registered files give: their own PostScript names
    std::unordered_map<std::string, Layout> shaped;
    size_t lettersShaped = 0;

    Library() { lookAtFonts(); }
    void lookAtFonts();
    const PangoFontDescription* find(const std::string& name);
    Layout layout(std::string_view text, const PangoFontDescription* description, double size);
    PangoLayout* shape(std::string_view text, const UIFont& font);
};

/// Begins anew with the fonts that there are now. Threads of the layout library may still be choosing among the former ones. They keep a
/// map that is let go, but not the tables of one that is told to forget its fonts.
void PangoTypesetter::Library::lookAtFonts() {
    shaped.clear();
    lettersShaped = 0;
    fonts.reset(pango_cairo_font_map_new());
    context.reset(pango_font_map_create_context(fonts.get()));

    // Widths must not depend on the resolution, so that what was measured fits when it is drawn.
    cairo_font_options_t* options = cairo_font_options_create();
    cairo_font_options_set_hint_style(options, CAIRO_HINT_STYLE_NONE);
    cairo_font_options_set_hint_metrics(options, CAIRO_HINT_METRICS_OFF);
    cairo_font_options_set_antialias(options, CAIRO_ANTIALIAS_GRAY);
    pango_cairo_context_set_font_options(context.get(), options);
    cairo_font_options_destroy(options);
    pango_context_set_round_glyph_positions(context.get(), false);
    // Otherwise the language comes from the process's locale and could change which fonts and
    // glyphs are chosen.
    pango_context_set_language(context.get(), pango_language_from_string("en"));
}

// Lists the installed and registered fonts whose `property` has this value. The results carry only
// the properties in `wanted`, so whatever `text`, `number` or `find` needs from them must be named
// there. Callers must expect a null or empty list.
static FontSet fontsWith(const char* property, const std::string& value) {
    const Pattern pattern(FcPatternCreate());
    FcPatternAddString(pattern.get(), property, reinterpret_cast<const FcChar8*>(value.c_str()));
    FcObjectSet* wanted = FcObjectSetBuild(FC_FAMILY, FC_STYLE, FC_WEIGHT, FC_SLANT, FC_WIDTH, FC_POSTSCRIPT_NAME, nullptr);
    FontSet found(FcFontList(nullptr, pattern.get(), wanted));
    FcObjectSetDestroy(wanted);
    return found;
}

static std::string text(const FcPattern* font, const char* property) {
    FcChar8* value = nullptr;
    return FcPatternGetString(font, property, 0, &value) == FcResultMatch ? reinterpret_cast<const char*>(value) : "";
}

static int number(const FcPattern* font, const char* property) {
    double value = 0;  // whole numbers are given as such too
    FcPatternGetDouble(font, property, 0, &value);
    return int(value);
}

static Description systemFont(const std::string& name) {
    Description description(pango_font_description_new());
    pango_font_description_set_family(description.get(), standInForSystemFont);
    if (name.find("Bold") != std::string::npos) pango_font_description_set_weight(description.get(), PANGO_WEIGHT_BOLD);
    if (name.find("Italic") != std::string::npos) pango_font_description_set_style(description.get(), PANGO_STYLE_ITALIC);
    return description;
}

static bool isSystemFont(const std::string& name) {
    return name == "System" || name == "System-Bold" || name == "System-Italic" || name == "System-BoldItalic";
}

// Gives a description without a size, or null for an unknown name. Failures aren't remembered, so
// a name that is missing now can be found after its file is registered. The pointer belongs to
// `descriptions`.
const PangoFontDescription* PangoTypesetter::Library::find(const std::string& name) {
    const auto known = descriptions.find(name);
    if (known != descriptions.end()) return known->second.get();
    Description description;
    if (isSystemFont(name)) {
        description = systemFont(name);
    } else {
        // A registered font can be asked for by its file name without the extension; `files`
        // translates that into the PostScript name that Fontconfig knows.
        const auto file = files.find(name);
        const FontSet fonts = fontsWith(FC_POSTSCRIPT_NAME, file == files.end() ? name : file->second);
        if (!fonts || !fonts->nfont) return nullptr;
        description.reset(pango_fc_font_description_from_pattern(fonts->fonts[0], false));
    }
    return (descriptions[name] = std::move(description)).get();
}

// `description` may be null: then `size` is ignored, and the font comes from attributes that the
// caller sets or from Pango's default.
Layout PangoTypesetter::Library::layout(std::string_view text, const PangoFontDescription* description, double size) {
    Layout layout(pango_layout_new(context.get()));
    pango_layout_set_single_paragraph_mode(layout.get(), true);
    if (description) {
        // The description is shared by all sizes, so a copy takes the size. Absolute sizes aren't
        // scaled by the resolution: size 12 is set as 12 * 1024 = 12288.
        const Description sized(pango_font_description_copy(description));
        pango_font_description_set_absolute_size(sized.get(), size * PANGO_SCALE);
        pango_layout_set_font_description(layout.get(), sized.get());
    }
    pango_layout_set_text(layout.get(), text.data(), int(text.size()));
    return layout;
}

/// Text that the library takes: valid, and without zero bytes.
static std::string drawable(std::string_view text) {
    std::string result = isValidUtf8(text) ? std::string(text) : utf8FromUtf16(utf16FromUtf8(text));
    std::replace(result.begin(), result.end(), '\0', ' ');
    return result;
}

/// A line of text in one font. Finding out which glyphs stand where costs most; what is measured is mostly drawn soon, and drawn
/// again later.
PangoLayout* PangoTypesetter::Library::shape(std::string_view text, const UIFont& font) {
    constexpr size_t mostKept = 64 << 10;  // letters, with the names of their fonts; glyphs take fifty times as much
    const double size = font.pointSize();
    std::string key = font.fontName();
    key += '\0';
    // The zero byte ends the name and the size takes a fixed number of bytes, so different fonts,
    // sizes and texts don't run into one key. "System" with the text "Hello" counts 6 + 1 + 8 + 5
    // = 20 bytes.
    key.append(reinterpret_cast<const char*>(&size), sizeof size).append(text);
    const auto known = shaped.find(key);
    if (known != shaped.end()) return known->second.get();
    // All layouts go at once, not the oldest first. So a pointer from this method is good only
    // until the next call or `lookAtFonts`, and callers must be done with it before they give up
    // the lock.
    if (lettersShaped + key.size() > mostKept) {
        shaped.clear();
        lettersShaped = 0;
    }
    lettersShaped += key.size();
    return (shaped[std::move(key)] = layout(drawable(text), find(font.fontName()), size)).get();
}

PangoTypesetter::PangoTypesetter() : library_(std::make_unique<Library>()) {}
PangoTypesetter::~PangoTypesetter() = default;

std::optional<Typesetter::Face> PangoTypesetter::faceWithName(const std::string& name) {
    std::lock_guard guard(lock_);
    if (isSystemFont(name)) return Face{name, systemFamily};
    const auto* description = library_->find(name);
    if (!description) return std::nullopt;
    return Face{name, pango_font_description_get_family(description)};
}

std::optional<Typesetter::Face> PangoTypesetter::faceInFamily(const std::string& family, unsigned traits) {
    const bool bold = traits & UIFontDescriptorTraitBold, italic = traits & UIFontDescriptorTraitItalic;
    // No traits give "System", bold and italic together "System-BoldItalic". This part needs no
    // lock, as it touches nothing shared.
    if (family == systemFamily)
        return Face{traits ? std::string("System-") + (bold ? "Bold" : "") + (italic ? "Italic" : "") : "System", family};
    std::lock_guard guard(lock_);
    // A new entry starts out empty and stays so if no font fits. Failures are thus remembered too,
    // until `registerFile` clears them.
    const auto [known, isNew] = faces_.try_emplace({family, traits});
    if (!isNew) return known->second;
    const FontSet fonts = fontsWith(FC_FAMILY, family);
    for (int i = 0; fonts && i < fonts->nfont; ++i) {
        const FcPattern* font = fonts->fonts[i];
        // The weight must be exactly bold or regular, so a semibold font is passed over. Oblique
        // counts as italic, since only upright is told apart. The first match wins.
        if (number(font, FC_WEIGHT) != (bold ? FC_WEIGHT_BOLD : FC_WEIGHT_REGULAR) || (number(font, FC_SLANT) != FC_SLANT_ROMAN) != italic)
            continue;
        known->second = Face{text(font, FC_POSTSCRIPT_NAME), family};
        break;
    }
    return known->second;
}

Result<void> PangoTypesetter::registerFile(const std::string& path) {
    auto failure = [&](CTFontManagerError code) { return NSError("CTFontManagerErrorDomain", code, {{"NSFilePath", path}}); };
    std::error_code none;
    if (!std::filesystem::is_regular_file(path, none)) return failure(CTFontManagerFileNotFound);
    std::lock_guard guard(lock_);
    // `Fonts/Some-Bold.ttf` gives `Some-Bold`. A file of the same name in another folder counts as
    // registered already.
    const std::string fileName = std::filesystem::path(path).stem();
    if (library_->files.contains(fileName)) return failure(CTFontManagerAlreadyRegistered);
    int fontsInFile = 0;
    const auto* file = reinterpret_cast<const FcChar8*>(path.c_str());
    const Pattern font(FcFreeTypeQuery(file, 0, nullptr, &fontsInFile));
    if (!font || !FcConfigAppFontAddFile(nullptr, file)) return failure(CTFontManagerUnrecognizedFormat);
    library_->files[fileName] = text(font.get(), FC_POSTSCRIPT_NAME);
    faces_.clear();
    library_->lookAtFonts();
    return {};
}

// Gives ascent, descent and the heights of H and x as fractions of the font size, so one
// measurement for each face serves all sizes.
Typesetter::Metrics PangoTypesetter::metrics(const std::string& faceName) {
    std::lock_guard guard(lock_);
    const auto known = metrics_.find(faceName);
    if (known != metrics_.end()) return known->second;

    constexpr double size = 1000;  // large enough that no rounding shows
    const auto* description = library_->find(faceName);
    if (!description) description = library_->find(systemFamily);
    auto heightOf = [&](const char* letter) {
        PangoRectangle ink;
        // Goes past `shape`, so this large size takes no room among the kept layouts. An H 716
        // units high gives 716 * 1024 / 1000 / 1024 = 0.716.
        pango_layout_get_extents(library_->layout(letter, description, size).get(), &ink, nullptr);
        return ink.height / size / PANGO_SCALE;
    };
    const Description sized(pango_font_description_copy(description));
    pango_font_description_set_absolute_size(sized.get(), size * PANGO_SCALE);
    const std::unique_ptr<PangoFontMetrics, Releases<pango_font_metrics_unref>> font(
        pango_context_get_metrics(library_->context.get(), sized.get(), nullptr));
    auto part = [&](int length) { return length / size / PANGO_SCALE; };
    const double ascent = part(pango_font_metrics_get_ascent(font.get())), descent = part(pango_font_metrics_get_descent(font.get()));
    // Some fonts keep the room between two lines apart. Half of it above and half below leaves the letters in the middle.
    const double gap = std::max(0.0, part(pango_font_metrics_get_height(font.get())) - ascent - descent);
    // The descent is negative, as it lies below the baseline. Ascent 0.9, descent 0.2 and height
    // 1.2 leave a gap of 0.1 and give 0.95 and -0.25.
    return metrics_[faceName] = {ascent + gap / 2, -descent - gap / 2, heightOf("H"), heightOf("x")};
}

double PangoTypesetter::width(std::string_view text, const UIFont& font) {
    std::lock_guard guard(lock_);
    PangoRectangle logical;
    // The logical width is how far the text advances, so spaces at the ends count, which the ink
    // would leave out.
    pango_layout_get_extents(library_->shape(text, font), nullptr, &logical);
    return double(logical.width) / PANGO_SCALE;
}

bool PangoTypesetter::hasGlyphs(std::string_view text, const std::string& faceName) {
    std::lock_guard guard(lock_);
    const auto* description = library_->find(faceName);
    if (!description) return false;
    // The font is asked directly, because a layout would fill in missing letters from other fonts.
    const std::unique_ptr<PangoFont, Releases<g_object_unref>> font(
        pango_font_map_load_font(library_->fonts.get(), library_->context.get(), description));
    for (size_t at = 0; at < text.size();)
        if (!font || !pango_font_has_char(font.get(), nextCodePoint(text, at))) return false;
    return true;
}

void PangoTypesetter::show(cairo_t* cairo, const NSAttributedString& line) {
    if (line.empty()) return;
    std::lock_guard guard(lock_);
    auto inkOf = [](const TextAttributes& look) {
        return look.foregroundColor.value_or(UIColor::blackColor()).getRed().value_or(UIColor::RGB{0, 0, 0, 1});
    };
    const TextAttributes& first = line.runs().front().attributes;
    // One plain run needs no attributes. Its colour is given to cairo and not to the layout, so
    // the layout that `width` measured can be drawn in any colour.
    if (line.runs().size() == 1 && !first.backgroundColor && !first.underline) {
        const UIColor::RGB ink = inkOf(first);
        cairo_set_source_rgba(cairo, ink.red, ink.green, ink.blue, ink.alpha);
        return pango_cairo_show_layout_line(cairo,
                                            pango_layout_get_line_readonly(library_->shape(line.string(), first.fontOrDefault()), 0));
    }
    std::string text;
    PangoAttrList* looks = pango_attr_list_new();
    for (auto& run : line.runs()) {
        // Attributes count in bytes of the text that Pango gets. Cleaning may change the length,
        // so the positions come from `text` and not from the run's range.
        const size_t from = text.size();
        text += drawable(run.range.in(line.string()));
        auto add = [&](PangoAttribute* look) {
            look->start_index = unsigned(from);
            look->end_index = unsigned(text.size());
            pango_attr_list_insert(looks, look);
        };
        // Brings 0 to 1 onto 0 to 65535, rounded: 0.5 becomes 32768.
        auto part = [](double component) { return guint16(component * 65535 + 0.5); };

        const UIFont font = run.attributes.fontOrDefault();
        // The description carries no size, so that follows as its own attribute. A font that isn't
        // found leaves Pango's default in place.
        if (const auto* description = library_->find(font.fontName())) add(pango_attr_font_desc_new(description));
        add(pango_attr_size_new_absolute(int(font.pointSize() * PANGO_SCALE)));
        const UIColor::RGB ink = inkOf(run.attributes);
        add(pango_attr_foreground_new(part(ink.red), part(ink.green), part(ink.blue)));
        add(pango_attr_foreground_alpha_new(std::max<guint16>(part(ink.alpha), 1)));  // 0 would mean "as usual"
        if (const auto paper = run.attributes.backgroundColor ? run.attributes.backgroundColor->getRed() : std::nullopt) {
            add(pango_attr_background_new(part(paper->red), part(paper->green), part(paper->blue)));
            add(pango_attr_background_alpha_new(std::max<guint16>(part(paper->alpha), 1)));
        }
        if (run.attributes.underline) add(pango_attr_underline_new(PANGO_UNDERLINE_SINGLE));
    }
    const Layout layout = library_->layout(text, nullptr, 0);
    pango_layout_set_attributes(layout.get(), looks);
    pango_attr_list_unref(looks);
    pango_cairo_show_layout_line(cairo, pango_layout_get_line_readonly(layout.get(), 0));
}

}  // namespace dulm
