/*
 * Finds where the controls, links, labels and texts of a laid out page lie, and describes those in
 * a given part. Nodes and elements are matched by number, as elements_[node.id].
 * clearFieldsOfLabels has to run before find: it empties the slots of labels it moves, and find
 * makes spots_ of what is still shown, whose elements placeFrom relies on. placesIn and placeOf
 * then build places from the spots on request, with texts that gatherText collects by what
 * holdsText noted during find.
 */
#include "platform/web/engine/page_places.h"

#include <algorithm>
#include <set>

#include "platform/web/engine/form.h"
#include "platform/web/engine/page_elements.h"
#include "platform/web/engine/page_html.h"
#include "platform/web/engine/page_painter.h"

namespace dulm {

// A node numbered past the elements has no box of its own, so its nearest ancestor numbered within
// them answers for it.
std::vector<CGRect> PagePlaces::placesOf(const WebNode& node) const {
    if (node.id >= elements_.size() && node.parent) return placesOf(*node.parent);
    return node.id < elements_.size() && elements_[node.id] ? placesOnPage(*elements_[node.id]) : std::vector<CGRect>();
}

bool PagePlaces::isShown(const WebNode& node) const {
    const auto& element = elements_[node.id];
    if (!element || !element->is_visible()) return false;
    // A child keeps its own display value when an ancestor has none, so the ancestors must be
    // asked as well.
    for (auto above = element->parent(); above; above = above->parent())
        if (above->get_display() == litehtml::display_none) return false;
    return true;
}

/// Some lie in their field, and make way for what it says: by scripts, or rules that the engine doesn't know. An empty one says its label.
void PagePlaces::clearFieldsOfLabels(WebDocument& page) {
    // Gathered from the whole page before any pairing, since a label may stand before its field.
    // Of fields with the same id, the first counts.
    std::map<std::string, const WebNode*> fields;
    std::vector<const WebNode*> labels;
    WebDocument::visit(page.root(), [&](const WebNode& node) {
        const WebControl kind = kindOfControl(node);
        const bool isField = kind == WebControl::Line || kind == WebControl::List || kind == WebControl::Text;
        if (isField && node.attribute("id")) fields.emplace(*node.attribute("id"), &node);
        if (node.tag == "label" && node.attribute("for")) labels.push_back(&node);
        return true;
    });
    for (const WebNode* label : labels) {
        const auto found = fields.find(*label->attribute("for"));
        auto& element = elements_[label->id];
        const bool isPlaced = isShown(*label) && element->get_element_position() == litehtml::element_position_absolute;
        if (!isPlaced || found == fields.end() || !isShown(*found->second)) continue;
        const WebNode& field = *found->second;
        const auto places = placesOf(*label), around = placesOf(field);
        if (places.empty() || places[0].height <= 1 || !around[0].contains(places[0].center())) continue;
        const WebControl kind = kindOfControl(field);
        // The empty field now speaks for its label: placeFrom finds the words through this entry,
        // and the label itself is skipped, or they would appear twice.
        if (kind == WebControl::Line && valueOfField(field).empty()) {
            element->skip(true);
            labelsOfEmpty_[field.id] = label->id;
            continue;
        }
        const double text = kind == WebControl::Text ? around[0].y : around[0].center().y - PagePainter::standardFontSize / 2;
        // Lifts the label until its line ends where the field's text starts, and never lowers it:
        // at 100 with a line height of 20 and text from 102, it moves up by 120 - 102 = 18.
        element->get_position().y -= std::max(element->get_placement().y + element->line_height() - int(text), 0);
        element = nullptr;  // where it stands now, a tap may be for another field
    }
}

void PagePlaces::find(WebDocument& page) {
    holdText_.assign(elements_.size(), Unknown);
    WebDocument::visit(page.root(), [&](const WebNode& node) {
        const bool isText = !node.isText() && holdsText(node);
        const bool isLink = node.tag == "a" && node.attribute("href");
        const bool isPlace = isWebControl(node) || isLink || node.tag == "label" || isText;
        if (!isPlace || !isShown(node)) return true;
        // The order decides where several kinds apply: a link with words of its own is a Link, not
        // a Text.
        const auto kind = isWebControl(node) ? Place::Control : isLink ? Place::Link : node.tag == "label" ? Place::Label : Place::Text;
        CGRect around;
        // Starts from the first rect that isn't empty; joining with the zero rect would stretch
        // the spot to the page's corner.
        for (const CGRect& rect : placesOf(node)) around = around.isEmpty() ? rect : around.unionWith(rect);
        if (!around.isEmpty()) spots_.push_back({node.id, kind, float(around.y), float(around.maxY())});
        return true;
    });
}

std::vector<WebLayout::Place> PagePlaces::placesIn(const CGRect& part, WebDocument& page) const {
    constexpr size_t most = 2000, viewsOfControl = 10;  // which take as long: no page to be read holds as many in sight
    constexpr size_t mostLetters = 1'000'000;
    size_t views = 0, letters = mostLetters;
    std::vector<Place> all;
    for (const Spot& spot : spots_) {
        if (views >= most) break;
        if (spot.bottom <= part.y || spot.top >= part.maxY()) continue;
        Place place = placeFrom(spot, page, letters);
        std::erase_if(place.rects, [&](const CGRect& rect) { return rect.maxY() <= part.y || rect.y >= part.maxY(); });
        if (place.rects.empty()) continue;
        // The break above keeps views below most here, so the difference is at least 1: at 1999
        // views, a link of three lines keeps one.
        place.rects.resize(std::min(place.rects.size(), most - views));
        views += place.kind == Place::Control ? viewsOfControl : place.rects.size();
        all.push_back(std::move(place));
    }
    return all;
}

std::optional<WebLayout::Place> PagePlaces::placeOf(const WebNode& control, WebDocument& page) const {
    const auto spot = std::find_if(spots_.begin(), spots_.end(), [&](const Spot& one) { return one.node == control.id; });
    size_t letters = 0;
    return spot == spots_.end() ? std::nullopt : std::optional(placeFrom(*spot, page, letters));
}

WebLayout::Place PagePlaces::placeFrom(const Spot& spot, WebDocument& page, size_t& letters) const {
    WebNode& node = *page.node(spot.node);
    litehtml::element& element = *elements_[spot.node];
    Place place{spot.kind, &node, placesOnPage(element)};
    std::erase_if(place.rects, [](const CGRect& rect) { return rect.isEmpty(); });
    if (place.kind == Place::Text) {
        // A text is one place, however many rects it has. At least one is left here, or find would
        // have made no spot of it.
        for (const CGRect& rect : place.rects) place.rects[0] = place.rects[0].unionWith(rect);
        place.rects.resize(1);
    }
    const litehtml::web_color ink = element.get_color("color", true, litehtml::web_color(0, 0, 0));
    place.textColor = UIColor::colorWithRed(ink.red / 255.0, ink.green / 255.0, ink.blue / 255.0, ink.alpha / 255.0);
    place.fontSize = element.get_font_size();
    if (const auto hidden = labelsOfEmpty_.find(node.id); hidden != labelsOfEmpty_.end())
        place.text = page.node(hidden->second)->textContent();
    if (place.kind == Place::Link) place.text = nameOfLink(node);
    if (place.kind != Place::Control && place.text.empty()) gatherText(node, place.kind, letters, place.text);
    return place;
}

/// Whether a node is read as one text, with what runs along in it.
bool PagePlaces::holdsText(const WebNode& node) {
    static const std::set<std::string, std::less<>> inSentences{"a", "b",     "i",   "em",   "strong", "span", "font",
                                                                "u", "small", "big", "code", "sup",    "sub",  "label"};
    if (holdText_[node.id] != Unknown) return holdText_[node.id] == Yes;
    // Inline elements belong to the text around them: in a paragraph with words of its own, a b is
    // part of it, while in a div without any, the b holds its text itself.
    const bool isPart = inSentences.contains(node.tag) && node.parent && holdsText(*node.parent);
    const bool holds = node.tag == "img" ? !node.attributeOr("alt").empty()
                                         : !isPart && std::any_of(node.children.begin(), node.children.end(), [](const WebNode* child) {
                                               return child->isText() && child->text.find_first_not_of(" \t\r\n\f") != std::string::npos;
                                           });
    holdText_[node.id] = holds ? Yes : No;
    return holds;
}

void PagePlaces::gatherText(const WebNode& node, Place::Kind kind, size_t& letters, std::string& text) const {
    const std::string words = node.tag == "img" ? node.attributeOr("alt") : node.tag == "br" ? " " : "";
    // The allowance is shared by the places of one placesIn call: with 5 left, "Hello world" adds
    // "Hello" and the gathering ends.
    const std::string_view own = std::string_view(node.isText() ? node.text : words).substr(0, letters);
    text += own;
    letters -= own.size();
    if (node.tag == "svg") return;
    for (const WebNode* child : node.children) {
        // What is a place of its own is left out, or its words would be given twice. A child
        // numbered past holdText_ was never judged, so its words join in.
        const bool isPlaceOfItsOwn =
            kind == Place::Text ? child->id < holdText_.size() && holdText_[child->id] == Yes : child->tag == "label";
        if (!isPlaceOfItsOwn && letters > 0) gatherText(*child, kind, letters, text);
    }
}

}  // namespace dulm
