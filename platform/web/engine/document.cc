#include "platform/web/engine/document.h"

#include <gumbo.h>

#include <algorithm>
#include <map>
#include <memory>
#include <set>
#include <unordered_map>

#include "platform/base/text.h"

namespace dulm {

namespace {

/// The parser's memory. It is let go as a whole: the parser's own way of doing that nests as deeply as the page.
class ParserMemory {
public:
    static constexpr size_t limit = 80 << 20, blockSize = 1 << 20;
    struct Exhausted {};

    void* allocate(size_t size) {
        size = (size + 15) / 16 * 16;
        if (size > left_) {
            const size_t block = std::max(size, blockSize);
            if ((total_ += block) > limit) throw Exhausted();
            blocks_.push_back(std::make_unique_for_overwrite<char[]>(block));
            next_ = blocks_.back().get();
            left_ = block;
        }
        left_ -= size;
        return std::exchange(next_, next_ + size);
    }

private:
    std::vector<std::unique_ptr<char[]>> blocks_;
    char* next_ = nullptr;
    size_t left_ = 0, total_ = 0;
};

const std::set<std::string, std::less<>> withRawText{"style", "script", "iframe", "noembed", "noframes", "plaintext", "xmp"};

/// What closes its own kind, so that it can't be nested without others in between.
const std::set<std::string, std::less<>> endsItself{"p",     "li",       "td",   "th", "tr",     "dt",     "dd",      "option",
                                                    "tbody", "colgroup", "form", "a",  "button", "select", "optgroup"};

/// Where a tag is over whose name ends at `at`: a ">" may stand in its attributes.
size_t endOfTag(std::string_view html, size_t at) {
    constexpr std::string_view spaces = " \t\r\n\f";
    while ((at = html.find_first_not_of(" \t\r\n\f/", at)) < html.size() && html[at] != '>') {
        at = html.find_first_not_of(spaces, html.find_first_of(" \t\r\n\f/>=", at + 1));
        if (at >= html.size() || html[at] != '=') continue;
        at = html.find_first_not_of(spaces, at + 1);
        if (at >= html.size()) break;
        const bool isQuoted = html[at] == '"' || html[at] == '\'';
        at = isQuoted ? html.find(html[at], at + 1) : html.find_first_of(" \t\r\n\f>", at);
        if (isQuoted && at != html.npos) ++at;
    }
    return at < html.size() ? at + 1 : html.size();
}

size_t endOfComment(std::string_view html, size_t at) {
    while ((at = html.find("--", at)) != html.npos) {
        const std::string_view rest = html.substr(at + 2, 2);
        if (rest.starts_with('>') || rest == "!>") return at + 3;
        ++at;
    }
    return html.size();
}

/// The parser looks through all open elements again and again. So what is nested more deeply than any page needs loses its tags, but not
/// what stands between them. Tells also where forms end in what it keeps.
std::string withReasonableNesting(std::string_view html, std::vector<size_t>& formEnds) {
    constexpr int mostOpen = 250;
    const std::string lower = lowercaseAscii(html);
    std::string kept;
    std::unordered_map<std::string, int> open;
    int all = 0;
    bool isDrawing = false;  // there "<path/>" has an end, and a style is no raw text
    size_t done = 0;
    for (size_t at = lower.find('<'), end; at < lower.size(); at = lower.find('<', end)) {
        const bool ends = lower.compare(at, 2, "</") == 0;
        const size_t begin = at + 1 + ends;
        end = begin;
        if (lower.compare(at, 4, "<!--") == 0) end = endOfComment(lower, at + 2);
        if (begin >= lower.size() || lower[begin] < 'a' || lower[begin] > 'z') continue;
        const size_t nameEnd = std::min(lower.find_first_of(" \t\r\n\f/>", begin), lower.size());
        const std::string tag = lower.substr(begin, std::min<size_t>(nameEnd - begin, 64));
        end = endOfTag(lower, nameEnd);
        const GumboTag kind = gumbo_tag_enum(tag.c_str());
        const bool isGraphic = kind == GUMBO_TAG_SVG || kind == GUMBO_TAG_MATH;
        if (ends) {
            if (isGraphic) isDrawing = false;
            if (tag == "form") formEnds.push_back(kept.size() + at - done);
            if (const auto known = open.find(tag); known != open.end() && known->second > 0) --known->second, --all;
            continue;
        }
        const bool isRaw = withRawText.contains(tag) || tag == "title" || tag == "textarea";
        const bool mayBeDrawn = kind == GUMBO_TAG_UNKNOWN || (kind >= GUMBO_TAG_MATH && kind <= GUMBO_TAG_DESC) || tag == "a" || isRaw;
        isDrawing = isGraphic || (isDrawing && mayBeDrawn);
        if (isRaw && !isDrawing) {
            end = std::min(lower.find("</" + tag, end), lower.size());
            continue;
        }
        const bool hasEnd = isDrawing && lower[end - 1] == '>' && lower[end - 2] == '/';
        if (hasEnd && isGraphic) isDrawing = false;
        if (hasEnd || isVoidElement(tag) || endsItself.contains(tag)) continue;
        if (all < mostOpen) {
            ++open[tag], ++all;
            continue;
        }
        kept += html.substr(done, at - done);
        done = end;
    }
    return kept += html.substr(done);
}

std::string tagOf(const GumboElement& element) {
    if (element.tag != GUMBO_TAG_UNKNOWN) return gumbo_normalized_tagname(element.tag);
    GumboStringPiece name = element.original_tag;
    gumbo_tag_from_original_text(&name);
    const std::string tag = lowercaseAscii({name.data, name.length});
    const bool isName = tag.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789-") == tag.npos;
    return isName && !tag.empty() && tag.size() < 64 ? tag : "span";
}

void write(const WebNode& node, std::string& html) {
    if (node.isText()) {
        html += node.parent && withRawText.contains(node.parent->tag) ? node.text : htmlEscaped(node.text);
        return;
    }
    html += "<" + node.tag;
    for (const auto& [name, value] : node.attributes) html += " " + name + "=\"" + htmlEscaped(value) + "\"";
    html += ">";
    if (isVoidElement(node.tag)) return;
    for (const WebNode* child : node.children) write(*child, html);
    html += "</" + node.tag + ">";
}

void gatherText(const WebNode& node, std::string& text) {
    text += node.text;
    for (const WebNode* child : node.children) gatherText(*child, text);
}

size_t levelOf(const WebNode& node) {
    size_t level = 0;
    for (const WebNode* above = node.parent; above; above = above->parent) ++level;
    return level;
}

size_t levelsIn(const WebNode& node) {
    size_t most = 0;
    for (const WebNode* child : node.children) most = std::max(most, levelsIn(*child));
    return most + 1;
}

}  // namespace

std::string htmlEscaped(std::string_view text) {
    std::string escaped;
    for (char c : text) {
        if (c == '&')
            escaped += "&amp;";
        else if (c == '<')
            escaped += "&lt;";
        else if (c == '>')
            escaped += "&gt;";
        else if (c == '"')
            escaped += "&quot;";
        else
            escaped += c;
    }
    return escaped;
}

bool isVoidElement(const std::string& tag) {
    static const std::set<std::string, std::less<>> all{"area", "base",  "basefont", "bgsound", "br",   "col",   "embed",  "frame", "hr",
                                                        "img",  "input", "keygen",   "link",    "meta", "param", "source", "track", "wbr"};
    return all.contains(tag);
}

std::string withoutExtraSpace(std::string_view text) {
    std::string tidy;
    for (char c : text) {
        const bool isSpace = std::string_view(" \t\r\n\f").find(c) != std::string_view::npos;
        if (!isSpace)
            tidy += c;
        else if (!tidy.empty() && tidy.back() != ' ')
            tidy += ' ';
    }
    if (tidy.ends_with(' ')) tidy.pop_back();
    return tidy;
}

// Nodes

const std::string* WebNode::attribute(const std::string& name) const {
    const auto found = attributes.find(name);
    return found == attributes.end() ? nullptr : &found->second;
}

std::string WebNode::attributeOr(const std::string& name, std::string other) const {
    const std::string* value = attribute(name);
    return value ? *value : std::move(other);
}

std::string WebNode::textContent() const {
    std::string all;
    gatherText(*this, all);
    return all;
}

// The document

WebDocument::WebDocument(std::string_view html) {
    nodes_.push_back({.id = 0, .tag = "html"});
    root_ = &nodes_[0];
    if (WebNode* parsed = parse(html)) root_ = parsed;
    for (const char* part : {"body", "head"})
        if (!childOfRoot(part)) insert(*add(part), *root_, root_->children.empty() ? nullptr : root_->children[0]);
}

WebDocument::WebDocument(const WebDocument& other) : nodes_(other.nodes_), root_(node(other.root_->id)) {
    for (WebNode& one : nodes_) {
        if (one.parent) one.parent = node(one.parent->id);
        for (WebNode*& child : one.children) child = node(child->id);
    }
}

WebNode* WebDocument::parse(std::string_view html) {
    bool isWhole = html.size() <= mostBytes && !html.starts_with(beginningOnly);
    std::vector<size_t> formEnds;
    const std::string text = withReasonableNesting(html.substr(0, mostBytes), formEnds);
    std::unique_ptr<ParserMemory> memory;
    const GumboOutput* output = nullptr;
    for (size_t size = text.size(); !output; size /= 2) {
        memory = std::make_unique<ParserMemory>();
        GumboOptions options = kGumboDefaultOptions;
        options.userdata = memory.get();
        options.allocator = [](void* userdata, size_t size) { return static_cast<ParserMemory*>(userdata)->allocate(size); };
        options.deallocator = [](void*, void*) {};
        options.max_errors = 0;
        try {
            output = gumbo_parse_with_options(&options, text.data(), size);
        } catch (const ParserMemory::Exhausted&) { isWhole = false; }  // half of it may do
    }

    struct Work {
        const GumboNode* from;
        WebNode* into;
        size_t level;
    };
    WebNode *parsed = nullptr, *last = nullptr;
    std::vector<Work> toDo{{output->root, nullptr, 0}};
    std::map<size_t, WebNode*> forms, fields;  // by where they begin in the text
    while (!toDo.empty()) {
        const auto [from, into, level] = toDo.back();
        toDo.pop_back();
        const bool isText = from->type == GUMBO_NODE_TEXT || from->type == GUMBO_NODE_WHITESPACE || from->type == GUMBO_NODE_CDATA;
        const bool isElement = from->type == GUMBO_NODE_ELEMENT || from->type == GUMBO_NODE_TEMPLATE;
        if (!isText && !isElement) continue;
        constexpr size_t spare = 4;  // a head and a body there must be, and a word about what is missing
        if (nodes_.size() + spare >= mostNodes || room_ == 0) {
            isWhole = false;
            break;
        }
        WebNode* node = isText ? add("", from->v.text.text) : add(tagOf(from->v.element));
        if (into) {
            node->parent = into;
            into->children.push_back(node);
        } else {
            parsed = node;
        }
        last = node;
        if (isText) {
            takeRoom(*node);
            continue;
        }
        const GumboVector& attributes = from->v.element.attributes;
        for (unsigned i = 0; i < attributes.length; ++i) {
            const auto* attribute = static_cast<const GumboAttribute*>(attributes.data[i]);
            const std::string name = lowercaseAscii(attribute->name);
            if (name.find_first_of("<>\"'=/ ") == name.npos && !name.empty()) node->attributes.emplace(name, attribute->value);
        }
        if (node->tag == "form") forms[from->v.element.start_pos.offset] = node;
        if (node->isField()) fields[from->v.element.start_pos.offset] = node;
        takeRoom(*node);
        const GumboVector& children = from->v.element.children;
        // Those that lie too deep come beside their parent, but a button keeps its name, and a list its choices.
        const bool isDeepest = level + 1 >= mostLevels + (endsItself.contains(node->tag) ? 5 : 0);
        for (unsigned i = children.length; i-- > 0;)
            toDo.push_back(
                {static_cast<const GumboNode*>(children.data[i]), isDeepest && into ? into : node, isDeepest ? level : level + 1});
    }
    // A form may begin in one cell of a table, and end in another.
    for (const auto& [place, field] : fields) {
        const auto next = forms.upper_bound(place);
        if (next == forms.begin()) continue;
        const auto& [begin, form] = *std::prev(next);
        const auto end = std::upper_bound(formEnds.begin(), formEnds.end(), begin);
        if (end == formEnds.end() || *end > place) field->form = form->id;
    }
    if ((!isWhole || room_ == 0) && last) sayThatMoreIsMissing(*last);
    return parsed;
}

/// To the page engine, each word, each row of spaces and each letter of a script without spaces is a text of its own.
void WebDocument::takeRoom(WebNode& node) {
    constexpr size_t textsInElement = 9;  // that take as much memory
    size_t taken = textsInElement + node.attributes.size();
    if (node.isText()) {
        if (node.parent && withRawText.contains(node.parent->tag)) return;
        taken = 0;
        size_t end = 0;
        for (char before = 'a'; end < node.text.size() && taken < room_; before = node.text[end++]) {
            const char letter = node.text[end];
            const bool isBlank = uint8_t(letter) <= ' ', wasBlank = uint8_t(before) <= ' ';
            taken += isBlank ? (wasBlank ? letter != ' ' : 2) : uint8_t(letter) >= 0xe0;
        }
        while (end > 0 && end < node.text.size() && (uint8_t(node.text[end]) & 0xc0) == 0x80) --end;
        node.text.resize(end);
    }
    room_ -= std::min(room_, taken);
}

/// Right where it ends: a page may stand in any part of its body.
void WebDocument::sayThatMoreIsMissing(WebNode& last) {
    static const std::set<std::string, std::less<>> parts{"body", "div", "section", "article", "main"};
    WebNode* around = &last;
    while (around && !parts.contains(around->tag)) around = around->parent;
    if (!around && !(around = body())) return;
    WebNode *note = add("p"), *text = add("", "The rest of this page is missing: it is too long, or came too slowly.");
    if (!text) return;
    note->attributes["style"] = "margin: 16px 0; padding-top: 8px; border-top: 1px solid #808080; font-style: italic";
    insert(*note, *around);
    insert(*text, *note);
}

WebNode* WebDocument::childOfRoot(const std::string& tag) {
    const auto found = std::find_if(root_->children.begin(), root_->children.end(), [&](const WebNode* node) { return node->tag == tag; });
    return found == root_->children.end() ? nullptr : *found;
}

std::string WebDocument::title() {
    const WebNode* title = first([](const WebNode& node) { return node.tag == "title"; });
    return title ? withoutExtraSpace(title->textContent()) : "";
}

WebNode* WebDocument::add(std::string tag, std::string text) {
    if (nodes_.size() >= mostNodes) return nullptr;
    nodes_.push_back({.id = uint32_t(nodes_.size()), .tag = std::move(tag), .text = std::move(text)});
    return &nodes_.back();
}

bool WebDocument::insert(WebNode& node, WebNode& into, const WebNode* before) {
    for (const WebNode* above = &into; above; above = above->parent)
        if (above == &node) return false;
    if (into.isText() || before == &node || levelOf(into) + levelsIn(node) > 2 * mostLevels) return false;
    if (before && before->parent != &into) return false;
    remove(node);
    into.children.insert(std::find(into.children.begin(), into.children.end(), before), &node);
    node.parent = &into;
    return true;
}

void WebDocument::remove(WebNode& node) {
    if (!node.parent) return;
    std::erase(node.parent->children, &node);
    node.parent = nullptr;
}

void WebDocument::setContent(WebNode& node, std::string_view html) {
    while (!node.children.empty()) remove(*node.children.back());
    WebNode* parsed = parse(html);
    if (!parsed) return;
    for (WebNode* part : std::vector(parsed->children))
        if (part->tag == "body")
            for (WebNode* child : std::vector(part->children)) insert(*child, node);
}

std::string WebDocument::contentOf(const WebNode& node) {
    std::string html;
    for (const WebNode* child : node.children) write(*child, html);
    return html;
}

bool WebDocument::visit(WebNode& node, const std::function<bool(WebNode&)>& goesOn) {
    for (size_t i = 0; i < node.children.size(); ++i)
        if (!goesOn(*node.children[i]) || !visit(*node.children[i], goesOn)) return false;
    return true;
}

WebNode* WebDocument::first(const std::function<bool(const WebNode&)>& is) {
    WebNode* found = nullptr;
    visit(*root_, [&](WebNode& node) {
        if (is(node)) found = &node;
        return !found;
    });
    return found;
}

}  // namespace dulm
