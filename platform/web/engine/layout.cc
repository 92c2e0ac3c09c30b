#include "platform/web/engine/layout.h"

#include <algorithm>
#include <set>

#include "platform/base/text.h"
#include "platform/text/unicode.h"
#include "platform/web/engine/form.h"
#include "platform/web/engine/page_elements.h"
#include "platform/web/engine/page_html.h"
#include "platform/web/engine/page_painter.h"
#include "platform/web/engine/page_places.h"
#include "platform/web/engine/page_styles.h"
#include "platform/web/engine/reading_order.h"
#include "platform/web/engine/sheets_for_engine.h"

namespace dulm {

constexpr double buttonPadding = 12, checkSide = 22, fieldHeight = 32;
constexpr size_t mostStepsToSearch = 30'000'000;

WebControl kindOfControl(const WebNode& node) {
    using enum WebControl;
    static const std::map<std::string, WebControl, std::less<>> inputs{{"hidden", None},   {"checkbox", Check}, {"radio", Check},
                                                                       {"submit", Button}, {"reset", Button},   {"button", Button},
                                                                       {"image", Button},  {"file", Button}};
    if (node.tag == "select") return List;
    if (node.tag == "button") return Button;
    if (node.tag == "textarea") return Text;
    if (node.tag != "input") return None;
    const auto kind = inputs.find(lowercaseAscii(node.attributeOr("type")));
    return kind == inputs.end() ? Line : kind->second;
}

std::string titleOfWebButton(const WebNode& node) {
    if (node.tag == "button") return withoutExtraSpace(node.textContent());
    const std::string type = lowercaseAscii(node.attributeOr("type"));
    return node.attributeOr("value", type == "submit" ? "Submit" : type == "reset" ? "Reset" : node.attributeOr("alt", "Send"));
}

namespace {

CGSize sizeOfControl(const WebNode& node, double screenWidth) {
    const auto widthOf = [](const std::string& text) {
        return Typesetter::current().width(text, UIFont::systemFontOfSize(PagePainter::standardFontSize));
    };
    const double most = std::max(screenWidth - 32, 40.0);
    switch (kindOfControl(node)) {
        case WebControl::Check:
            return {checkSide, checkSide};
        case WebControl::Text:
            return {std::min(300.0, most), 20 * std::clamp(double(integerFromText(node.attributeOr("rows", "3"))), 2.0, 20.0)};
        case WebControl::Button:
            return {std::min(widthOf(titleOfWebButton(node)) + 2 * buttonPadding, most), fieldHeight};
        case WebControl::List: {
            double widest = 40;
            for (const WebNode* option : optionsOf(const_cast<WebNode&>(node)))
                widest = std::max(widest, widthOf(withoutExtraSpace(option->textContent())));
            return {std::min(widest + 2 * buttonPadding + 16, most), fieldHeight};
        }
        default: {
            const double letters = std::clamp(double(integerFromText(node.attributeOr("size", "22"))), 1.0, 100.0);
            return {std::min(letters * 9 + 16, most), fieldHeight};
        }
    }
}

class PageLayout : public WebLayout, private PagePainter {
public:
    PageLayout(const std::shared_ptr<WebDocument>& page, const NSURL& url, CGSize view, WebResources& resources)
        : WebLayout(page), base_(url), view_(view), resources_(&resources) {
        work_.mostSteps = mostSteps;
        if (const WebNode* base = page->first([](const WebNode& node) { return node.tag == "base" && node.attribute("href"); }))
            if (const NSURL resolved = url.resolve(*base->attribute("href"))) base_ = resolved;
    }

    void layOut() {
        styles_.load_master_stylesheet(pageStyles);
        const std::string html = htmlForEngine(page->root(), room_);
        document_ = litehtml::document::createFromUTF8(html.c_str(), this, &styles_);
        if (document_ && document_->root()) {
            document_->render(int(view_.width));
            places_.clearFieldsOfLabels(*page);
            settlePage(*document_->root());
            size_ = {double(document_->width()), double(document_->height())};
        }
        resources_ = nullptr;
        places_.find(*page);
    }

    bool askForMissing(WebResources& resources) override {
        bool hasAnyCome = false;
        for (const NSURL& url : missingSheets_) hasAnyCome = resources.styleSheet(url) || hasAnyCome;
        for (const auto& [address, picture] : pictures_)
            if (!picture) hasAnyCome = resources.picture(NSURL::fromString(address)) || hasAnyCome;
        return hasAnyCome ||
               std::any_of(awaitedWithWords_.begin(), awaitedWithWords_.end(), [&](auto& url) { return resources.isPictureLost(url); });
    }

    CGSize size() const override { return size_; }
    NSURL baseURL() const override { return base_; }
    std::vector<CGRect> placesOf(const WebNode& node) const override { return places_.placesOf(node); }
    std::vector<Place> placesIn(const CGRect& part) const override { return places_.placesIn(part, *page); }
    std::optional<Place> placeOf(const WebNode& control) const override { return places_.placeOf(control, *page); }
    void draw(CGContext& context, const CGRect& part) override {
        if (document_ && document_->root()) PagePainter::draw(*document_, context, part);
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
        work_.steps = mostSteps - mostStepsToSearch;
        try {
            for (const std::string& one : alternatives)
                for (const auto& element : document_->root()->select_all(trim(one)))
                    if (const WebNode* node = nodeOf(*element)) matched.insert(node->id);
        } catch (const PageWork::TooMuch&) {  // then it finds no more
        }
        WebDocument::visit(inside ? const_cast<WebNode&>(*inside) : page->root(), [&](WebNode& node) {
            if (matched.contains(node.id)) found.push_back(&node);
            return true;
        });
        return found;
    }

private:
    // What the engine asks for while it lays out

    std::shared_ptr<litehtml::element> create_element(const char* name, const litehtml::string_map& attributes,
                                                      const std::shared_ptr<litehtml::document>& document) override {
        const auto id = attributes.find(idAttribute);
        const WebNode* node = id == attributes.end() ? nullptr : page->node(uint32_t(integerFromText(id->second)));
        const auto alt = attributes.find("alt");
        const std::string tag = name, words = alt == attributes.end() ? "" : alt->second;
        const WebControl kind = node ? kindOfControl(*node) : WebControl::None;
        const bool isWhole = kind == WebControl::Button || kind == WebControl::Check;  // or nobody could read or hit it
        auto element = kind != WebControl::None ? makePageControl(document, sizeOfControl(*node, view_.width), isWhole)
                       : node && tag == "img" && isLost(*node, words) ? makePageWords(words, document, work_)
                                                                      : makePageElement(tag, document, work_);
        if (node) places_.add(*node, element);
        return element;
    }

    bool isLost(const WebNode& picture, const std::string& words) {
        const std::string source = trim(picture.attributeOr("src"));
        const NSURL url = source.empty() ? NSURL() : urlOf(source.c_str(), nullptr);
        if (!url || (resources_ && resources_->isPictureLost(url))) return true;
        if (!words.empty()) awaitedWithWords_.push_back(url);
        return false;
    }

    void split_text(const char* text, const std::function<void(const char*)>& word,
                    const std::function<void(const char*)>& space) override {
        const std::string_view all = text;
        const bool isPlain = std::all_of(all.begin(), all.end(), [](char c) { return static_cast<unsigned char>(c) < 0x80; });
        work_.hasRightToLeft = work_.hasRightToLeft || (!isPlain && hasRightToLeft(all));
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

    std::shared_ptr<UIImage> picture(const char* source, const char* base) override {
        const NSURL url = source && *source ? urlOf(source, base) : NSURL();
        if (!url) return nullptr;
        if (resources_) pictures_[url.absoluteString()] = resources_->picture(url);
        return pictures_[url.absoluteString()];
    }
    void load_image(const char* source, const char* base, bool) override { (void)picture(source, base); }
    void get_image_size(const char* source, const char* base, litehtml::size& size) override {
        const auto shown = picture(source, base);
        const CGSize is = shown ? shown->size() : CGSize();
        size.width = int(std::ceil(is.width));
        size.height = int(std::ceil(is.height));
    }

    void import_css(std::string& text, const std::string& url, std::string& base) override {
        constexpr int mostSheets = 30;  // they can ask for each other
        const NSURL from = urlOf(url.c_str(), base.c_str());
        const bool isWanted = resources_ && ++sheets_ <= mostSheets;
        const std::string* sheet = isWanted ? resources_->styleSheet(from) : nullptr;
        if (isWanted && !sheet) missingSheets_.push_back(from);
        text = sheet ? sheetForEngine(room_.take(*sheet)) : "";
        base = from.absoluteString();
    }

    void get_client_rect(litehtml::position& client) const override { client = {0, 0, int(view_.width), int(view_.height)}; }
    void get_language(std::string& language, std::string& culture) const override { language = "en", culture = ""; }
    void get_media_features(litehtml::media_features& media) const override {
        work_.isOn = true;  // from here on nothing is lost by an exception
        media.type = litehtml::media_type_screen;
        media.width = media.device_width = int(view_.width);
        media.height = media.device_height = int(view_.height);
        media.color = 8;
        media.monochrome = media.color_index = 0;
        media.resolution = 96;
    }

    void set_caption(const char*) override {}
    void set_base_url(const char*) override {}
    void link(const std::shared_ptr<litehtml::document>&, const litehtml::element::ptr&) override {}
    void on_anchor_click(const char*, const litehtml::element::ptr&) override {}
    void set_cursor(const char*) override {}

    WebNode* nodeOf(const litehtml::element& element) const {
        const char* id = element.get_attr(idAttribute);
        return id ? page->node(uint32_t(integerFromText(id))) : nullptr;
    }

    NSURL urlOf(const char* reference, const char* base) const {
        const NSURL from = base && *base ? base_.resolve(base) : base_;
        return (from ? from : base_).resolve(reference ? reference : "");
    }

    NSURL base_;
    const CGSize view_;
    WebResources* resources_;  // while it lays out
    SheetRoom room_;
    int sheets_ = 0;
    std::vector<NSURL> missingSheets_, awaitedWithWords_;  // the latter pictures
    std::map<std::string, std::shared_ptr<UIImage>> pictures_;
    CGSize size_;
    PagePlaces places_{page->size()};
    litehtml::context styles_;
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
    Process::current().background->async([layout = std::move(layout)]() mutable { layout = nullptr; });
}

CGRect WebLayout::frameOf(const WebNode& node) const {
    CGRect frame;
    for (const CGRect& rect : placesOf(node)) frame = frame.isEmpty() ? rect : frame.unionWith(rect);
    return frame;
}

WebLayout::Mark WebLayout::markAt(CGPoint point) const {
    constexpr double screen = 500, line = 40;
    Mark mark{page->root().id, point, point.y, size().height};
    if (point.y <= 0) return mark;  // whatever comes, the page begins there
    bool isFirst = true;
    for (const Place& place : placesIn({0, point.y, size().width, screen})) {
        const CGRect frame = frameOf(*place.node);
        const bool isAtPoint = frame.y < point.y + line;  // the last such text lies in all others
        if (std::exchange(isFirst, false) || isAtPoint) mark = {place.node->id, point, point.y - frame.y, frame.height};
    }
    return mark;
}

CGPoint WebLayout::placeOf(const Mark& mark) const {
    const WebNode* node = page->node(mark.node);
    CGRect frame;
    for (; node && frame.isEmpty(); node = node->parent) frame = frameOf(*node);
    if (frame.isEmpty()) return mark.point;  // a script has taken it away
    const double growth = mark.above > 0 && mark.height > 0 ? frame.height / mark.height : 1;
    return {mark.point.x, frame.y + mark.above * growth};
}

std::shared_ptr<WebLayout> WebLayout::make(const std::shared_ptr<WebDocument>& document, const NSURL& url, CGSize view,
                                           WebResources& resources) {
    const Duration begin = Process::current().engine.now();
    auto layout = std::make_shared<PageLayout>(document, url, view, resources);
    try {
        layout->layOut();
    } catch (const PageWork::TooMuch&) { return nullptr; }
    layout->took = Process::current().engine.now() - begin;
    layout->viewWidth = view.width;
    return layout;
}

}  // namespace dulm
