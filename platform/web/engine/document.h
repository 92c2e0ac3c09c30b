#pragma once
#include <deque>
#include <functional>
#include <map>
#include <optional>
#include <string>
#include <vector>

namespace dulm {

/// An element or a text of a page. Lives as long as its document, also while it is no part of the page.
struct WebNode {
    uint32_t id;
    std::string tag;   // lower case; empty for a text
    std::string text;  // of a text
    std::map<std::string, std::string> attributes;
    WebNode* parent = nullptr;
    std::vector<WebNode*> children;
    // What the user has entered or chosen, once that differs from what the page says.
    std::optional<std::string> enteredValue;
    std::optional<bool> isChosen;
    uint32_t form = 0;  // the number of the one that was open where a field stands, wherever it lies; or 0

    bool isText() const { return tag.empty(); }
    bool isField() const { return tag == "input" || tag == "select" || tag == "textarea" || tag == "button"; }
    const std::string* attribute(const std::string& name) const;
    std::string attributeOr(const std::string& name, std::string other = "") const;
    std::string textContent() const;
};

/// What an HTML text says, as a tree that scripts can change. Pages come from strangers: it is cut where it becomes too much, which its end
/// then says, and what is nested too deeply lies side by side.
class WebDocument {
public:
    static constexpr size_t mostBytes = 3 << 20, mostNodes = 150'000, mostLevels = 100;

    static constexpr std::string_view beginningOnly = "<!-- beginning only -->";  // before a text whose rest hasn't come

    explicit WebDocument(std::string_view html);
    WebDocument(const WebDocument& other);  // its nodes have the same numbers

    WebNode& root() { return *root_; }  // <html>
    WebNode* head() { return childOfRoot("head"); }
    WebNode* body() { return childOfRoot("body"); }
    WebNode* node(uint32_t id) { return id < nodes_.size() ? &nodes_[id] : nullptr; }
    size_t size() const { return nodes_.size(); }
    std::string title();
    std::string letterSet;  // in which it has come, and its forms answer

    WebNode* add(std::string tag, std::string text = "");                        // no part of the page yet; null when there are too many
    bool insert(WebNode& node, WebNode& into, const WebNode* before = nullptr);  // false when that can't be
    void remove(WebNode& node);
    void setContent(WebNode& node, std::string_view html);
    static std::string contentOf(const WebNode& node);  // as HTML

    /// Each element and text below the node, in the order of the page, until the visitor says that it has enough.
    static bool visit(WebNode& node, const std::function<bool(WebNode&)>& goesOn);
    WebNode* first(const std::function<bool(const WebNode&)>& is);

private:
    WebNode* childOfRoot(const std::string& tag);
    WebNode* parse(std::string_view html);
    void takeRoom(WebNode& node);
    void sayThatMoreIsMissing(WebNode& last);
    size_t room_ = 750'000;  // left, in texts of the page engine: a third of a kilobyte each while it is laid out
    std::deque<WebNode> nodes_;
    WebNode* root_;
};

std::string htmlEscaped(std::string_view text);
bool isVoidElement(const std::string& tag);  // has no content and no end
std::string withoutExtraSpace(std::string_view text);

}  // namespace dulm
