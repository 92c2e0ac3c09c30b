#include "platform/web/engine/layout.h"

#include <malloc.h>

// The others lean on the first.
// clang-format off
#include <litehtml/litehtml.h>
#include <litehtml/el_anchor.h>
#include <litehtml/el_body.h>
#include <litehtml/el_break.h>
#include <litehtml/el_div.h>
#include <litehtml/el_font.h>
#include <litehtml/el_image.h>
#include <litehtml/el_link.h>
#include <litehtml/el_para.h>
#include <litehtml/el_space.h>
#include <litehtml/el_style.h>
#include <litehtml/el_table.h>
#include <litehtml/el_td.h>
#include <litehtml/el_text.h>
#include <litehtml/el_tr.h>
#include <litehtml/iterators.h>
// clang-format on

#include <algorithm>
#include <cmath>
#include <set>
#include <unordered_map>

#include "platform/base/format.h"
#include "platform/base/text.h"
#include "platform/text/unicode.h"
#include "platform/web/engine/page_colors.h"
#include "platform/web/engine/page_styles.h"
#include "platform/web/engine/reading_order.h"
#include "platform/web/engine/sheets_for_engine.h"

namespace dulm {

constexpr double standardPageFontSize = 16, buttonPadding = 12, checkSide = 22, fieldHeight = 32, smallestPageFont = 4,
                 largestPageFont = 200;
// The main thread draws, and takes no longer than a tenth of a second for a part of a page.
constexpr size_t mostStepsToDraw = 2'000'000, mostStepsToSearch = 30'000'000, stepsOfLetter = 100, pointsInStep = 12, pixelsInStep = 20;
constexpr Duration longLayout = 200ms;  // worth a moment to give memory back to the phone
constexpr const char *idAttribute = "dulm-id", *controlPicture = "dulm-control:";

bool isWebControl(const WebNode& node) {
    if (node.tag == "input") return lowercaseAscii(node.attributeOr("type")) != "hidden";
    return node.tag == "select" || node.tag == "textarea" || node.tag == "button";
}

std::string titleOfWebButton(const WebNode& node) {
    if (node.tag == "button") return withoutExtraSpace(node.textContent());
    const std::string type = lowercaseAscii(node.attributeOr("type"));
    return node.attributeOr("value", type == "submit" ? "Submit" : type == "reset" ? "Reset" : node.attributeOr("alt", "Send"));
}

static bool saysAnything(const WebNode& node) {
    if (node.isText()) return !withoutExtraSpace(node.text).empty();
    return node.tag != "svg" &&
           (!node.attributeOr("alt").empty() ||
            std::any_of(node.children.begin(), node.children.end(), [](const WebNode* child) { return saysAnything(*child); }));
}

/// What is said in place of a picture. Where a link holds nothing else, its own name will do.
static std::string wordsFor(const WebNode& picture) {
    const std::string words = picture.attributeOr("alt");
    const WebNode* link = picture.parent;
    while (link && link->tag != "a") link = link->parent;
    if (!words.empty() || !link || saysAnything(*link)) return words;
    for (const WebNode* named : {&picture, link})
        for (const char* attribute : {"aria-label", "title"})
            if (const std::string* name = named->attribute(attribute); name && !name->empty()) return *name;
    const auto title = std::find_if(picture.children.begin(), picture.children.end(), [](auto* child) { return child->tag == "title"; });
    return title == picture.children.end() ? "" : withoutExtraSpace((*title)->textContent());
}

namespace {

struct TooMuchWork {};

/// What the style sheets of one page may hold.
struct Room {
    size_t sheetBytes = 2 << 20, selectors = 40'000;
    std::string_view takeSheet(std::string_view sheet) {
        size_t end = 0;
        for (; end < sheet.size() && selectors > 0; ++end) selectors -= sheet[end] == ',' || sheet[end] == '{';
        end = std::min(end, sheetBytes);
        sheetBytes -= end;
        return end == sheet.size() ? sheet : sheet.substr(0, sheet.rfind('}', end) + 1);
    }
};

/// Counts the engine's steps: it has no limits of its own, and some pages make it go over the same elements again and again.
struct WorkCounter {
    Room room;
    size_t steps = 0;
    bool isOn = false;
    bool hasRightToLeft = false;  // anywhere on the page
    std::optional<int> mirror;    // while a list marker is drawn that belongs on the right: the sum of the two sides' places
    void add(size_t more) {
        steps += more;
        if (isOn && steps > WebLayout::mostSteps) throw TooMuchWork();
    }
};

/// How far an element reaches with all that stands out of it, on the page.
struct Reach {
    int top = std::numeric_limits<int>::min(), bottom = std::numeric_limits<int>::max(), right = 0;
};

/// What all kinds of elements that hold others have in common here.
class Holder {
public:
    virtual ~Holder() = default;
    virtual void shrink() = 0;  // once all has its place
    Reach reach;
    bool isOpened = false;  // it would have scrolled by itself, or holds something that would

protected:
    /// What is out of sight isn't gone through to be drawn.
    bool isIn(const litehtml::position& sight) const { return reach.top <= sight.bottom() && reach.bottom >= sight.top(); }
};

/// Words of one line, at their places. A text of the engine takes a quarter of a kilobyte, whether it holds them all or a single space.
class WordsInLine : public litehtml::el_text {
public:
    explicit WordsInLine(const el_text& first) : el_text("", first.get_document()) {
        parent(first.parent());
        m_box = first.*(&WordsInLine::m_box);
        m_pos = first.*(&WordsInLine::m_pos);
    }
    bool isInLineOf(const el_text& text) const { return m_box == text.*(&WordsInLine::m_box); }
    void add(const el_text& text) {
        const litehtml::position& place = text.*(&WordsInLine::m_pos);
        const int right = std::max(m_pos.right(), place.right()), bottom = std::max(m_pos.bottom(), place.bottom());
        m_pos.x = std::min(m_pos.x, place.x), m_pos.y = std::min(m_pos.y, place.y);
        m_pos.width = right - m_pos.x, m_pos.height = bottom - m_pos.y;
        const auto shown = text.*(&WordsInLine::m_use_transformed) ? &WordsInLine::m_transformed_text : &WordsInLine::m_text;
        if (!text.is_white_space() || text.*(&WordsInLine::m_draw_spaces)) words_.emplace_back(text.*shown, place);
    }
    void draw(litehtml::uint_ptr sheet, int x, int y, const litehtml::position* clip) override {
        const auto around = parent();
        const auto document = get_document();
        const litehtml::web_color color = around->get_color("color", true, document->get_def_color());
        const litehtml::uint_ptr font = around->get_font();
        for (const auto& [word, at] : words_) {
            const litehtml::position place(x + at.x, y + at.y, at.width, at.height);
            if (place.does_intersect(clip)) document->container()->draw_text(sheet, word.c_str(), font, color, place);
        }
    }

private:
    std::vector<std::pair<std::string, litehtml::position>> words_;
};

/// As a row, a column or a grid, which the engine doesn't know.
bool arrangesParts(const litehtml::element& element) {
    const char* display = element.get_style_property("display", false);
    return display && (std::strstr(display, "flex") || std::strstr(display, "grid") || std::strstr(display, "-box") ||
                       std::strstr(display, "flow-root"));
}

/// The engine takes each colour that it can't read for black, such as a mixture, or a variable that the same element sets.
template <class Base>
class Colored : public Base {
public:
    using Base::Base;
    void parse_styles(bool again) override {
        Base::parse_styles(again);
        correct("background-color", this->m_bg.m_color, [] { return litehtml::web_color(0, 0, 0, 0); });
        litehtml::web_color& behind = this->m_bg.m_color;
        if (behind.alpha < 255 && says("background-image", "gradient"))
            behind = colorFrom(this->m_style.get_property("background-image")).value_or(behind);
        if (says("background-clip", "text") || says("-webkit-background-clip", "text")) {  // it shows in the letters only
            setInk(behind.alpha > 0 ? std::optional(behind) : std::nullopt);
            behind.alpha = 0;
        } else if (const char* ink = this->m_style.get_property("color"); ink && !isInherited(ink)) {
            setInk(colorFrom(ink));
        }
        const auto inkAround = [&] { return this->get_color("color", true, this->get_document()->get_def_color()); };
        if (behind.alpha > 0 && (says("background-color", "gradient") || says("background-image", "gradient"))) {
            const litehtml::web_color ink = inkAround();
            const bool isLine = ink.red == behind.red && ink.green == behind.green && ink.blue == behind.blue;
            if (isLine) behind.alpha = 0;  // along the text
        }
        auto& borders = this->m_css_borders;
        correct("border-left-color", borders.left.color, inkAround), correct("border-right-color", borders.right.color, inkAround);
        correct("border-top-color", borders.top.color, inkAround), correct("border-bottom-color", borders.bottom.color, inkAround);
    }

protected:
    bool says(const char* name, const char* what) const {
        const char* value = this->m_style.get_property(name);
        return value && std::strstr(value, what);
    }

private:
    static bool isInherited(const char* text) { return equalIgnoringAsciiCase(text, "inherit"); }
    void setInk(const std::optional<litehtml::web_color>& ink) {
        const std::string text = ink ? format("rgba(%d,%d,%d,%.3f)", ink->red, ink->green, ink->blue, ink->alpha / 255.0) : "inherit";
        this->m_style.add_property("color", text.c_str(), nullptr, true, this);
    }
    template <class F>
    void correct(const char* name, litehtml::web_color& color, const F& other) const {
        const char* text = this->m_style.get_property(name);
        if (!text || isInherited(text)) return;
        const auto known = colorFrom(text);
        color = known ? *known : other();
    }
    std::optional<litehtml::web_color> colorFrom(const char* text) const {
        const std::string value = withVariables(replaceAll(text, variableOfColor, "var("));
        const auto color = colorOfSheet(value);
        if (!color) return {};
        const auto part = [](double share) { return litehtml::byte(std::lround(share * 255)); };
        const auto [red, green, blue, alpha] = *color->getRed();
        return litehtml::web_color(part(red), part(green), part(blue), part(alpha));
    }
    /// Each "var(--name, other)" gives way to what it stands for, or to "?".
    std::string withVariables(std::string text) const {
        constexpr std::string_view begin = "var(";
        constexpr size_t most = 20, longest = 1000;  // they may name each other
        for (size_t i = 0, at; i < most && (at = text.rfind(begin)) != text.npos; ++i) {
            size_t end = at + begin.size();
            for (int open = 1; end < text.size() && (open += text[end] == '(' ? 1 : text[end] == ')' ? -1 : 0) > 0;) ++end;
            const size_t comma = std::min(text.find(',', at), end);
            const std::string name = lowercaseAscii(trim(std::string_view(text).substr(at + begin.size(), comma - at - begin.size())));
            const char* value = this->get_style_property(name.c_str(), true);  // kept in small letters
            const std::string other = comma < end ? text.substr(comma + 1, end - comma - 1) : "?";
            text.replace(at, end + 1 - at, value ? std::string(value, strnlen(value, longest)) : other);
        }
        return text;
    }
};

template <class Base>
class Counted : public Colored<Base>, public Holder {
public:
    Counted(const std::shared_ptr<litehtml::document>& document, WorkCounter& counter) : Colored<Base>(document), counter_(counter) {}
    int render(int x, int y, int width, bool secondPass) override {
        counter_.add(20 + this->m_children.size());
        const int widest = Base::render(x, y, width, secondPass);
        if (counter_.hasRightToLeft)
            for (const auto& box : this->m_boxes)
                if (box->get_type() == litehtml::box_line) putInReadingOrder(*box);
        return widest;
    }
    /// One a line. The engine measures from the first part to the last, wherever these stand, and is as high as the first.
    void get_inline_boxes(litehtml::position::vector& boxes) override {
        if (this->m_display != litehtml::display_inline) return Base::get_inline_boxes(boxes);
        for (const auto& [line, place] : linesOf(*this)) boxes.push_back(place);
    }
    using Base::select;
    int select(const litehtml::css_selector& selector, bool withPseudo) override {
        counter_.add(2);
        return Base::select(selector, withPseudo);
    }
    /// The page is all that scrolls, so nothing stands still, and what would scroll inside it shows as a whole, with what that lies in.
    void parse_styles(bool again) override {
        Colored<Base>::parse_styles(again);
        lieInFlow();
        colorRows();
        lieOnPage();
        fitScreen();
        const bool isHidden =
            this->m_overflow == litehtml::overflow_hidden && (isClosed(this->m_css_height) || isClosed(this->m_css_max_height));
        isOpened = isOpened || scrolls();
        if (mayGrow()) grow();
        if (!isOpened || isHidden) return;
        holdsFloats_ = this->m_overflow != litehtml::overflow_visible;
        this->m_overflow = litehtml::overflow_visible;
        grow();
        this->m_css_max_height.predef(0);
        if (auto* around = dynamic_cast<Holder*>(this->parent().get())) around->isOpened = true;
    }
    void shrink() override {
        litehtml::elements_vector children;
        WordsInLine* line = nullptr;
        for (const auto& child : this->m_children) {
            const auto* text = dynamic_cast<const litehtml::el_text*>(child.get());
            if (text && text->skip()) continue;
            if (!text || !line || !line->isInLineOf(*text)) {
                children.push_back(text ? std::make_shared<WordsInLine>(*text) : child);
                line = text ? static_cast<WordsInLine*>(children.back().get()) : nullptr;
            }
            if (text) line->add(*text);
        }
        children.shrink_to_fit();
        this->m_children = std::move(children);
        for (const auto& box : this->m_boxes)  // it stays, for elements know their lines by it
            if (auto* emptied = dynamic_cast<litehtml::line_box*>(box.get()))
                *emptied = {0, 0, 0, 0, this->m_font_metrics, litehtml::text_align_left};
        // The styles take a quarter of the memory.
        const char* known = this->m_style.get_property("color");  // the texts in it ask for that
        const std::string color = known ? known : "";
        this->m_style.clear();
        if (known) this->m_style.add_property("color", color.c_str(), nullptr, false, this);
        litehtml::used_selector::vector().swap(this->m_used_styles);
    }
    bool is_floats_holder() const override { return holdsFloats_ || Base::is_floats_holder(); }
    void draw_children(litehtml::uint_ptr sheet, int x, int y, const litehtml::position* clip, litehtml::draw_flag flag, int z) override {
        if (!isIn(*clip)) return;
        counter_.add(1 + this->m_children.size());
        Base::draw_children(sheet, x, y, clip, flag, z);
    }
    /// The engine sets list markers on the left. Children are drawn by the call above.
    void draw(litehtml::uint_ptr sheet, int x, int y, const litehtml::position* clip) override {
        if (!isIn(*clip)) return;
        const auto& place = this->m_pos;
        if (this->get_display() == litehtml::display_list_item && beginsRight()) counter_.mirror = 2 * (x + place.x) + place.width;
        Base::draw(sheet, x, y, clip);
        counter_.mirror.reset();
    }

private:
    struct Line {
        const litehtml::box* box;
        litehtml::position place;
    };
    static std::vector<Line> linesOf(const litehtml::element& element) {
        std::vector<Line> lines;
        for (size_t i = 0; i < element.get_children_count(); ++i) {
            const auto part = element.get_child(int(i));
            if (part->skip()) continue;
            std::vector<Line> its;
            if (const litehtml::box* box = (*part).*(&Counted::m_box)) {
                its = {{box, part->get_position()}};
                its[0].place += part->get_paddings();
                its[0].place += part->get_borders();
            } else if (part->get_display() == litehtml::display_inline) {
                its = linesOf(*part);
            }
            for (const Line& line : its)
                if (lines.empty() || lines.back().box != line.box)
                    lines.push_back(line);
                else
                    join(lines.back().place, line.place);
        }
        if (lines.empty()) return lines;
        for (Line& line : lines) {
            line.place.y -= element.padding_top() + element.border_top();
            line.place.height += element.padding_top() + element.border_top() + element.padding_bottom() + element.border_bottom();
        }
        const int left = element.padding_left() + element.border_left();
        lines.front().place.x -= left, lines.front().place.width += left;
        lines.back().place.width += element.padding_right() + element.border_right();
        return lines;
    }
    /// What has no height, such as a lost picture, stands at the foot of its line.
    static void join(litehtml::position& place, const litehtml::position& other) {
        const int right = std::max(place.right(), other.right());
        place.x = std::min(place.x, other.x), place.width = right - place.x;
        if (other.height == 0) return;
        const int bottom = place.height == 0 ? other.bottom() : std::max(place.bottom(), other.bottom());
        place.y = place.height == 0 ? other.y : std::min(place.y, other.y);
        place.height = bottom - place.y;
    }
    static bool isClosed(const litehtml::css_length& height) { return !height.is_predefined() && height.val() <= 1; }
    /// To the engine, what flexes, a grid and the like are parts of a sentence, and only the body of a table has rows.
    void lieInFlow() {
        if (this->m_display == litehtml::display_table_header_group || this->m_display == litehtml::display_table_footer_group)
            this->m_display = litehtml::display_table_row_group;
        const char* display = this->m_style.get_property("display");
        if (arrangesParts(*this))
            this->m_display = std::strstr(display, "inline") ? litehtml::display_inline_block : litehtml::display_block;
        const auto around = this->parent();
        if (this->m_display != litehtml::display_inline) return;
        this->m_overflow = litehtml::overflow_visible;  // it would cut what runs along with a text
        if (!around || !arrangesParts(*around)) return;
        this->m_display = litehtml::display_inline_block;
        if (this->m_css_margins.right.val() == 0) this->m_css_margins.right.set_value(8, litehtml::css_units_px);
    }

    /// The engine draws nothing behind the head, the body or the foot of a table.
    void colorRows() {
        if (this->m_display != litehtml::display_table_row_group) return;
        for (const auto& part : this->m_children)
            if (auto* row = dynamic_cast<litehtml::html_tag*>(part.get()))
                if (litehtml::web_color& own = (row->*(&Counted::m_bg)).m_color; own.alpha == 0) own = this->m_bg.m_color;
    }

    bool scrolls() const {
        return std::any_of(std::begin(overflows), std::end(overflows),
                           [&](const char* way) { return this->says(way, "auto") || this->says(way, "scroll"); });
    }

    /// The page is all that scrolls, so nothing stands still. Bars and panels that would lie in line with the rest, and cover none of it.
    void lieOnPage() {
        const bool isPlaced = this->m_el_position == litehtml::element_position_absolute;
        bool isStill = this->m_el_position == litehtml::element_position_fixed || (isPlaced && scrolls());
        for (auto above = this->parent(); isPlaced && above && !isStill; above = above->parent())
            isStill = above->get_element_position() == litehtml::element_position_fixed;
        if (!isStill) return;
        const auto isFar = [](const litehtml::css_length& side) { return side.val() < -40; };  // to come in when a script calls it
        auto& [left, top, right, bottom] = this->m_css_offsets;
        auto& margins = this->m_css_margins;
        const bool isAside = this->m_visibility != litehtml::visibility_visible || this->says("transform", "100%") || isFar(left) ||
                             isFar(top) || isFar(right) || isFar(bottom) || (isFar(margins.left) && left.val() <= 0) ||
                             (isFar(margins.right) && right.val() <= 0);
        if (isAside) this->m_display = litehtml::display_none;
        this->m_el_position = litehtml::element_position_relative;
        for (auto* side : {&left, &top, &right, &bottom}) side->predef(0);
        for (auto* side : {&margins.left, &margins.top, &margins.right, &margins.bottom})  // half its size puts a dialog into the middle
            if (side->val() < 0) *side = 0;
        this->m_css_width.predef(0);
        grow();
    }

    /// Texts are read without moving the page from side to side.
    void fitScreen() {
        constexpr int farAway = 1000;  // where things are put that only a screen reader tells of
        litehtml::position screen;
        const auto document = this->get_document();
        document->container()->get_client_rect(screen);
        const auto isLonger = [&](litehtml::css_length length, int than) {
            const bool isKnown = !length.is_predefined() && length.units() != litehtml::css_units_percentage;
            return isKnown && std::abs(document->cvt_units(length, this->m_font_size)) > than;
        };
        // It would take "65ch", and whatever it doesn't know either, for points.
        const auto isUnknown = [&](const char* name, const litehtml::css_length& length) {
            const std::string value = this->get_style_property(name, false, "");
            return length.units() == litehtml::css_units_none && !length.is_predefined() && !value.empty() &&
                   std::isalpha(uint8_t(value.back()));
        };
        if (isUnknown("max-width", this->m_css_max_width)) this->m_css_max_width.predef(0);
        if (isUnknown("width", this->m_css_width)) this->m_css_width.predef(0);
        const bool isInFlow = this->m_display == litehtml::display_block && this->m_float == litehtml::float_none &&
                              this->m_el_position != litehtml::element_position_absolute;
        const bool isAsWideAsPossible = this->m_css_width.units() == litehtml::css_units_percentage && this->m_css_width.val() == 100;
        if (isInFlow && isAsWideAsPossible) this->m_css_width.predef(0);  // with its margins and padding, it would stand out
        if (isLonger(this->m_css_width, screen.width)) this->m_css_width.predef(0);
        if (isLonger(this->m_css_min_width, screen.width)) this->m_css_min_width = 0;
        if (this->m_el_position == litehtml::element_position_absolute) return;  // it may be out of sight on purpose
        for (auto* around : {&this->m_css_margins, &this->m_css_padding})
            for (auto* side : {&around->left, &around->right})
                if (isLonger(*side, screen.width / 4) && !isLonger(*side, farAway)) *side = 0;
    }

    /// Unless something in it takes a share of its height, as a logo does.
    bool mayGrow() const {
        const auto isShare = [](const litehtml::css_length& height) {
            return !height.is_predefined() && height.units() == litehtml::css_units_percentage;
        };
        const auto& height = this->m_css_height;
        return this->m_overflow == litehtml::overflow_visible && !height.is_predefined() && !isShare(height) && !isClosed(height) &&
               std::none_of(this->m_children.begin(), this->m_children.end(), [&](auto& part) { return isShare(part->get_css_height()); });
    }
    void grow() {
        if (this->m_css_min_height.val() == 0 && !this->m_css_height.is_predefined()) this->m_css_min_height = this->m_css_height;
        this->m_css_height.predef(0);
    }

    bool beginsRight() const {
        for (const litehtml::element* above = this; above; above = above->parent().get())
            if (const char* direction = above->get_attr("dir")) return equalIgnoringAsciiCase(direction, "rtl");
        return false;
    }

    /// The engine sets every word to the right of the one before.
    void putInReadingOrder(litehtml::box& line) {
        litehtml::elements_vector all;
        line.get_elements(all);
        std::erase_if(all, [](const auto& part) { return part->skip(); });
        std::vector<std::string> words;
        for (const auto& part : all) {
            words.emplace_back();
            if (!part->is_replaced()) part->get_text(words.back());
        }
        if (std::none_of(words.begin(), words.end(), hasRightToLeft)) return;
        std::vector<int> begins, widths;
        for (size_t i = 0; i < all.size(); ++i) {
            begins.push_back(all[i]->left());
            widths.push_back((i + 1 < all.size() ? all[i + 1]->left() : all[i]->right()) - begins[i]);
        }
        int left = begins[0];
        for (const size_t i : orderFromLeft(words, beginsRight())) {
            ((*all[i]).*(&Counted::m_pos)).x += left - begins[i];
            left += widths[i];
        }
    }

    static constexpr const char* overflows[] = {"overflow", "overflow-x", "overflow-y"};
    WorkCounter& counter_;
    bool holdsFloats_ = false;
};

/// The engine looks for a row around whatever says that it is a cell.
class RootElement : public Counted<litehtml::html_tag> {
public:
    using Counted::Counted;
    litehtml::style_display get_display() const override { return litehtml::display_block; }
};

/// Room for a view that lies over the page. The engine takes it for a picture.
class ControlElement : public Colored<litehtml::el_image> {
public:
    ControlElement(const std::shared_ptr<litehtml::document>& document, std::string name) : Colored(document), name_(std::move(name)) {}
    void parse_attributes() override {
        set_attr("src", name_.c_str());
        el_image::parse_attributes();
    }
    /// With its padding, a field as wide as its form would stand out of it.
    int render(int x, int y, int width, bool secondPass) override {
        const int needed = el_image::render(x, y, width, secondPass), spare = std::max(std::min(needed - width, m_pos.width), 0);
        m_pos.width -= spare;
        return needed - spare;
    }
    /// From next to nothing it would grow to fill its row. And unlike a picture it isn't the higher the wider it is.
    void parse_styles(bool again) override {
        Colored::parse_styles(again);
        if (!m_css_width.is_predefined() && m_css_width.val() <= 1 && arrangesParts(*parent())) m_css_width.predef(0);
        litehtml::size own;
        get_document()->container()->get_image_size(name_.c_str(), nullptr, own);
        if (m_css_height.is_predefined()) m_css_height.set_value(float(own.height), litehtml::css_units_px);
    }

private:
    const std::string name_;
};

CGRect rectFrom(const litehtml::position& place) { return {double(place.x), double(place.y), double(place.width), double(place.height)}; }

UIColor colorFrom(const litehtml::web_color& color) {
    return UIColor::colorWithRed(color.red / 255.0, color.green / 255.0, color.blue / 255.0, color.alpha / 255.0);
}

struct PageFont {
    UIFont font;
    unsigned decoration;
    std::unordered_map<std::string, int> widths;
};

class PageLayout : public WebLayout, public litehtml::document_container {
public:
    PageLayout(const std::shared_ptr<WebDocument>& page, const NSURL& url, CGSize view, WebResources& resources)
        : WebLayout(page), base_(url), view_(view), resources_(&resources) {
        if (const WebNode* base = page->first([](const WebNode& node) { return node.tag == "base" && node.attribute("href"); }))
            if (const NSURL resolved = url.resolve(*base->attribute("href"))) base_ = resolved;
    }

    void layOut() {
        styles_.load_master_stylesheet(pageStyles);
        const std::string html = htmlForEngine();
        document_ = litehtml::document::createFromUTF8(html.c_str(), this, &styles_);
        if (document_ && document_->root()) {
            document_->render(int(view_.width));
            findReach(*document_->root(), 0, 0);
            size_ = {double(document_->width()), double(document_->height())};
        }
        resources_ = nullptr;
        findSpots();
    }

    bool askForMissing(WebResources& resources) override {
        bool hasAnyCome = false;
        for (const NSURL& url : missingSheets_) hasAnyCome = resources.styleSheet(url) || hasAnyCome;
        for (const auto& [address, picture] : pictures_)
            if (!picture) hasAnyCome = resources.picture(NSURL::fromString(address)) || hasAnyCome;
        return hasAnyCome ||
               std::any_of(awaitedWithWords_.begin(), awaitedWithWords_.end(), [&](auto& url) { return resources.isPictureLost(url); });
    }

    // What the page's owner asks

    CGSize size() const override { return size_; }
    NSURL baseURL() const override { return base_; }

    void draw(CGContext& context, const CGRect& part) override {
        if (!document_ || !document_->root()) return;
        const litehtml::position clip(int(std::floor(part.x)), int(std::floor(part.y)), int(std::ceil(part.width)) + 1,
                                      int(std::ceil(part.height)) + 1);
        counter_.steps = mostSteps - mostStepsToDraw;
        sheet_ = &context;
        part_ = part;
        try {
            document_->draw(reinterpret_cast<litehtml::uint_ptr>(&context), 0, 0, &clip);
        } catch (const TooMuchWork&) {  // this part stays as far as it got
        }
        for (; clips_ > 0; --clips_) context.restoreState();
    }

    std::vector<CGRect> placesOf(const WebNode& node) const override {
        if (node.id >= nodesThen_ && node.parent) return placesOf(*node.parent);
        return node.id < nodesThen_ && elements_[node.id] ? placesOf(*elements_[node.id]) : std::vector<CGRect>();
    }

    WebNode* nodeAt(CGPoint point) const override {
        if (!document_ || !document_->root()) return nullptr;
        auto element = document_->root()->get_element_by_point(int(point.x), int(point.y), int(point.x), int(point.y));
        while (element && !nodeOf(*element)) element = element->parent();
        return element ? nodeOf(*element) : nullptr;
    }

    std::vector<WebNode*> select(const std::string& selector, const WebNode* inside) const override {
        std::vector<WebNode*> found;
        if (!document_ || !document_->root()) return found;
        std::set<uint32_t> matched;
        litehtml::string_vector alternatives;
        litehtml::split_string(selector, alternatives, ",");
        counter_.steps = mostSteps - mostStepsToSearch;
        try {
            for (const std::string& one : alternatives)
                for (const auto& element : document_->root()->select_all(trim(one)))
                    if (const WebNode* node = nodeOf(*element)) matched.insert(node->id);
        } catch (const TooMuchWork&) {  // then it finds no more
        }
        WebDocument::visit(inside ? const_cast<WebNode&>(*inside) : page->root(), [&](WebNode& node) {
            if (matched.contains(node.id)) found.push_back(&node);
            return true;
        });
        return found;
    }

    std::vector<Place> placesIn(const CGRect& part) const override {
        constexpr size_t most = 2000, viewsOfControl = 10;  // which take as long: no page to be read holds as many in sight
        constexpr size_t mostLetters = 1'000'000;
        size_t views = 0, letters = mostLetters;
        std::vector<Place> all;
        for (const Spot& spot : spots_) {
            if (views >= most) break;
            if (spot.bottom <= part.y || spot.top >= part.maxY()) continue;
            Place place = placeFrom(spot, letters);
            std::erase_if(place.rects, [&](const CGRect& rect) { return rect.maxY() <= part.y || rect.y >= part.maxY(); });
            if (place.rects.empty()) continue;
            place.rects.resize(std::min(place.rects.size(), most - views));
            views += place.kind == Place::Control ? viewsOfControl : place.rects.size();
            all.push_back(std::move(place));
        }
        return all;
    }

    std::optional<Place> placeOf(const WebNode& control) const override {
        const auto spot = std::find_if(spots_.begin(), spots_.end(), [&](const Spot& one) { return one.node == control.id; });
        size_t letters = 0;
        return spot == spots_.end() ? std::nullopt : std::optional(placeFrom(*spot, letters));
    }

    // What the engine asks

    litehtml::uint_ptr create_font(const char* names, int size, int weight, litehtml::font_style style, unsigned decoration,
                                   litehtml::font_metrics* metrics) override {
        const unsigned traits =
            (weight >= 600 ? UIFontDescriptorTraitBold : 0U) | (style == litehtml::fontStyleItalic ? UIFontDescriptorTraitItalic : 0U);
        const double points = std::clamp(double(size), smallestPageFont, largestPageFont);
        const auto& font = fonts_.emplace_back(std::make_unique<PageFont>(PageFont{fontNamed(names, traits, points), decoration, {}}));
        metrics->ascent = int(std::lround(font->font.ascender()));
        metrics->descent = int(std::lround(-font->font.descender()));
        metrics->height = metrics->ascent + metrics->descent;
        metrics->x_height = int(std::lround(font->font.xHeight()));
        metrics->draw_spaces = decoration != 0;
        return reinterpret_cast<litehtml::uint_ptr>(font.get());
    }
    void delete_font(litehtml::uint_ptr) override {}

    int text_width(const char* text, litehtml::uint_ptr font) override {
        auto& in = *reinterpret_cast<PageFont*>(font);
        const auto [known, isNew] = in.widths.try_emplace(text, 0);
        if (isNew) known->second = int(std::lround(Typesetter::current().width(text, in.font)));
        return known->second;
    }

    void draw_text(litehtml::uint_ptr sheet, const char* text, litehtml::uint_ptr font, litehtml::web_color color,
                   const litehtml::position& place) override {
        const auto& in = *reinterpret_cast<const PageFont*>(font);
        auto& context = *reinterpret_cast<CGContext*>(sheet);
        const UIColor ink = colorFrom(color);
        const CGRect rect = mirrored(place);
        if (!addDrawing(rect, std::strlen(text))) return;
        constexpr double spare = 100;  // so that rounding never breaks a word
        const double spareOnLeft = beginsRightToLeft(text) ? spare : 0;
        context.drawText(NSAttributedString(text, {.font = in.font, .foregroundColor = ink}),
                         {rect.x - spareOnLeft, rect.y, rect.width + spare, rect.height + spare}, 1);
        const double thickness = std::max(1.0, std::round(in.font.pointSize() / 16)), baseline = rect.y + in.font.ascender();
        if (in.decoration & litehtml::font_decoration_underline)
            context.fill(CGRect(rect.x, baseline + thickness, rect.width, thickness), ink);
        if (in.decoration & litehtml::font_decoration_linethrough)
            context.fill(CGRect(rect.x, baseline - in.font.xHeight() / 2, rect.width, thickness), ink);
        if (in.decoration & litehtml::font_decoration_overline) context.fill(CGRect(rect.x, rect.y, rect.width, thickness), ink);
    }

    void split_text(const char* text, const std::function<void(const char*)>& word,
                    const std::function<void(const char*)>& space) override {
        const std::string_view all = text;
        const bool isPlain = std::all_of(all.begin(), all.end(), [](char c) { return static_cast<unsigned char>(c) < 0x80; });
        counter_.hasRightToLeft = counter_.hasRightToLeft || (!isPlain && hasRightToLeft(all));
        for (size_t at = 0; at < all.size();) {
            const size_t end = std::min(all.find_first_of(" \t\n\r\f", at), all.size());
            const std::string run(all.substr(at, end - at));
            constexpr size_t longestWord = 1000;      // a longer one takes too much memory while it is measured
            constexpr size_t longEnoughToBreak = 20;  // such as an address, which would make the page wider than the screen
            const bool mayBreak = !isPlain || (run.size() > longEnoughToBreak && run.size() < longestWord);
            std::vector<size_t> breaks = mayBreak ? lineBreaks(run) : std::vector<size_t>();
            for (size_t next = longestWord; isPlain && next < run.size(); next += longestWord) breaks.push_back(next);
            breaks.push_back(run.size());
            size_t begin = 0;
            for (const size_t next : breaks) {
                if (next > begin) word(run.substr(begin, next - begin).c_str());
                begin = std::max(begin, next);
            }
            if (end == all.size()) return;
            at = all[end] == ' ' ? std::min(all.find_first_not_of(' ', end), all.size()) : end + 1;
            space(std::string(all.substr(end, at - end)).c_str());
        }
    }

    int pt_to_px(int points) const override { return int(std::lround(points * 96.0 / 72)); }
    int get_default_font_size() const override { return int(standardPageFontSize); }
    const char* get_default_font_name() const override { return "sans-serif"; }

    void draw_list_marker(litehtml::uint_ptr sheet, const litehtml::list_marker& marker) override {
        auto& context = *reinterpret_cast<CGContext*>(sheet);
        const CGRect rect = mirrored(marker.pos);
        const UIColor ink = colorFrom(marker.color);
        if (marker.marker_type == litehtml::list_style_type_circle) context.stroke(UIBezierPath::bezierPathWithOvalInRect(rect), ink);
        if (marker.marker_type == litehtml::list_style_type_disc) context.fill(UIBezierPath::bezierPathWithOvalInRect(rect), ink);
        if (marker.marker_type == litehtml::list_style_type_square) context.fill(rect, ink);
    }

    void load_image(const char* source, const char* base, bool) override { (void)picture(source, base); }

    void get_image_size(const char* source, const char* base, litehtml::size& size) override {
        CGSize is;
        if (const WebNode* control = controlNamed(source))
            is = sizeOfControl(*control);
        else if (const auto shown = picture(source, base))
            is = shown->size();
        size.width = int(std::ceil(is.width));
        size.height = int(std::ceil(is.height));
    }

    void draw_background(litehtml::uint_ptr sheet, const litehtml::background_paint& paint) override {
        auto& context = *reinterpret_cast<CGContext*>(sheet);
        const CGRect clip = rectFrom(paint.clip_box);
        if (!addDrawing(clip)) return;
        if (paint.color.alpha)
            context.fill(roundedPath(rectFrom(paint.border_box).intersection(clip), paint.border_radius), colorFrom(paint.color));
        const auto shown = paint.image.empty() ? nullptr : picture(paint.image.c_str(), paint.baseurl.c_str());
        const CGSize tile{double(paint.image_size.width), double(paint.image_size.height)};
        if (!shown || tile.width < 1 || tile.height < 1) return;
        context.saveState();
        context.clip(roundedPath(clip, paint.border_radius));
        const bool alongX = paint.repeat == litehtml::background_repeat_repeat || paint.repeat == litehtml::background_repeat_repeat_x;
        const bool alongY = paint.repeat == litehtml::background_repeat_repeat || paint.repeat == litehtml::background_repeat_repeat_y;
        // A tile of a point would be drawn a million times.
        constexpr double mostTiles = 4096;
        const double left = alongX ? paint.position_x - std::ceil((paint.position_x - clip.x) / tile.width) * tile.width : paint.position_x;
        const double top =
            alongY ? paint.position_y - std::ceil((paint.position_y - clip.y) / tile.height) * tile.height : paint.position_y;
        const double columns = alongX ? std::ceil((clip.maxX() - left) / tile.width) : 1;
        const double rows = alongY ? std::ceil((clip.maxY() - top) / tile.height) : 1;
        if (columns * rows <= mostTiles)
            for (int row = 0; row < int(rows); ++row)
                for (int column = 0; column < int(columns); ++column) {
                    counter_.add(shown->bitmap()->pixels.size() / pixelsInStep);
                    context.drawImage(*shown, CGRect({left + column * tile.width, top + row * tile.height}, tile));
                }
        context.restoreState();
    }

    void draw_borders(litehtml::uint_ptr sheet, const litehtml::borders& borders, const litehtml::position& place, bool) override {
        auto& context = *reinterpret_cast<CGContext*>(sheet);
        const CGRect box = rectFrom(place);
        if (!addDrawing(box)) return;
        const auto shows = [](const litehtml::border& side) { return side.width > 0 && side.style > litehtml::border_style_hidden; };
        const auto &left = borders.left, &right = borders.right, &top = borders.top, &bottom = borders.bottom;
        if (borders.radius.top_left_x > 0 && shows(left) && left.width == top.width && left.width == right.width &&
            left.width == bottom.width) {
            const double half = left.width / 2.0;
            context.stroke(roundedPath(box.insetBy({half, half, half, half}), borders.radius), colorFrom(left.color), left.width);
            return;
        }
        if (shows(top)) context.fill(CGRect(box.x, box.y, box.width, top.width), colorFrom(top.color));
        if (shows(bottom)) context.fill(CGRect(box.x, box.maxY() - bottom.width, box.width, bottom.width), colorFrom(bottom.color));
        if (shows(left)) context.fill(CGRect(box.x, box.y, left.width, box.height), colorFrom(left.color));
        if (shows(right)) context.fill(CGRect(box.maxX() - right.width, box.y, right.width, box.height), colorFrom(right.color));
    }

    void set_clip(const litehtml::position& place, const litehtml::border_radiuses& radius, bool validX, bool validY) override {
        CGRect rect = rectFrom(place);
        if (!validX) rect.x = 0, rect.width = size_.width;
        if (!validY) rect.y = 0, rect.height = size_.height;
        sheet_->saveState();
        sheet_->clip(roundedPath(rect, radius));
        ++clips_;
    }
    void del_clip() override {
        if (clips_ > 0) sheet_->restoreState(), --clips_;
    }
    void set_caption(const char*) override {}
    void set_base_url(const char*) override {}
    void link(const std::shared_ptr<litehtml::document>&, const litehtml::element::ptr&) override {}
    void on_anchor_click(const char*, const litehtml::element::ptr&) override {}
    void set_cursor(const char*) override {}

    void transform_text(std::string& text, litehtml::text_transform how) override {
        if (how == litehtml::text_transform_uppercase) text = uppercase(text);
        if (how == litehtml::text_transform_lowercase) text = lowercase(text);
        if (how != litehtml::text_transform_capitalize || text.empty()) return;
        const NSRange first = composedCharacterAt(text, 0);
        text = uppercase(text.substr(0, first.length)) + text.substr(first.length);
    }

    void import_css(std::string& text, const std::string& url, std::string& base) override {
        constexpr int mostSheets = 30;  // they can ask for each other
        const NSURL from = urlOf(url.c_str(), base.c_str());
        const bool isWanted = resources_ && ++sheets_ <= mostSheets;
        const std::string* sheet = isWanted ? resources_->styleSheet(from) : nullptr;
        if (isWanted && !sheet) missingSheets_.push_back(from);
        text = sheet ? sheetForEngine(counter_.room.takeSheet(*sheet)) : "";
        base = from.absoluteString();
    }

    std::string resolve_color(const std::string& color) const override { return colorForEngine(color); }

    void get_client_rect(litehtml::position& client) const override { client = {0, 0, int(view_.width), int(view_.height)}; }
    void get_language(std::string& language, std::string& culture) const override { language = "en", culture = ""; }

    void get_media_features(litehtml::media_features& media) const override {
        counter_.isOn = true;  // from here on nothing is lost by an exception
        media.type = litehtml::media_type_screen;
        media.width = media.device_width = int(view_.width);
        media.height = media.device_height = int(view_.height);
        media.color = 8;
        media.monochrome = media.color_index = 0;
        media.resolution = 96;
    }

    std::shared_ptr<litehtml::element> create_element(const char* name, const litehtml::string_map& attributes,
                                                      const std::shared_ptr<litehtml::document>& document) override {
        const auto id = attributes.find(idAttribute);
        WebNode* node = id == attributes.end() ? nullptr : page->node(uint32_t(integerFromText(id->second)));
        auto element = makeElement(name, node, document);
        if (node) elements_[node->id] = element;
        return element;
    }

private:
    struct Spot {
        uint32_t node;
        Place::Kind kind;
        float top, bottom;
    };
    enum HoldsText : uint8_t { Unknown, Yes, No };

    /// False when none of it shows.
    bool addDrawing(const CGRect& rect, size_t letters = 1) {
        const CGRect shown = rect.intersection(part_);
        if (shown.isEmpty()) return false;
        counter_.add(letters * stepsOfLetter + size_t(shown.width * shown.height) / pointsInStep);
        return true;
    }
    CGRect mirrored(const litehtml::position& place) const {
        CGRect rect = rectFrom(place);
        if (counter_.mirror) rect.x = *counter_.mirror - rect.maxX();
        return rect;
    }
    std::shared_ptr<litehtml::element> makeElement(const std::string& tag, const WebNode* node,
                                                   const std::shared_ptr<litehtml::document>& document) {
        if (node && isWebControl(*node)) return std::make_shared<ControlElement>(document, controlPicture + std::to_string(node->id));
        const auto counted = [&]<class T>(T*) { return std::make_shared<Counted<T>>(document, counter_); };
        if (tag == "html") return std::make_shared<RootElement>(document, counter_);
        if (tag == "a") return counted((litehtml::el_anchor*)nullptr);
        if (tag == "br") return std::make_shared<litehtml::el_break>(document);
        if (tag == "img" && node && isLost(*node)) return makeWords(wordsFor(*node), document);
        if (tag == "img") return std::make_shared<Colored<litehtml::el_image>>(document);
        if (tag == "style") return std::make_shared<litehtml::el_style>(document);
        if (tag == "link") return std::make_shared<litehtml::el_link>(document);
        if (tag == "p") return counted((litehtml::el_para*)nullptr);
        if (tag == "div") return counted((litehtml::el_div*)nullptr);
        if (tag == "table") return counted((litehtml::el_table*)nullptr);
        if (tag == "td" || tag == "th") return counted((litehtml::el_td*)nullptr);
        if (tag == "tr") return counted((litehtml::el_tr*)nullptr);
        if (tag == "font") return counted((litehtml::el_font*)nullptr);
        if (tag == "body") return counted((litehtml::el_body*)nullptr);
        return counted((litehtml::html_tag*)nullptr);
    }

    bool isLost(const WebNode& picture) {
        const std::string source = trim(picture.attributeOr("src"));
        const NSURL url = source.empty() ? NSURL() : urlOf(source.c_str(), nullptr);
        if (!url || (resources_ && resources_->isPictureLost(url))) return true;
        if (!wordsFor(picture).empty()) awaitedWithWords_.push_back(url);
        return false;
    }

    std::shared_ptr<litehtml::element> makeWords(const std::string& words, const std::shared_ptr<litehtml::document>& document) {
        auto element = std::make_shared<Counted<litehtml::html_tag>>(document, counter_);
        split_text(
            words.c_str(), [&](const char* word) { element->appendChild(std::make_shared<litehtml::el_text>(word, document)); },
            [&](const char* space) { element->appendChild(std::make_shared<litehtml::el_space>(space, document)); });
        return element;
    }

    /// The page as it stands, with marks by which its elements are known again, and without what never shows.
    std::string htmlForEngine() {
        std::string html = "<!DOCTYPE html>";
        writeForEngine(page->root(), html);
        return html;
    }

    static std::string attributeForEngine(const std::string& name, const std::string& value) {
        if (name == "class") return classesForEngine(value);
        return name == "media" ? mediaForEngine(value) : name == "style" ? styleForEngine(value) : value;
    }

    void writeForEngine(const WebNode& node, std::string& html, int64_t numberInList = 0) {
        static const std::set<std::string, std::less<>> neverShows{
            "script", "template", "iframe", "frame", "frameset", "object",  "embed",    "applet",   "audio", "video", "canvas",
            "svg",    "math",     "source", "track", "param",    "noembed", "noframes", "datalist", "map",   "area"};
        if (node.isText()) {
            if (!node.parent || node.parent->tag != "style") {
                html += htmlEscaped(node.text);
                return;
            }
            const std::string sheet = sheetForEngine(counter_.room.takeSheet(replaceAll(node.text, "</", "")));
            const std::string* media = node.parent->attribute("media");
            html += media ? "@media " + mediaForEngine(replaceAll(*media, "</", "")) + "{" + sheet + "}" : sheet;
            return;
        }
        const bool isDrawingWithWords = node.tag == "svg" && !wordsFor(node).empty();
        const bool isSwitchedOff = node.tag == "link" && node.attribute("disabled");  // a sheet for another taste
        if ((neverShows.contains(node.tag) && !isDrawingWithWords) || isSwitchedOff) return;
        html += "<" + (isDrawingWithWords ? "img" : node.tag) + " " + idAttribute + "=\"" + std::to_string(node.id) + "\"";
        for (const auto& [name, value] : node.attributes)
            if (name == "colspan" || name == "rowspan")
                html += " " + name + "=\"" + std::to_string(std::clamp<int64_t>(integerFromText(value), 1, 1000)) + "\"";
            else if (name != idAttribute && !name.starts_with("on"))
                html += " " + name + "=\"" + htmlEscaped(attributeForEngine(name, value)) + "\"";
        if (node.tag == "li") html += " list_index=\"" + std::to_string(numberInList) + "\"";
        html += ">";
        if (isVoidElement(node.tag) || isDrawingWithWords) return;
        int64_t number = integerFromText(node.attributeOr("start", "1")) - 1;
        for (const WebNode* child : isWebControl(node) ? std::vector<WebNode*>() : node.children) {
            if (child->tag == "li") number = child->attribute("value") ? integerFromText(*child->attribute("value")) : number + 1;
            writeForEngine(*child, html, number);
        }
        html += "</" + node.tag + ">";
    }

    WebNode* nodeOf(const litehtml::element& element) const {
        const char* id = element.get_attr(idAttribute);
        return id ? page->node(uint32_t(integerFromText(id))) : nullptr;
    }

    static bool isHidden(const litehtml::element& element) {
        if (!element.is_visible()) return true;
        for (auto above = element.parent(); above; above = above->parent())
            if (above->get_display() == litehtml::display_none) return true;
        return false;
    }

    static Reach findReach(litehtml::element& element, int left, int top) {
        const litehtml::position& place = element.get_position();
        left += place.x, top += place.y;
        Reach reach{top - element.padding_top() - element.border_top(),
                    top + place.height + element.padding_bottom() + element.border_bottom(),
                    left + place.width + element.padding_right() + element.border_right()};
        auto* holder = dynamic_cast<Holder*>(&element);
        if (holder) holder->shrink();
        if (element.get_children_count() == 0) return reach;
        const bool isClipped = element.get_overflow() != litehtml::overflow_visible;
        int right = reach.right;
        for (size_t i = 0; i < element.get_children_count(); ++i) {
            litehtml::element& child = *element.get_child(int(i));
            if (!child.is_visible()) continue;
            const Reach inside = findReach(child, left, top);
            if (isClipped) continue;
            reach.top = std::min(reach.top, inside.top);
            reach.bottom = std::max(reach.bottom, inside.bottom);
            right = std::max(right, inside.right);
        }
        if (holder && holder->isOpened) element.get_position().width += right - reach.right;  // so that its colour lies behind all of it
        reach.right = right;
        if (holder) holder->reach = reach;
        return reach;
    }

    /// All that may need a view once it comes into sight.
    void findSpots() {
        holdText_.assign(nodesThen_, Unknown);
        WebDocument::visit(page->root(), [&](const WebNode& node) {
            const bool isText = !node.isText() && holdsText(node) && !isWebControl(node);
            const auto& element = elements_[node.id];
            if (!element || isHidden(*element)) return true;
            const bool isLink = node.tag == "a" && node.attribute("href");
            if (!isWebControl(node) && !isLink && node.tag != "label" && !isText) return true;
            const auto kind = isWebControl(node) ? Place::Control : isLink ? Place::Link : node.tag == "label" ? Place::Label : Place::Text;
            CGRect around;
            for (const CGRect& rect : placesOf(*element)) around = around.isEmpty() ? rect : around.unionWith(rect);
            if (!around.isEmpty()) spots_.push_back({node.id, kind, float(around.y), float(around.maxY())});
            return true;
        });
    }

    Place placeFrom(const Spot& spot, size_t& letters) const {
        WebNode& node = *page->node(spot.node);
        litehtml::element& element = *elements_[spot.node];
        Place place{spot.kind, &node, placesOf(element)};
        std::erase_if(place.rects, [](const CGRect& rect) { return rect.isEmpty(); });
        if (place.kind == Place::Text) {
            for (const CGRect& rect : place.rects) place.rects[0] = place.rects[0].unionWith(rect);
            place.rects.resize(1);
        }
        place.textColor = colorFrom(element.get_color("color", true, litehtml::web_color(0, 0, 0)));
        place.fontSize = element.get_font_size();
        if (node.tag == "img")
            place.text = node.attributeOr("alt");
        else if (place.kind != Place::Control)
            gatherText(node, place.kind, letters, place.text);
        return place;
    }

    bool holdsText(const WebNode& node) {
        static const std::set<std::string, std::less<>> inSentences{"a", "b",     "i",   "em",   "strong", "span", "font",
                                                                    "u", "small", "big", "code", "sup",    "sub",  "label"};
        if (holdText_[node.id] != Unknown) return holdText_[node.id] == Yes;
        const bool isPart = inSentences.contains(node.tag) && node.parent && holdsText(*node.parent);
        const bool holds = node.tag == "img"
                               ? !node.attributeOr("alt").empty()
                               : !isPart && std::any_of(node.children.begin(), node.children.end(), [](const WebNode* child) {
                                     return child->isText() && child->text.find_first_not_of(" \t\r\n\f") != std::string::npos;
                                 });
        holdText_[node.id] = holds ? Yes : No;
        return holds;
    }

    void gatherText(const WebNode& node, Place::Kind kind, size_t& letters, std::string& text) const {
        const std::string words = node.tag == "img" || node.tag == "svg" ? wordsFor(node) : node.tag == "br" ? " " : "";
        const std::string_view own = std::string_view(node.isText() ? node.text : words).substr(0, letters);
        text += own;
        letters -= own.size();
        if (node.tag == "svg") return;
        for (const WebNode* child : node.children) {
            const bool isPlaceOfItsOwn =
                kind == Place::Text ? child->id < nodesThen_ && holdText_[child->id] == Yes : child->tag == "label";
            if (!isPlaceOfItsOwn && letters > 0) gatherText(*child, kind, letters, text);
        }
    }

    static std::vector<CGRect> placesOf(litehtml::element& element) {
        const auto display = element.get_display();
        if (display != litehtml::display_inline || element.is_replaced()) {
            litehtml::position place = element.get_placement();
            place += element.get_paddings();
            return {rectFrom(place)};
        }
        litehtml::position::vector boxes;
        element.get_inline_boxes(boxes);
        std::vector<CGRect> places;
        litehtml::position origin;
        if (const auto parent = element.parent()) origin = parent->get_placement();
        for (const auto& box : boxes) places.push_back(rectFrom({box.x + origin.x, box.y + origin.y, box.width, box.height}));
        return places;
    }

    static UIFont fontNamed(const std::string& names, unsigned traits, double points) {
        for (const std::string& name : split(names, ","))
            if (const auto font = UIFont::fontWithFamily(trim(name, " \t\r\n\"'"), traits, points)) return *font;
        if (lowercaseAscii(names).find("mono") != names.npos)
            if (const auto font = UIFont::fontWithFamily("DejaVu Sans Mono", traits, points)) return *font;
        if (traits == (UIFontDescriptorTraitBold | UIFontDescriptorTraitItalic))
            if (const auto font = UIFont::fontWithFamily(Typesetter::systemFamily, traits, points)) return *font;
        if (traits & UIFontDescriptorTraitBold) return UIFont::boldSystemFontOfSize(points);
        return traits ? UIFont::italicSystemFontOfSize(points) : UIFont::systemFontOfSize(points);
    }

    static UIBezierPath roundedPath(const CGRect& rect, const litehtml::border_radiuses& radius) {
        const double round = std::min({double(radius.top_left_x), rect.width / 2, rect.height / 2});
        return round > 0 ? UIBezierPath::bezierPathWithRoundedRect(rect, round) : UIBezierPath::bezierPathWithRect(rect);
    }

    NSURL urlOf(const char* reference, const char* base) const {
        const NSURL from = base && *base ? base_.resolve(base) : base_;
        return (from ? from : base_).resolve(reference ? reference : "");
    }

    std::shared_ptr<UIImage> picture(const char* source, const char* base) {
        const NSURL url = source && *source && !controlNamed(source) ? urlOf(source, base) : NSURL();
        if (!url) return nullptr;
        if (resources_) pictures_[url.absoluteString()] = resources_->picture(url);
        return pictures_[url.absoluteString()];
    }

    const WebNode* controlNamed(std::string_view source) const {
        const std::string_view prefix = controlPicture;
        return source.starts_with(prefix) ? page->node(uint32_t(integerFromText(source.substr(prefix.size())))) : nullptr;
    }

    CGSize sizeOfControl(const WebNode& node) const {
        const std::string type = lowercaseAscii(node.attributeOr("type"));
        const auto widthOf = [](const std::string& text) {
            return Typesetter::current().width(text, UIFont::systemFontOfSize(standardPageFontSize));
        };
        const double most = std::max(view_.width - 32, 40.0);
        if (node.tag == "textarea")
            return {std::min(300.0, most), 20 * std::clamp(double(integerFromText(node.attributeOr("rows", "3"))), 2.0, 20.0)};
        if (node.tag == "select") {
            double widest = 40;
            WebDocument::visit(const_cast<WebNode&>(node), [&](WebNode& option) {
                if (option.tag == "option") widest = std::max(widest, widthOf(withoutExtraSpace(option.textContent())));
                return true;
            });
            return {std::min(widest + 2 * buttonPadding + 16, most), fieldHeight};
        }
        if (type == "checkbox" || type == "radio") return {checkSide, checkSide};
        const bool isButton =
            node.tag == "button" || type == "submit" || type == "reset" || type == "button" || type == "image" || type == "file";
        if (isButton) return {std::min(widthOf(titleOfWebButton(node)) + 2 * buttonPadding, most), fieldHeight};
        const double letters = std::clamp(double(integerFromText(node.attributeOr("size", "22"))), 1.0, 100.0);
        return {std::min(letters * 9 + 16, most), fieldHeight};
    }

    NSURL base_;
    const CGSize view_;
    const size_t nodesThen_ = page->size();
    WebResources* resources_;  // while it lays out
    mutable WorkCounter counter_;
    int sheets_ = 0;
    std::vector<NSURL> missingSheets_, awaitedWithWords_;  // the latter pictures
    CGContext* sheet_ = nullptr;                           // while it draws
    CGRect part_;                                          // that it draws
    int clips_ = 0;
    CGSize size_;
    litehtml::context styles_;
    std::vector<std::unique_ptr<PageFont>> fonts_;
    std::map<std::string, std::shared_ptr<UIImage>> pictures_;
    std::vector<std::shared_ptr<litehtml::element>> elements_{nodesThen_};  // by node
    std::vector<Spot> spots_;                                               // in the order of the page
    std::vector<HoldsText> holdText_;                                       // by node
    std::shared_ptr<litehtml::document> document_;
};

/// Each block begins a line, and cells stand apart.
void gatherPlainText(const WebNode& node, size_t most, bool keepsSpaces, std::string& text) {
    static const std::set<std::string, std::less<>> inLines{
        "a", "abbr", "b",    "big",   "cite", "code",   "del",    "dfn", "em",  "font", "i",  "img", "ins", "kbd", "label", "mark",
        "q", "s",    "samp", "small", "span", "strike", "strong", "sub", "sup", "time", "tt", "u",   "var", "wbr", "td",    "th"};
    static const std::set<std::string, std::less<>> withoutText{"head", "style", "script", "template", "svg", "math", "datalist"};
    if (text.size() >= most || withoutText.contains(node.tag)) return;
    for (const char letter : node.text) {
        const bool isBlank = uint8_t(letter) <= ' ', wasBlank = text.empty() || uint8_t(text.back()) <= ' ';
        if (keepsSpaces || !isBlank)
            text += letter;
        else if (!wasBlank)
            text += ' ';
    }
    const auto beginLine = [&] {
        if (!node.isText() && !inLines.contains(node.tag) && !text.empty() && text.back() != '\n') text += '\n';
    };
    if (node.tag == "br") text += '\n';
    beginLine();
    for (const WebNode* child : node.children) gatherPlainText(*child, most, keepsSpaces || node.tag == "pre", text);
    if (node.tag == "td" || node.tag == "th") text += "    ";
    beginLine();
}

}  // namespace

std::shared_ptr<WebLayout> WebLayout::makePlain(WebDocument& document, const NSURL& url, CGSize view, WebResources& resources) {
    constexpr size_t mostShown = 100'000;
    std::string text;
    gatherPlainText(*document.body(), mostShown, false, text);
    const std::string begin(text.size() >= mostShown ? WebDocument::beginningOnly : "");
    const std::string html = begin + "<pre style=\"white-space: pre-wrap\">" + htmlEscaped(text.substr(0, mostShown)) + "</pre>";
    return make(std::make_shared<WebDocument>(html), url, view, resources);
}

void WebLayout::letGo(std::shared_ptr<WebLayout> layout) {
    if (!layout) return;
    Process::current().background->async([layout = std::move(layout)]() mutable {
        const bool isLong = layout->took > longLayout;
        layout = nullptr;
        if (isLong) malloc_trim(0);
    });
}

static CGRect frameOf(const WebNode& node, const WebLayout& layout) {
    CGRect frame;
    for (const CGRect& rect : layout.placesOf(node)) frame = frame.isEmpty() ? rect : frame.unionWith(rect);
    return frame;
}

WebLayout::Mark WebLayout::markAt(CGPoint point) const {
    constexpr double screen = 500, line = 40;
    Mark mark{page->root().id, point.x, point.y, size().height};
    if (point.y <= 0) return mark;  // whatever comes, the page begins there
    bool isFirst = true;
    for (const Place& place : placesIn({0, point.y, size().width, screen})) {
        const CGRect frame = frameOf(*place.node, *this);
        const bool isAtPoint = frame.y < point.y + line;  // the last such text lies in all others
        if (std::exchange(isFirst, false) || isAtPoint) mark = {place.node->id, point.x, point.y - frame.y, frame.height};
    }
    return mark;
}

CGPoint WebLayout::placeOf(const Mark& mark) const {
    const WebNode* node = page->node(mark.node);
    CGRect frame;
    for (; node && frame.isEmpty(); node = node->parent) frame = frameOf(*node, *this);
    const double growth = mark.above > 0 && mark.height > 0 ? frame.height / mark.height : 1;
    return {mark.x, frame.y + mark.above * growth};
}

std::shared_ptr<WebLayout> WebLayout::make(const std::shared_ptr<WebDocument>& document, const NSURL& url, CGSize view,
                                           WebResources& resources) {
    const Duration begin = Process::current().engine.now();
    auto layout = std::make_shared<PageLayout>(document, url, view, resources);
    try {
        layout->layOut();
    } catch (const TooMuchWork&) { return nullptr; }
    layout->took = Process::current().engine.now() - begin;
    if (layout->took > longLayout) malloc_trim(0);  // each word had a text of its own
    return layout;
}

}  // namespace dulm
