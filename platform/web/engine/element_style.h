#pragma once
#include <litehtml/litehtml.h>

#include <cstring>

namespace dulm {

/// What the page engine has read about an element, by the names that CSS has for it. To change it is the only way to make the engine lay
/// out something otherwise.
struct ElementStyle {
    litehtml::html_tag& element;
    litehtml::style& sheet;
    litehtml::style_display& display;
    litehtml::element_position& position;
    litehtml::overflow& overflow;
    litehtml::css_length &width, &height, &minWidth, &minHeight, &maxWidth, &maxHeight;
    litehtml::css_offsets& offsets;
    litehtml::css_margins &margins, &padding;
    litehtml::web_color& background;

    bool says(const char* name, const char* what) const {
        const char* value = sheet.get_property(name);
        return value && std::strstr(value, what);
    }
};

}  // namespace dulm
