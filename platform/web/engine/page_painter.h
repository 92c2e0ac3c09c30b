/*
 * The half of a litehtml container that measures and draws; a derived class supplies the pictures
 * and can start draw. The callbacks are private, since litehtml reaches them through
 * document_container. Those that draw rely on sheet_ and part_, which draw sets before it hands
 * control to litehtml.
 */
#pragma once
#include <litehtml/litehtml.h>

#include <unordered_map>

#include "platform/graphics/context.h"
#include "platform/web/engine/page_elements.h"

namespace dulm {

/// The page engine's fonts and colours: measures its words, and draws what it asks for.
class PagePainter : public litehtml::document_container {
public:
    static constexpr double standardFontSize = 16;

protected:
    void draw(litehtml::document& document, CGContext& context, const CGRect& part);  // as far as it gets
    // May give null when there is no picture; the background then shows its colour alone.
    virtual std::shared_ptr<UIImage> picture(const char* source, const char* base) = 0;

    mutable PageWork work_;

private:
    struct Font;
    litehtml::uint_ptr create_font(const char* names, int size, int weight, litehtml::font_style style, unsigned decoration,
                                   litehtml::font_metrics* metrics) override;
    // Does nothing, because fonts_ keeps every Font, and with it the handle, until the painter
    // goes.
    void delete_font(litehtml::uint_ptr) override {}
    int text_width(const char* text, litehtml::uint_ptr font) override;
    int pt_to_px(int points) const override;
    int get_default_font_size() const override { return int(standardFontSize); }
    const char* get_default_font_name() const override { return "sans-serif"; }
    void transform_text(std::string& text, litehtml::text_transform how) override;

    void draw_text(litehtml::uint_ptr, const char* text, litehtml::uint_ptr font, litehtml::web_color color,
                   const litehtml::position& place) override;
    void draw_list_marker(litehtml::uint_ptr, const litehtml::list_marker& marker) override;
    void draw_background(litehtml::uint_ptr, const litehtml::background_paint& paint) override;
    void draw_borders(litehtml::uint_ptr, const litehtml::borders& borders, const litehtml::position& place, bool) override;
    void set_clip(const litehtml::position& place, const litehtml::border_radiuses& radius, bool validX, bool validY) override;
    void del_clip() override;
    bool addDrawing(const CGRect& rect, size_t letters = 1);
    CGRect mirrored(const litehtml::position& place) const;

    // Held by pointer, because litehtml keeps the addresses as handles.
    std::vector<std::shared_ptr<Font>> fonts_;
    CGContext* sheet_ = nullptr;  // while it draws
    CGRect part_;                 // that it draws
    // Clips set and not yet removed, each with one saved state of sheet_; it never falls below
    // zero.
    int clips_ = 0;
};

}  // namespace dulm
