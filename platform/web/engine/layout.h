#pragma once
#include <memory>

#include "platform/dispatch/process.h"
#include "platform/graphics/context.h"
#include "platform/url/url.h"
#include "platform/web/engine/document.h"

namespace dulm {

/// What a page needs besides its own text. What isn't there yet is fetched, and the page is laid out again.
class WebResources {
public:
    virtual ~WebResources() = default;
    virtual std::shared_ptr<UIImage> picture(const NSURL& /*url*/) { return nullptr; }
    virtual bool isPictureLost(const NSURL& /*url*/) { return false; }  // it never will be there, or is none that can be shown
    virtual const std::string* styleSheet(const NSURL& /*url*/) { return nullptr; }
};

/// Places of everything on a page, for one width, and the drawing of it. Points count from the top left of the page. Whoever changes the
/// document makes a new one. Any thread can make it, from a document of its own.
class WebLayout {
public:
    static constexpr size_t mostSteps = 150'000'000;  // of the engine: some seconds, and half as much again as the longest manuals take

    /// Null when a page asks for too much work.
    static std::shared_ptr<WebLayout> make(const std::shared_ptr<WebDocument>& document, const NSURL& url, CGSize view,
                                           WebResources& resources);
    /// Of a page that asks for too much: its text can still be read.
    static std::shared_ptr<WebLayout> makePlain(WebDocument& document, const NSURL& url, CGSize view, WebResources& resources);
    /// That of a long page takes a while to go, so it goes elsewhere.
    static void letGo(std::shared_ptr<WebLayout> layout);
    explicit WebLayout(std::shared_ptr<WebDocument> page) : page(std::move(page)) {}
    virtual ~WebLayout() = default;
    std::shared_ptr<WebDocument> page;  // whose nodes it tells of: a copy may give way to its original
    Duration took{};                    // to make it
    double viewWidth = 0;               // for which it was made

    /// True when some of it has come since: a new layout shows it.
    virtual bool askForMissing(WebResources& resources) = 0;

    virtual CGSize size() const = 0;
    virtual void draw(CGContext& context, const CGRect& part) = 0;  // the page's place is the context's

    /// One a line for what runs along with a text. What has come since is where its parent is.
    virtual std::vector<CGRect> placesOf(const WebNode& node) const = 0;
    virtual WebNode* nodeAt(CGPoint point) const = 0;  // the front-most element
    virtual std::vector<WebNode*> select(const std::string& selector, const WebNode* inside = nullptr) const = 0;

    /// What takes a finger or holds a text.
    struct Place {
        enum Kind { Text, Link, Label, Control } kind;
        WebNode* node;
        std::vector<CGRect> rects;  // none is empty; one for each line of a link or a label
        std::string text;           // without that of texts inside that are places of their own; of an empty field the label in it
        UIColor textColor = UIColor::blackColor();
        double fontSize = 16;
    };
    virtual std::vector<Place> placesIn(const CGRect& part) const = 0;       // in the order of the page; of links only those lines
    virtual std::optional<Place> placeOf(const WebNode& control) const = 0;  // wherever that is
    virtual NSURL baseURL() const = 0;                                       // of its links

    CGRect frameOf(const WebNode& node) const;  // around all its places

    /// What stands at some place, to be found again in another layout of the page, such as for a turned phone.
    struct Mark {
        uint32_t node = 0;
        CGPoint point;
        double above = 0, height = 0;  // what of the node lies above the place, and all of it
    };
    Mark markAt(CGPoint point) const;
    CGPoint placeOf(const Mark& mark) const;
};

enum class WebControl { None, Check, List, Button, Line, Text };  // something to fill in or press
WebControl kindOfControl(const WebNode& node);
inline bool isWebControl(const WebNode& node) { return kindOfControl(node) != WebControl::None; }
std::string titleOfWebButton(const WebNode& node);

}  // namespace dulm
