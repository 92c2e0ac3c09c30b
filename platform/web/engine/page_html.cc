#include "platform/web/engine/page_html.h"

#include <algorithm>
#include <set>

#include "platform/base/text.h"
#include "platform/web/engine/layout.h"
#include "platform/web/engine/sheets_for_engine.h"

namespace dulm {

std::string_view SheetRoom::take(std::string_view sheet) {
    size_t end = 0;
    for (; end < sheet.size() && selectors > 0; ++end) selectors -= sheet[end] == ',' || sheet[end] == '{';
    end = std::min(end, bytes);
    bytes -= end;
    return end == sheet.size() ? sheet : sheet.substr(0, sheet.rfind('}', end) + 1);
}

bool isPrivate(std::string_view word) {
    while (!word.empty()) {
        const size_t length = word >= "\U000F0000" ? 4 : word >= "\uE000" && word < "\uF900" ? 3 : 0;
        if (length == 0) return false;
        word.remove_prefix(std::min(length, word.size()));
    }
    return true;
}

static bool saysAnything(const WebNode& node) {
    if (node.isText()) return !isPrivate(withoutExtraSpace(node.text));
    return node.tag != "svg" &&
           (!node.attributeOr("alt").empty() || isWebControl(node) ||
            std::any_of(node.children.begin(), node.children.end(), [](const WebNode* child) { return saysAnything(*child); }));
}

/// Such as "share" of "https://a.test/share?x=1", "a.test" of "https://a.test/", and "page=2" of "?page=2".
static std::string nameOfAddress(std::string address) {
    constexpr size_t longest = 30;  // more is a key rather than a name
    if (address.empty() || address.find('#') != address.npos || address.starts_with("javascript:")) return "";
    if (address[0] == '?') address.erase(0, 1);
    address.resize(std::min(address.find('?'), address.size()));
    if (address.find_first_not_of("./") == address.npos) return "Home";
    while (address.ends_with('/')) address.pop_back();
    address.erase(0, address.rfind('/') + 1);
    return address.size() > longest ? "Link" : address;
}

std::string nameOfLink(const WebNode& link, bool alsoByAddress) {
    const std::string* address = link.attribute("href");
    if (!address || address->starts_with('#') || saysAnything(link)) return "";  // manuals have marks to link to beside each heading
    const bool isEmpty = std::all_of(link.children.begin(), link.children.end(), [](const WebNode* part) {
        return part->isText() && withoutExtraSpace(part->text).empty();
    });  // it may show a picture of its sheet's, or is the rest of one without an end
    std::string name = link.attributeOr("aria-label", isEmpty ? "" : link.attributeOr("title"));
    WebDocument::visit(const_cast<WebNode&>(link), [&](const WebNode& part) {
        if (name.empty()) name = part.tag == "title" ? part.textContent() : part.attributeOr("aria-label", part.attributeOr("title"));
        return name.empty();
    });
    name = withoutExtraSpace(name);
    return name.empty() && !isEmpty && alsoByAddress ? nameOfAddress(trim(*address)) : name;
}

namespace {

class HtmlWriter {
public:
    HtmlWriter(const WebNode& root, SheetRoom& room) : room_(room) {
        const WebNode* last = nullptr;
        WebDocument::visit(const_cast<WebNode&>(root), [&](const WebNode& link) {
            if (link.tag != "a") return true;
            if (last && last->attributeOr("href") == link.attributeOr("href")) {
                if (saysAnything(*last)) besideNamed_.insert(link.id);
                if (saysAnything(link)) besideNamed_.insert(last->id);
            }
            last = &link;
            return true;
        });
    }

    void write(const WebNode& node, int64_t numberInList = 0) {
        static const std::set<std::string, std::less<>> neverShows{
            "script", "template", "iframe", "frame", "frameset", "object",  "embed",    "applet",   "audio", "video", "canvas",
            "svg",    "math",     "source", "track", "param",    "noembed", "noframes", "datalist", "map",   "area"};
        if (node.isText()) return writeText(node);
        const bool isSwitchedOff = node.tag == "link" && node.attribute("disabled");  // a sheet for another taste
        if (neverShows.contains(node.tag) || isSwitchedOff) return;
        html += "<" + node.tag + " " + idAttribute + "=\"" + std::to_string(node.id) + "\"";
        if (node.tag == "a") nameOfLink_ = nameOfLink(node, !besideNamed_.contains(node.id));
        if (node.tag == "img" && !nameOfLink_.empty()) writeAttribute("alt", std::exchange(nameOfLink_, ""));  // before an empty one
        for (const auto& [name, value] : node.attributes)
            if (name != idAttribute && !name.starts_with("on")) writeAttribute(name, value);
        if (node.tag == "li") html += " list_index=\"" + std::to_string(numberInList) + "\"";
        html += ">";
        if (isVoidElement(node.tag)) return;
        int64_t number = integerFromText(node.attributeOr("start", "1")) - 1;
        for (const WebNode* child : isWebControl(node) ? std::vector<WebNode*>() : node.children) {
            if (child->tag == "li") number = child->attribute("value") ? integerFromText(*child->attribute("value")) : number + 1;
            write(*child, number);
        }
        if (node.tag == "a") html += htmlEscaped(std::exchange(nameOfLink_, ""));
        html += "</" + node.tag + ">";
    }

    std::string html = "<!DOCTYPE html>";

private:
    void writeText(const WebNode& text) {
        if (!text.parent || text.parent->tag != "style") {
            html += htmlEscaped(text.text);
            return;
        }
        const std::string sheet = sheetForEngine(room_.take(replaceAll(text.text, "</", "")));
        const std::string* media = text.parent->attribute("media");
        html += media ? "@media " + mediaForEngine(replaceAll(*media, "</", "")) + "{" + sheet + "}" : sheet;
    }

    void writeAttribute(const std::string& name, const std::string& value) {
        const bool isCount = name == "colspan" || name == "rowspan";
        const std::string understood = isCount           ? std::to_string(std::clamp<int64_t>(integerFromText(value), 1, 1000))
                                       : name == "class" ? classesForEngine(value)
                                       : name == "media" ? mediaForEngine(value)
                                       : name == "style" ? styleForEngine(value)
                                                         : value;
        html += " " + name + "=\"" + htmlEscaped(understood) + "\"";
    }

    SheetRoom& room_;
    std::set<uint32_t> besideNamed_;  // links whose neighbour leads to the same place and says something: a picture there needs no words
    std::string nameOfLink_;          // while nothing in it has taken that
};

}  // namespace

std::string htmlForEngine(const WebNode& root, SheetRoom& room) {
    HtmlWriter writer(root, room);
    writer.write(root);
    return std::move(writer.html);
}

}  // namespace dulm
