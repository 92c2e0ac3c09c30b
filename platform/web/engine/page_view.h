#pragma once
#include "platform/ui/text/text_view.h"
#include "platform/ui/text_field.h"
#include "platform/ui/touch_screen.h"
#include "platform/ui/view_controller.h"
#include "platform/web/engine/layout.h"

namespace dulm {

/// A page on the screen: pictures of its parts, and over them what a finger or a screen reader looks for. Both are made when they come into
/// sight, so that a long page takes no longer than a short one. Fields, lists and buttons are the platform's own.
class WebPageView : public UIView {
public:
    class Owner {
    public:
        virtual ~Owner() = default;
        virtual void follow(WebNode& link) = 0;
        virtual void pressButton(WebNode& button) = 0;
        virtual void pressReturn(WebNode& field) = 0;
    };

    WebPageView(WebDocument& document, Owner& owner) : document_(&document), owner_(&owner) {}
    /// What belongs to the same elements as before stays, with the keyboard and all.
    void show(std::shared_ptr<WebLayout> layout);
    void showPart(const CGRect& part);                                        // of the page
    void fieldsDidChange();                                                   // otherwise than by a finger
    void press(WebNode& node);                                                // as a finger would
    void hasJumped() { formerTaps_ = UITouchScreen::current().tapSeries(); }  // so that something else lies under the finger
    void close();                                                             // the page has gone
    const WebLayout* layout() const { return layout_.get(); }                 // that shows

private:
    class Tile;
    class TextPlace;
    class LinkPlace;
    void showTextsAndLinks(const std::vector<WebLayout::Place>& places);
    void showControls(const std::vector<WebLayout::Place>& places);
    void showControl(const WebLayout::Place& place, std::shared_ptr<UIView> known = nullptr);
    std::shared_ptr<UIView> controlOf(WebNode& node);  // also out of sight; null when it has no place
    std::shared_ptr<UIView> makeLink(const WebLayout::Place& place, const CGRect& line);
    std::shared_ptr<UIView> makeControl(WebNode& node);
    std::shared_ptr<UIView> makeField(WebNode& node, const std::string& type);
    void pressWhenTapped(WebNode& node, UIControl& control);
    void showState(WebNode& node, UIView& control);
    void chooseFrom(WebNode& select);
    std::string nameOf(const WebNode& control);

    WebDocument* document_;
    Owner* owner_;
    std::shared_ptr<WebLayout> layout_;
    std::map<std::pair<int64_t, int64_t>, std::shared_ptr<UIView>> tiles_;  // by row and column
    using Line = std::tuple<uint32_t, double, double>;                      // its node, left and top
    std::map<Line, std::shared_ptr<UIView>> places_;                        // links and texts
    std::map<uint32_t, std::shared_ptr<UIView>> controls_;                  // by node
    std::weak_ptr<UIViewController> choices_;                               // of a list, while they are offered
    std::optional<std::map<std::string, const WebNode*>> labels_;           // by the names of their fields, once one is looked for
    CGRect part_;                                                           // that shows
    std::pair<int64_t, int64_t> rows_;                                      // of tiles whose places have views
    uint64_t formerTaps_ = UITouchScreen::current().tapSeries();            // when the page came, or has jumped
    bool isTapForFormerPlace_ = false;
};

}  // namespace dulm
