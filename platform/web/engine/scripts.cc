/*
 * Lets scripts see and change a page that lives in C++. The page model, itself a script, puts each
 * question to dulmPage as a list, and answer() deals with it or hands it to answerAboutNode() when
 * it names a node. Nodes cross the border as their ids, and lists of them as text. Whatever isn't
 * a plain question ends in changeNode(), after which the page is told that its document changed.
 */
#include "platform/web/engine/scripts.h"

#include <cmath>

#include "platform/base/format.h"
#include "platform/base/text.h"
#include "platform/storage/json.h"
#include "platform/web/engine/form.h"
#include "platform/web/engine/layout.h"
#include "platform/web/engine/page_model.h"

namespace dulm {

constexpr Duration scriptTimeLimit = 5s;

static Value idOf(const WebNode* node) { return node ? Value(int64_t(node->id)) : Value(); }

static std::string textAt(const Array& question, size_t index) {
    // A missing entry or one that isn't text gives "", so callers that must tell null from empty
    // have to look at the question themselves.
    const std::string* text = index < question.size() ? question[index].getIf<std::string>() : nullptr;
    return text ? *text : "";
}

static double numberAt(const Array& question, size_t index) {
    const double number = index < question.size() ? question[index].real() : 0;
    // Neither NaN nor infinity gets through to coordinates and ids.
    return std::isfinite(number) ? number : 0;
}

static std::string textFrom(const CGRect& rect) { return format("%g,%g,%g,%g", rect.x, rect.y, rect.width, rect.height); }

static const WebNode* siblingOf(const WebNode& node, bool isNext) {
    if (!node.parent) return nullptr;
    const auto& all = node.parent->children;
    // Counts on a parent listing each of its children: were the node not found, at + 1 would lie
    // beyond the end.
    const auto at = std::find(all.begin(), all.end(), &node);
    if (isNext) return at + 1 == all.end() ? nullptr : *(at + 1);
    return at == all.begin() ? nullptr : *(at - 1);
}

static WebNode* clone(WebDocument& document, const WebNode& node, bool deep) {
    WebNode* copy = document.add(node.tag, node.text);
    // When the document gives no further node, this part is left out and its siblings are still
    // tried. What was entered or chosen in a field isn't copied, and the copy has no parent until
    // it is inserted.
    if (!copy) return nullptr;
    copy->attributes = node.attributes;
    if (deep)
        for (const WebNode* child : node.children)
            if (WebNode* part = clone(document, *child, true)) document.insert(*part, *copy);
    return copy;
}

static void setText(WebDocument& document, WebNode& node, const std::string& text) {
    if (node.isText()) {
        node.text = text;
        return;
    }
    while (!node.children.empty()) document.remove(*node.children.back());
    WebNode* content = text.empty() ? nullptr : document.add("", text);
    if (content) document.insert(*content, node);
}

static void normalize(WebDocument& document, WebNode& node) {
    for (size_t i = 0; i < node.children.size(); ++i) {
        WebNode& child = *node.children[i];
        // Removing a node moves the next one to i + 1, so this looks there again: "a", "b", "c"
        // become "abc" in the first. Only then does i go on.
        while (child.isText() && i + 1 < node.children.size() && node.children[i + 1]->isText()) {
            child.text += node.children[i + 1]->text;
            document.remove(*node.children[i + 1]);
        }
        normalize(document, child);
    }
}

WebScripts::WebScripts(Page& page) : page_(page), context_(scriptTimeLimit) {
    // The function keeps a pointer to this object, so the object has to stay where it is as long
    // as context_ can run scripts. It is defined first, so that the model finds it from its first
    // line on.
    context_.define("dulmPage", [this](const Array& question) { return answer(question); });
    if (const auto ready = context_.evaluate(pageModelScript); !ready) complain(format("The page model doesn't run: %@", ready.error()));
}

Result<Value> WebScripts::evaluate(const std::string& script) {
    const auto result = context_.call("dulmEvaluate", {script});
    if (!result || !result->getIf<std::string>()) return result;
    // The value comes as JSON within a list, so that a bare number or text can be read like the
    // rest: 5 arrives as "[5]" and at(0) takes it out. Errors and results that aren't text were
    // passed on above.
    const auto list = valueFromJson(*result->getIf<std::string>());
    if (!list) return list;
    return list->getIf<Array>()->at(0);
}

Result<Value> WebScripts::evaluateAsText(const std::string& script) { return context_.call("dulmEvaluateAsText", {script}); }

std::string WebScripts::idsOf(const std::vector<WebNode*>& nodes) const {
    std::vector<std::string> ids;
    for (const WebNode* node : nodes) ids.push_back(std::to_string(node->id));
    return join(ids, ",");
}

Value WebScripts::answer(const Array& question) {
    // A question holds its name at 0, the node's id or null at 1, and its arguments from 2 on.
    const std::string what = textAt(question, 0);
    WebDocument& document = page_.document();
    if (question.size() > 1 && !question[1].isNull())
        if (WebNode* node = document.node(uint32_t(numberAt(question, 1)))) return answerAboutNode(what, *node, question);

    if (what == "root") return idOf(&document.root());
    if (what == "head") return idOf(document.head());
    if (what == "body") return idOf(document.body());
    if (what == "url") return page_.url().absoluteString();
    if (what == "title") return document.title();
    if (what == "setTitle") {
        WebNode* title = document.first([](const WebNode& node) { return node.tag == "title"; });
        // A page without a title gets one in its head; without a head, nothing happens. The text
        // is then set by way of answerAboutNode(), which also tells the page of the change.
        if (!title && document.head() && (title = document.add("title"))) document.insert(*title, *document.head());
        if (title) return answerAboutNode("setText", *title, question);
    }
    if (what == "byId") {
        const std::string id = textAt(question, 2);
        return idOf(document.first([&](const WebNode& node) { return !node.isText() && node.attributeOr("id") == id; }));
    }
    if (what == "createElement") {
        const std::string tag = textAt(question, 2);
        // Capitals are refused too, so "DIV" gives null and "div" a node. An empty name must not
        // pass, because add("") makes a text node.
        const bool isName = !tag.empty() && tag.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789-") == tag.npos;
        return isName ? idOf(document.add(tag)) : Value();
    }
    if (what == "createText") return idOf(document.add("", textAt(question, 2)));
    // Fetched for these two questions only, as the page may have to be laid out for it.
    const WebLayout* layout = what == "select" || what == "at" ? page_.layout() : nullptr;
    if (what == "select") return layout ? idsOf(layout->select(textAt(question, 2))) : "";
    const CGRect visible = page_.visiblePart();
    if (what == "at")
        return layout ? idOf(layout->nodeAt({numberAt(question, 2) + visible.x, numberAt(question, 3) + visible.y})) : Value();
    if (what == "visible") {
        const std::string side = textAt(question, 2);
        return side == "width" ? visible.width : side == "height" ? visible.height : side == "x" ? visible.x : visible.y;
    }
    if (what == "scrollTo") page_.scrollTo({numberAt(question, 2), numberAt(question, 3)});
    if (what == "handlers") return join(page_.messageHandlerNames(), ",");
    if (what == "send")
        if (const auto body = valueFromJson(textAt(question, 3))) page_.scriptSent(textAt(question, 2), body->getIf<Array>()->at(0));
    return {};
}

Value WebScripts::answerAboutNode(const std::string& what, WebNode& node, const Array& question) {
    if (what == "isText") return node.isText();
    // In capitals, as tagName gives it for HTML elements.
    if (what == "tag") return uppercaseAscii(node.tag);
    if (what == "parent") return idOf(node.parent);
    if (what == "children") return idsOf(node.children);
    if (what == "sibling") return idOf(siblingOf(node, numberAt(question, 2) > 0));
    if (what == "text") return node.textContent();
    if (what == "html") return WebDocument::contentOf(node);
    if (what == "attribute") {
        const std::string* value = node.attribute(textAt(question, 2));
        // Null for an attribute that is missing, "" for one that is there but empty.
        return value ? Value(*value) : Value();
    }
    if (what == "link") {
        const std::string* value = node.attribute(textAt(question, 2));
        const WebLayout* layout = value ? page_.layout() : nullptr;
        // Resolved against the layout's base address; without a layout the attribute is given as
        // written, and a missing one as "".
        return layout ? layout->baseURL().resolve(*value).absoluteString() : value ? *value : "";
    }
    if (what == "value") return valueOfField(node);
    if (what == "isChosen") return isFieldChosen(node);
    // A link broken over two lines has two places; "place" gives the one rectangle around both.
    if (what == "place" || what == "places") return placesOf(node, what == "place");
    if (what == "select") {
        const WebLayout* layout = page_.layout();
        return layout ? idsOf(layout->select(textAt(question, 2), &node)) : "";
    }
    if (what == "clone") return idOf(clone(page_.document(), node, question.size() > 2 && question[2].boolean()));
    if (what == "press") {
        page_.press(node);
        return {};
    }
    // What gets this far counts as a change, even under an unknown name. A new question that only
    // reads must be answered above, or each use would report a changed document.
    const Value result = changeNode(what, node, question);
    page_.documentDidChange();
    return result;
}

std::string WebScripts::placesOf(const WebNode& node, bool asOne) {
    const WebLayout* layout = page_.layout();
    const CGRect visible = page_.visiblePart();
    std::vector<std::string> places;
    CGRect all;
    for (const CGRect& place : layout ? layout->placesOf(node) : std::vector<CGRect>()) {
        const CGRect rect = place.movedBy(-visible.x, -visible.y);
        // The first rectangle is taken as it is, since a union with the initial one would start
        // from a place that isn't the node's.
        all = places.empty() ? rect : all.unionWith(rect);
        places.push_back(textFrom(rect));
    }
    // With no place at all, the list is an empty text.
    return asOne ? textFrom(all) : join(places, ";");
}

Value WebScripts::changeNode(const std::string& what, WebNode& node, const Array& question) {
    WebDocument& document = page_.document();
    const auto isGiven = [&](size_t index) { return question.size() > index && !question[index].isNull(); };
    // Null for an argument left out, one that is null, or an id that the document doesn't know.
    const auto nodeAt = [&](size_t index) { return isGiven(index) ? document.node(uint32_t(numberAt(question, index))) : nullptr; };
    if (what == "setText") setText(document, node, textAt(question, 2));
    if (what == "setHTML") document.setContent(node, textAt(question, 2));
    if (what == "remove") document.remove(node);
    if (what == "normalize") normalize(document, node);
    if (what == "setValue") node.enteredValue = textAt(question, 2);
    if (what == "choose") node.isChosen = question.size() > 2 && question[2].boolean();
    if (what == "insert") {
        WebNode* inserted = nodeAt(2);
        // False when there is nothing to insert or the document refuses it.
        return inserted && document.insert(*inserted, node, nodeAt(3));
    }
    if (what == "setAttribute") {
        const std::string name = textAt(question, 2);
        // These characters would end the name or the tag once the node is written as HTML:
        // "data-x" passes, "a=b" doesn't.
        const bool isName = !name.empty() && name.find_first_of("<>\"'=/ \t\r\n") == name.npos;
        // A null value removes the attribute, while "" keeps it with an empty value.
        if (isName && isGiven(3))
            node.attributes[name] = textAt(question, 3);
        else
            node.attributes.erase(name);
        return isName;
    }
    return {};
}

}  // namespace dulm
