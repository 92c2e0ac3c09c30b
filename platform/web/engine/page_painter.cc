/*
 * Lends litehtml its fonts and its drawing. While a page is laid out, create_font hands out the
 * address of a Font, which comes back to text_width and draw_text as a number. Later draw lets
 * litehtml paint one part of the page: it sets sheet_ and part_, which the drawing callbacks need.
 * Words, backgrounds and borders are charged to work_ before they are painted, which ends a
 * drawing that takes too long.
 */
#include "platform/web/engine/page_painter.h"

#include <cmath>

#include "platform/base/text.h"
#include "platform/text/unicode.h"
#include "platform/web/engine/page_html.h"

namespace dulm {

constexpr double smallestPageFont = 4, largestPageFont = 200;
// The main thread draws, and takes no longer than a tenth of a second for a part of a page.
constexpr size_t mostStepsToDraw = 2'000'000, stepsOfLetter = 100, pointsInStep = 12, pixelsInStep = 20;

struct PagePainter::Font {
    UIFont font;
    unsigned decoration;
    std::unordered_map<std::string, int> widths;
};

static UIColor inkOf(const litehtml::web_color& color) {
    return UIColor::colorWithRed(color.red / 255.0, color.green / 255.0, color.blue / 255.0, color.alpha / 255.0);
}

// The top left radius serves all four corners, held to half the shorter side so that the arcs
// can't overlap: 20 on a box of 100 by 30 becomes 15.
static UIBezierPath roundedPath(const CGRect& rect, const litehtml::border_radiuses& radius) {
    const double round = std::min({double(radius.top_left_x), rect.width / 2, rect.height / 2});
    return round > 0 ? UIBezierPath::bezierPathWithRoundedRect(rect, round) : UIBezierPath::bezierPathWithRect(rect);
}

void PagePainter::draw(litehtml::document& document, CGContext& context, const CGRect& part) {
    // The start is rounded down, which can lose almost one at the far edge, so the size gets one
    // more: a part from 10.9 with a height of 20 ends at 30.9, and the clip runs from 10 to 31.
    const litehtml::position clip(int(std::floor(part.x)), int(std::floor(part.y)), int(std::ceil(part.width)) + 1,
                                  int(std::ceil(part.height)) + 1);
    work_.steps = work_.mostSteps - mostStepsToDraw;
    sheet_ = &context;
    part_ = part;
    // When TooMuch breaks litehtml off, clips it has set may still be open. The loop after the
    // catch gives back their saved states, or the caller would go on with a clipped context.
    try {
        document.draw(0, 0, 0, &clip);
    } catch (const PageWork::TooMuch&) {  // this part stays as far as it got
    }
    while (clips_ > 0) del_clip();
}

/// False when none of it shows.
bool PagePainter::addDrawing(const CGRect& rect, size_t letters) {
    const CGRect shown = rect.intersection(part_);
    if (shown.isEmpty()) return false;
    work_.add(letters * stepsOfLetter + size_t(shown.width * shown.height) / pointsInStep);
    return true;
}

CGRect PagePainter::mirrored(const litehtml::position& place) const {
    CGRect rect = rectFrom(place);
    // The old right edge, counted from the mirror value, becomes the new left one: with a mirror
    // of 300, a word from 10 to 40 moves to 260 to 290.
    if (work_.mirror) rect.x = *work_.mirror - rect.maxX();
    return rect;
}

// Texts

static UIFont fontNamed(const std::string& names, unsigned traits, double points) {
    for (const std::string& name : split(names, ","))
        if (const auto font = UIFont::fontWithFamily(trim(name, " \t\r\n\"'"), traits, points)) return *font;
    if (lowercaseAscii(names).find("mono") != names.npos)
        if (const auto font = UIFont::fontWithFamily("DejaVu Sans Mono", traits, points)) return *font;
    // The two system calls below give bold or italic but not both, so the pair is looked up by
    // family first. If that fails, bold wins.
    if (traits == (UIFontDescriptorTraitBold | UIFontDescriptorTraitItalic))
        if (const auto font = UIFont::fontWithFamily(Typesetter::systemFamily, traits, points)) return *font;
    if (traits & UIFontDescriptorTraitBold) return UIFont::boldSystemFontOfSize(points);
    return traits ? UIFont::italicSystemFontOfSize(points) : UIFont::systemFontOfSize(points);
}

// The handle is the address of a Font that fonts_ holds by pointer, so it stays the same when the
// vector grows.
litehtml::uint_ptr PagePainter::create_font(const char* names, int size, int weight, litehtml::font_style style, unsigned decoration,
                                            litehtml::font_metrics* metrics) {
    const unsigned traits =
        (weight >= 600 ? UIFontDescriptorTraitBold : 0U) | (style == litehtml::fontStyleItalic ? UIFontDescriptorTraitItalic : 0U);
    const UIFont font = fontNamed(names, traits, std::clamp(double(size), smallestPageFont, largestPageFont));
    // The height is the sum of the rounded parts, so that both fit: 14.6 and 3.6 give 15 + 4 = 19,
    // where rounding their sum would give 18.
    metrics->ascent = int(std::lround(font.ascender()));
    metrics->descent = int(std::lround(-font.descender()));
    metrics->height = metrics->ascent + metrics->descent;
    metrics->x_height = int(std::lround(font.xHeight()));
    // Underlines are drawn word by word, so the spaces of decorated text must be drawn too, or the
    // line would have gaps.
    metrics->draw_spaces = decoration != 0;
    fonts_.push_back(std::make_shared<Font>(Font{font, decoration, {}}));
    return reinterpret_cast<litehtml::uint_ptr>(fonts_.back().get());
}

int PagePainter::text_width(const char* text, litehtml::uint_ptr font) {
    auto& in = *reinterpret_cast<Font*>(font);
    // A word is measured once for each font. The entry starts at 0 and stays so for private
    // letters, which thus take no room in the line.
    const auto [known, isNew] = in.widths.try_emplace(text, 0);
    if (isNew && !isPrivate(text)) known->second = int(std::lround(Typesetter::current().width(text, in.font)));
    return known->second;
}

int PagePainter::pt_to_px(int points) const { return int(std::lround(points * 96.0 / 72)); }

void PagePainter::transform_text(std::string& text, litehtml::text_transform how) {
    if (how == litehtml::text_transform_uppercase) text = uppercase(text);
    if (how == litehtml::text_transform_lowercase) text = lowercase(text);
    if (how != litehtml::text_transform_capitalize || text.empty()) return;
    const NSRange first = composedCharacterAt(text, 0);
    text = uppercase(text.substr(0, first.length)) + text.substr(first.length);
}

void PagePainter::draw_text(litehtml::uint_ptr, const char* text, litehtml::uint_ptr font, litehtml::web_color color,
                            const litehtml::position& place) {
    const auto& in = *reinterpret_cast<const Font*>(font);
    const UIColor ink = inkOf(color);
    const CGRect rect = mirrored(place);
    if (!addDrawing(rect, std::strlen(text))) return;
    constexpr double spare = 100;  // so that rounding never breaks a word
    // Text from right to left begins at the right edge, so its box grows to the left and that edge
    // stays: a word from 50 to 90 gets a box from -50 to 90.
    const double spareOnLeft = beginsRightToLeft(text) ? spare : 0;
    sheet_->drawText(NSAttributedString(text, {.font = in.font, .foregroundColor = ink}),
                     {rect.x - spareOnLeft, rect.y, rect.width + spare, rect.height + spare}, 1);
    const double thickness = std::max(1.0, std::round(in.font.pointSize() / 16)), baseline = rect.y + in.font.ascender();
    const auto drawLine = [&](unsigned kind, double y) {
        if (in.decoration & kind) sheet_->fill(CGRect(rect.x, y, rect.width, thickness), ink);
    };
    drawLine(litehtml::font_decoration_underline, baseline + thickness);
    drawLine(litehtml::font_decoration_linethrough, baseline - in.font.xHeight() / 2);
    drawLine(litehtml::font_decoration_overline, rect.y);
}

// What lies behind and around them

void PagePainter::draw_list_marker(litehtml::uint_ptr, const litehtml::list_marker& marker) {
    const CGRect rect = mirrored(marker.pos);
    const UIColor ink = inkOf(marker.color);
    if (marker.marker_type == litehtml::list_style_type_circle) sheet_->stroke(UIBezierPath::bezierPathWithOvalInRect(rect), ink);
    if (marker.marker_type == litehtml::list_style_type_disc) sheet_->fill(UIBezierPath::bezierPathWithOvalInRect(rect), ink);
    if (marker.marker_type == litehtml::list_style_type_square) sheet_->fill(rect, ink);
}

void PagePainter::draw_background(litehtml::uint_ptr, const litehtml::background_paint& paint) {
    const CGRect clip = rectFrom(paint.clip_box);
    if (!addDrawing(clip)) return;
    if (paint.color.alpha)
        sheet_->fill(roundedPath(rectFrom(paint.border_box).intersection(clip), paint.border_radius), inkOf(paint.color));
    const auto shown = paint.image.empty() ? nullptr : picture(paint.image.c_str(), paint.baseurl.c_str());
    const CGSize tile{double(paint.image_size.width), double(paint.image_size.height)};
    if (!shown || tile.width < 1 || tile.height < 1) return;
    const bool alongX = paint.repeat == litehtml::background_repeat_repeat || paint.repeat == litehtml::background_repeat_repeat_x;
    const bool alongY = paint.repeat == litehtml::background_repeat_repeat || paint.repeat == litehtml::background_repeat_repeat_y;
    // Moves by whole tiles to the last start at or before the clip's edge, so the pattern keeps
    // its position: with tiles of 20 and an edge at 0, both 30 and -50 become -10.
    const auto firstOf = [](bool repeats, double at, double from, double size) {
        return repeats ? at - std::ceil((at - from) / size) * size : at;
    };
    const double left = firstOf(alongX, paint.position_x, clip.x, tile.width), top = firstOf(alongY, paint.position_y, clip.y, tile.height);
    const double columns = alongX ? std::ceil((clip.maxX() - left) / tile.width) : 1;
    const double rows = alongY ? std::ceil((clip.maxY() - top) / tile.height) : 1;
    constexpr double mostTiles = 4096;  // one of a point would be drawn a million times
    if (columns * rows > mostTiles) return;
    // Charged before saveState: if the allowance ends here, no saved state is left behind that
    // clips_ doesn't count and draw couldn't give back.
    work_.add(size_t(columns * rows) * shown->bitmap()->pixels.size() / pixelsInStep);
    sheet_->saveState();
    sheet_->clip(roundedPath(clip, paint.border_radius));
    for (int row = 0; row < int(rows); ++row)
        for (int column = 0; column < int(columns); ++column)
            sheet_->drawImage(*shown, CGRect({left + column * tile.width, top + row * tile.height}, tile));
    sheet_->restoreState();
}

void PagePainter::draw_borders(litehtml::uint_ptr, const litehtml::borders& borders, const litehtml::position& place, bool) {
    const CGRect box = rectFrom(place);
    if (!addDrawing(box)) return;
    const auto& [left, top, right, bottom, radius] = borders;
    const auto shows = [](const litehtml::border& side) { return side.width > 0 && side.style > litehtml::border_style_hidden; };
    if (radius.top_left_x > 0 && shows(left) && left.width == top.width && left.width == right.width && left.width == bottom.width) {
        // A stroke lies half on either side of its path, so a border of 4 runs 2 inside the box
        // and fills it from 0 to 4.
        const double half = left.width / 2.0;
        sheet_->stroke(roundedPath(box.insetBy({half, half, half, half}), radius), inkOf(left.color), left.width);
        return;
    }
    const auto fill = [&](const litehtml::border& side, const CGRect& rect) {
        if (shows(side)) sheet_->fill(rect, inkOf(side.color));
    };
    fill(top, CGRect(box.x, box.y, box.width, top.width));
    fill(bottom, CGRect(box.x, box.maxY() - bottom.width, box.width, bottom.width));
    fill(left, CGRect(box.x, box.y, left.width, box.height));
    fill(right, CGRect(box.maxX() - right.width, box.y, right.width, box.height));
}

// An axis that isn't valid must not cut anything off, so it takes the extent of the part being
// drawn. Each state saved here is counted for del_clip.
void PagePainter::set_clip(const litehtml::position& place, const litehtml::border_radiuses& radius, bool validX, bool validY) {
    CGRect rect = rectFrom(place);
    if (!validX) rect.x = part_.x, rect.width = part_.width;
    if (!validY) rect.y = part_.y, rect.height = part_.height;
    sheet_->saveState();
    sheet_->clip(roundedPath(rect, radius));
    ++clips_;
}

void PagePainter::del_clip() {
    // With no clip open, a restore would undo a state that the caller of draw had saved.
    if (clips_ > 0) sheet_->restoreState(), --clips_;
}

}  // namespace dulm
