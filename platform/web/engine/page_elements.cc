#include "platform/web/engine/page_elements.h"

// The others lean on the first.
// clang-format off
#include <litehtml/litehtml.h>
#include <litehtml/el_anchor.h>
#include <litehtml/el_before_after.h>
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
// clang-format on

#include <algorithm>

#include "platform/base/text.h"
#include "platform/web/engine/element_style.h"
#include "platform/web/engine/one_column.h"
#include "platform/web/engine/page_colors.h"
#include "platform/web/engine/reading_order.h"

namespace dulm {

namespace {

constexpr int leastWidth = 60;  // to read or write anything in
constexpr int wholeRow = 1'000'000;

litehtml::position united(const litehtml::position& a, const litehtml::position& b) {
    const int left = std::min(a.left(), b.left()), top = std::min(a.top(), b.top());
    return {left, top, std::max(a.right(), b.right()) - left, std::max(a.bottom(), b.bottom()) - top};
}

/// Words of one line, at their places. A text of the engine takes a quarter of a kilobyte, whether it holds them all or a single space.
class WordsInLine : public litehtml::el_text {
public:
    explicit WordsInLine(const el_text& first) : el_text("", first.get_document()) {
        parent(first.parent());
        m_box = first.*(&WordsInLine::m_box);
        m_pos = first.*(&WordsInLine::m_pos);
    }
    /// Null for what doesn't run along with a text.
    static const litehtml::box* lineOf(const litehtml::element& part) { return part.*(&WordsInLine::m_box); }
    void add(const el_text& text) {
        const litehtml::position& place = text.*(&WordsInLine::m_pos);
        m_pos = united(m_pos, place);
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

struct Line {
    const litehtml::box* box;
    litehtml::position place;
};

/// Where an element that runs along with a text has its parts, wherever in it these stand.
std::vector<Line> linesOf(const litehtml::element& element) {
    std::vector<Line> lines;
    for (size_t i = 0; i < element.get_children_count(); ++i) {
        const auto part = element.get_child(int(i));
        if (part->skip()) continue;
        std::vector<Line> its;
        if (const litehtml::box* box = WordsInLine::lineOf(*part)) {
            its = {{box, part->get_position()}};
            its[0].place += part->get_paddings();
            its[0].place += part->get_borders();
        } else if (part->get_display() == litehtml::display_inline) {
            its = linesOf(*part);
        }
        for (const Line& line : its) {
            if (line.place.height == 0) continue;  // such as a lost picture: it stands at the foot of its line
            if (!lines.empty() && lines.back().box == line.box)
                lines.back().place = united(lines.back().place, line.place);
            else
                lines.push_back(line);
        }
    }
    if (lines.empty()) return lines;
    litehtml::margins around = element.get_paddings();
    const litehtml::margins borders = element.get_borders();
    around.left += borders.left, around.right += borders.right;
    lines.front().place.x -= around.left, lines.front().place.width += around.left;
    lines.back().place.width += around.right;
    around.left = around.right = 0;
    around.top += borders.top, around.bottom += borders.bottom;
    for (Line& line : lines) line.place += around;
    return lines;
}

/// Any element, in the colours of its sheets.
template <class Base>
class Colored : public Base {
public:
    using Base::Base;
    void parse_styles(bool again) override {
        Base::parse_styles(again);
        const bool isLost = this->is_replaced() && this->m_display == litehtml::display_inline;  // the engine places none of these
        if (isLost) this->m_display = litehtml::display_inline_block;
        readColors(styleOf(*this));
        for (const auto& part : this->m_children)  // what the engine itself makes of "::before" and "::after"
            if (auto* added = dynamic_cast<litehtml::el_before_after_base*>(part.get())) readColors(styleOf(*added));
    }

protected:
    static ElementStyle styleOf(litehtml::html_tag& tag) {
        return {.element = tag,
                .sheet = tag.*(&Colored::m_style),
                .display = tag.*(&Colored::m_display),
                .position = tag.*(&Colored::m_el_position),
                .overflow = tag.*(&Colored::m_overflow),
                .width = tag.*(&Colored::m_css_width),
                .height = tag.*(&Colored::m_css_height),
                .minWidth = tag.*(&Colored::m_css_min_width),
                .minHeight = tag.*(&Colored::m_css_min_height),
                .maxWidth = tag.*(&Colored::m_css_max_width),
                .maxHeight = tag.*(&Colored::m_css_max_height),
                .offsets = tag.*(&Colored::m_css_offsets),
                .margins = tag.*(&Colored::m_css_margins),
                .padding = tag.*(&Colored::m_css_padding),
                .background = (tag.*(&Colored::m_bg)).m_color};
    }
};

/// How far an element reaches with all that stands out of it, on the page.
struct Reach {
    int top = std::numeric_limits<int>::min(), bottom = std::numeric_limits<int>::max(), right = 0;
    bool holdsOpened = false;  // something that would have scrolled by itself
};

/// What all kinds of elements that hold others have in common here.
class Holder {
public:
    virtual ~Holder() = default;
    virtual void shrink() = 0;  // once all has its place
    Reach reach;
    bool isOpened = false;  // it would have cut what it holds, or let it scroll
};

template <class Base>
class HolderOf : public Colored<Base>, public Holder {
public:
    HolderOf(const std::shared_ptr<litehtml::document>& document, PageWork& work) : Colored<Base>(document), work_(work) {}
    using Base::select;
    int select(const litehtml::css_selector& selector, bool withPseudo) override {
        work_.add(2);
        return Base::select(selector, withPseudo);
    }
    void parse_styles(bool again) override {
        Colored<Base>::parse_styles(again);
        holdsFloats_ = Base::is_floats_holder();
        isOpened = layInOneColumn(this->styleOf(*this));
        if (this->m_display == litehtml::display_table_row_group) colorRows();
    }
    bool is_floats_holder() const override { return holdsFloats_ || Base::is_floats_holder(); }
    /// What begins an element stands no lower than its own margin, however many begin there. The engine would add that up, or forget it.
    void calc_outlines(int width) override {
        Base::calc_outlines(width);
        // The engine looks for room beside what floats, by a width that this has only once it is there.
        if (this->m_css_width.is_predefined() && is_floats_holder())
            this->m_pos.width = this->get_style_property("width", false, "") == std::string_view("100%") ? wholeRow : leastWidth;
        if (!this->collapse_top_margin()) return;
        litehtml::element* first = beginningOf(*this);
        if (!first || first->is_inline_box()) return;
        first->calc_outlines(width);
        this->m_margins.top = std::max(this->m_margins.top, first->margin_top());
    }
    /// For a whole row, the engine would look only below all that floats, also what floats further down.
    int find_next_line_top(int top, int width, int right) override {
        if (width < wholeRow / 2) return Base::find_next_line_top(top, width, right);
        int from = 0, to = right;
        this->get_line_left_right(top, right, from, to);
        return to - from >= right ? top : Base::find_next_line_top(top, right, right);
    }
    int render(int x, int y, int width, bool secondPass) override {
        work_.add(20 + this->m_children.size());
        for (const auto& part : this->m_children)  // the engine places these before it knows their margins
            if (part->get_display() == litehtml::display_list_item) part->calc_outlines(width);
        isInReadingOrder_ = false;
        const int widest = Base::render(x, y, width, secondPass);  // which may call this again, for a narrower place
        if (work_.hasRightToLeft && !std::exchange(isInReadingOrder_, true))
            for (const auto& box : this->m_boxes)
                if (box->get_type() == litehtml::box_line) putInReadingOrder(*box, beginsRight(*this));
        return widest;
    }
    void get_inline_boxes(litehtml::position::vector& boxes) override {
        if (this->m_display != litehtml::display_inline) return Base::get_inline_boxes(boxes);
        for (const Line& line : linesOf(*this)) boxes.push_back(line.place);
    }
    void shrink() override {
        litehtml::elements_vector children;
        WordsInLine* line = nullptr;
        for (const auto& child : this->m_children) {
            const auto* text = dynamic_cast<const litehtml::el_text*>(child.get());
            if (text && text->skip()) continue;
            if (!text || !line || WordsInLine::lineOf(*line) != WordsInLine::lineOf(*text)) {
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
        const char* known = this->m_style.get_property("color");  // the texts in it ask for that
        const std::string color = known ? known : "";
        this->m_style.clear();
        if (known) this->m_style.add_property("color", color.c_str(), nullptr, false, this);
        litehtml::used_selector::vector().swap(this->m_used_styles);
    }
    /// Children are drawn by the next call, and list markers by this one: the engine sets them on the left.
    void draw(litehtml::uint_ptr sheet, int x, int y, const litehtml::position* clip) override {
        if (!isIn(*clip)) return;
        const auto& place = this->m_pos;
        const bool isItem = this->m_display == litehtml::display_list_item;
        if (isItem && beginsRight(*this)) work_.mirror = 2 * (x + place.x) + place.width;
        Base::draw(sheet, x, y, clip);
        work_.mirror.reset();
    }
    void draw_children(litehtml::uint_ptr sheet, int x, int y, const litehtml::position* clip, litehtml::draw_flag flag, int z) override {
        if (!isIn(*clip)) return;
        work_.add(1 + this->m_children.size());
        Base::draw_children(sheet, x, y, clip, flag, z);
    }

private:
    /// The first text, picture or block in it.
    litehtml::element* beginningOf(const litehtml::element& around) {
        for (size_t i = 0; i < around.get_children_count(); ++i) {
            const auto part = around.get_child(int(i));
            work_.add(1);
            if (part->is_white_space() || !part->in_normal_flow() || part->get_float() != litehtml::float_none) continue;
            if (part->get_display() != litehtml::display_inline) return part.get();
            if (auto* inside = beginningOf(*part)) return inside;
        }
        return nullptr;
    }

    /// The engine draws nothing behind the head, the body or the foot of a table.
    void colorRows() {
        for (const auto& part : this->m_children)
            if (auto* row = dynamic_cast<litehtml::html_tag*>(part.get()))
                if (auto& own = this->styleOf(*row).background; own.alpha == 0) own = this->m_bg.m_color;
    }

    /// What is out of sight isn't gone through to be drawn.
    bool isIn(const litehtml::position& sight) const { return reach.top <= sight.bottom() && reach.bottom >= sight.top(); }

    PageWork& work_;
    bool holdsFloats_ = false, isInReadingOrder_ = false;
};

/// To the engine it is a picture.
class ControlElement : public Colored<litehtml::el_image> {
public:
    ControlElement(const std::shared_ptr<litehtml::document>& document, CGSize size, bool isWhole)
        : Colored(document), size_(size), isWhole_(isWhole) {}
    void parse_attributes() override {
        set_attr("src", "");
        el_image::parse_attributes();
    }
    void parse_styles(bool again) override {
        const bool isCell = styleOf(*this).says("display", "table-cell");  // else it would float below the sign beside it
        if (isCell) m_style.add_property("float", "none", nullptr, true, this);
        Colored::parse_styles(again);
        const auto inPoints = [](double length) { return float(std::ceil(length)); };
        const bool wouldFillRow = m_css_width.val() <= 1 && isArranged(styleOf(*this));  // from next to nothing
        if (m_css_width.is_predefined() || wouldFillRow) m_css_width = inPoints(size_.width);
        if (m_css_height.is_predefined()) m_css_height = inPoints(size_.height);
    }
    /// With its padding, a field as wide as its form would stand out of it.
    int render(int x, int y, int width, bool secondPass) override {
        const int needed = el_image::render(x, y, width, secondPass);
        const int least = isWhole_ ? needed : std::min(leastWidth, needed * 3 / 4);
        const int room = width > 1 ? width : least;  // a table asks first with how little it would do
        const int spare = std::max(std::min(needed - room, m_pos.width), 0);
        m_pos.width -= spare;
        return needed - spare;
    }

private:
    const CGSize size_;
    const bool isWhole_;
};

Reach settle(litehtml::element& element, int left, int top) {
    litehtml::position& place = element.get_position();
    left += place.x, top += place.y;
    Reach reach{top - element.padding_top() - element.border_top(), top + place.height + element.padding_bottom() + element.border_bottom(),
                left + place.width + element.padding_right() + element.border_right()};
    auto* holder = dynamic_cast<Holder*>(&element);
    if (!holder) return reach;
    holder->shrink();
    reach.holdsOpened = holder->isOpened;
    const int right = reach.right;
    for (size_t i = 0; i < element.get_children_count(); ++i) {
        litehtml::element& child = *element.get_child(int(i));
        if (!child.is_visible()) continue;
        const Reach inside = settle(child, left, top);
        if (element.get_overflow() != litehtml::overflow_visible) continue;
        reach = {std::min(reach.top, inside.top), std::max(reach.bottom, inside.bottom), std::max(reach.right, inside.right),
                 reach.holdsOpened || inside.holdsOpened};
    }
    if (reach.holdsOpened) place.width += reach.right - right;  // so that its colour lies behind all of it
    return holder->reach = reach;
}

}  // namespace

std::shared_ptr<litehtml::element> makePageElement(const std::string& tag, const std::shared_ptr<litehtml::document>& document,
                                                   PageWork& work) {
    const auto holder = [&]<class T>(T*) { return std::make_shared<HolderOf<T>>(document, work); };
    if (tag == "a") return holder((litehtml::el_anchor*)nullptr);
    if (tag == "br") return std::make_shared<litehtml::el_break>(document);
    if (tag == "img") return std::make_shared<Colored<litehtml::el_image>>(document);
    if (tag == "style") return std::make_shared<litehtml::el_style>(document);
    if (tag == "link") return std::make_shared<litehtml::el_link>(document);
    if (tag == "p") return holder((litehtml::el_para*)nullptr);
    if (tag == "div") return holder((litehtml::el_div*)nullptr);
    if (tag == "table") return holder((litehtml::el_table*)nullptr);
    if (tag == "td" || tag == "th") return holder((litehtml::el_td*)nullptr);
    if (tag == "tr") return holder((litehtml::el_tr*)nullptr);
    if (tag == "font") return holder((litehtml::el_font*)nullptr);
    if (tag == "body") return holder((litehtml::el_body*)nullptr);
    return holder((litehtml::html_tag*)nullptr);
}

std::shared_ptr<litehtml::element> makePageWords(const std::string& words, const std::shared_ptr<litehtml::document>& document,
                                                 PageWork& work) {
    const auto element = std::make_shared<HolderOf<litehtml::html_tag>>(document, work);
    document->container()->split_text(
        words.c_str(), [&](const char* word) { element->appendChild(std::make_shared<litehtml::el_text>(word, document)); },
        [&](const char* space) { element->appendChild(std::make_shared<litehtml::el_space>(space, document)); });
    return element;
}

std::shared_ptr<litehtml::element> makePageControl(const std::shared_ptr<litehtml::document>& document, CGSize size, bool isWhole) {
    return std::make_shared<ControlElement>(document, size, isWhole);
}

void settlePage(litehtml::element& root) { settle(root, 0, 0); }

CGRect rectFrom(const litehtml::position& place) { return {double(place.x), double(place.y), double(place.width), double(place.height)}; }

std::vector<CGRect> placesOnPage(litehtml::element& element) {
    if (element.get_display() != litehtml::display_inline || element.is_replaced()) {
        litehtml::position place = element.get_placement();
        place += element.get_paddings();
        return {rectFrom(place)};
    }
    litehtml::position::vector boxes;
    element.get_inline_boxes(boxes);
    litehtml::position origin;
    if (const auto parent = element.parent()) origin = parent->get_placement();
    std::vector<CGRect> places;
    for (const auto& box : boxes) places.push_back(rectFrom({box.x + origin.x, box.y + origin.y, box.width, box.height}));
    return places;
}

}  // namespace dulm
