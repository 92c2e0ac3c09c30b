#include "platform/web/engine/one_column.h"

#include <algorithm>
#include <cmath>

#include "platform/web/engine/element_style.h"

namespace dulm {

/// The heights of closed menus, and of what is there for a screen reader only.
static bool isClosed(const litehtml::css_length& height) { return !height.is_predefined() && height.val() <= 1; }

static bool isShare(const litehtml::css_length& length) {
    return !length.is_predefined() && length.units() == litehtml::css_units_percentage;
}

static bool arrangesParts(const litehtml::element& element) {
    const char* display = element.get_style_property("display", false);
    return display && (std::strstr(display, "flex") || std::strstr(display, "grid") || std::strstr(display, "-box") ||
                       std::strstr(display, "flow-root"));
}

bool isArranged(const ElementStyle& style) {
    const auto around = style.element.parent();
    return around && arrangesParts(*around);
}

static bool scrolls(const ElementStyle& style) {
    const auto does = [&](const char* way) { return style.says(way, "auto") || style.says(way, "scroll"); };
    return does("overflow") || does("overflow-x") || does("overflow-y");
}

/// To the engine, what flexes, a grid and the like are parts of a sentence, and only the body of a table has rows.
static void lieInFlow(const ElementStyle& style) {
    const bool isHiddenPage = style.element.is_body() && style.display == litehtml::display_none;  // until a script has looked around
    if (!style.element.parent() || isHiddenPage) style.display = litehtml::display_block;  // around a cell, the engine looks for a row
    if (style.display == litehtml::display_table_header_group || style.display == litehtml::display_table_footer_group)
        style.display = litehtml::display_table_row_group;
    if (arrangesParts(style.element))
        style.display = style.says("display", "inline") ? litehtml::display_inline_block : litehtml::display_block;
    if (style.display != litehtml::display_inline || !isArranged(style)) return;
    style.display = litehtml::display_inline_block;
    if (style.margins.right.val() == 0) style.margins.right.set_value(8, litehtml::css_units_px);
}

static void grow(const ElementStyle& style) {
    if (style.minHeight.val() == 0 && !style.height.is_predefined()) style.minHeight = style.height;
    style.height.predef(0);
    style.maxHeight.predef(0);
}

/// Bars, panels and dialogs.
static void standInLine(const ElementStyle& style) {
    const bool isPlaced = style.position == litehtml::element_position_absolute;
    bool isStill = style.position == litehtml::element_position_fixed || (isPlaced && scrolls(style));
    for (auto above = style.element.parent(); isPlaced && above && !isStill; above = above->parent())
        isStill = above->get_element_position() == litehtml::element_position_fixed;
    if (!isStill) return;
    const auto isFar = [](const litehtml::css_length& side) { return side.val() < -40; };
    auto& [left, top, right, bottom] = style.offsets;
    const bool isAside = style.element.get_visibility() != litehtml::visibility_visible || style.says("transform", "100%") || isFar(left) ||
                         isFar(top) || isFar(right) || isFar(bottom) || (isFar(style.margins.left) && left.val() <= 0) ||
                         (isFar(style.margins.right) && right.val() <= 0);
    if (isAside) style.display = litehtml::display_none;
    style.position = litehtml::element_position_relative;
    for (auto* side : {&left, &top, &right, &bottom}) side->predef(0);
    style.margins = {};  // half its size may put a dialog into the middle
    style.width.predef(0);
    grow(style);
}

static void fitScreen(const ElementStyle& style) {
    constexpr int farAway = 1000;  // where things are put that only a screen reader tells of
    const auto document = style.element.get_document();
    litehtml::position screen;
    document->container()->get_client_rect(screen);
    const auto isLonger = [&](litehtml::css_length length, int than) {
        return !length.is_predefined() && !isShare(length) && std::abs(document->cvt_units(length, style.element.get_font_size())) > than;
    };
    // The engine takes "65ch" and "80ex", and whatever it doesn't know either, for points.
    const auto isUnknown = [&](const char* name, const litehtml::css_length& length) {
        const std::string value = style.element.get_style_property(name, false, "");
        const bool isPlain = length.units() == litehtml::css_units_none || length.units() == litehtml::css_units_ex;
        return isPlain && !length.is_predefined() && !value.empty() && std::isalpha(uint8_t(value.back()));
    };
    const bool isInFlow = style.display == litehtml::display_block && style.element.get_float() == litehtml::float_none &&
                          style.position != litehtml::element_position_absolute;
    const bool fills = isInFlow && isShare(style.width) && style.width.val() == 100;  // and its margins would stand out
    const bool wouldGrow = isArranged(style) && isShare(style.width) && style.width.val() == 1;
    if (fills || wouldGrow || isUnknown("width", style.width) || isLonger(style.width, screen.width)) style.width.predef(0);
    if (isLonger(style.minWidth, screen.width)) style.minWidth = 0;
    if (isUnknown("max-width", style.maxWidth)) style.maxWidth.predef(0);
    if (style.position == litehtml::element_position_absolute) return;  // it may be out of sight on purpose
    for (auto* around : {&style.margins, &style.padding})
        for (auto* side : {&around->left, &around->right})
            if (isLonger(*side, screen.width / 4) && !isLonger(*side, farAway)) *side = 0;
}

/// Unless something in it takes a share of its height, as a logo does. True for what would have scrolled, or been cut.
static bool showWhole(const ElementStyle& style) {
    const bool isHidden = style.overflow == litehtml::overflow_hidden;
    if (isHidden && (isClosed(style.height) || isClosed(style.maxHeight))) return false;
    const bool hasHeight = !style.height.is_predefined() || !style.maxHeight.is_predefined();
    const bool isOpened = scrolls(style) || (isHidden && (hasHeight || style.display == litehtml::display_inline));
    if (isOpened) style.overflow = litehtml::overflow_visible;
    bool isForShares = isShare(style.height) || isClosed(style.height);
    for (size_t i = 0; i < style.element.get_children_count(); ++i)
        isForShares = isForShares || isShare(style.element.get_child(int(i))->get_css_height());
    if (isOpened || !isForShares) grow(style);
    return isOpened;
}

bool layInOneColumn(const ElementStyle& style) {
    lieInFlow(style);
    standInLine(style);
    fitScreen(style);
    return showWhole(style);
}

}  // namespace dulm
