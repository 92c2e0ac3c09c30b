#pragma once
#include <litehtml/litehtml.h>

#include "platform/web/engine/layout.h"

namespace dulm {

/// Where the nodes of a page are, once it is laid out, and which of them a finger or a reader looks for. Nodes that have come since are
/// where their parents are.
class PagePlaces {
public:
    explicit PagePlaces(size_t nodes) : elements_(nodes) {}
    void add(const WebNode& node, std::shared_ptr<litehtml::element> element) { elements_[node.id] = std::move(element); }
    // Once everything has its place
    void clearFieldsOfLabels(WebDocument& page);
    void find(WebDocument& page);

    std::vector<CGRect> placesOf(const WebNode& node) const;
    std::vector<WebLayout::Place> placesIn(const CGRect& part, WebDocument& page) const;
    std::optional<WebLayout::Place> placeOf(const WebNode& control, WebDocument& page) const;

private:
    using Place = WebLayout::Place;
    struct Spot {
        uint32_t node;
        Place::Kind kind;
        float top, bottom;
    };
    enum HoldsText : uint8_t { Unknown, Yes, No };

    bool isShown(const WebNode& node) const;
    bool holdsText(const WebNode& node);
    Place placeFrom(const Spot& spot, WebDocument& page, size_t& letters) const;
    void gatherText(const WebNode& node, Place::Kind kind, size_t& letters, std::string& text) const;

    std::vector<std::shared_ptr<litehtml::element>> elements_;  // by node
    std::vector<HoldsText> holdText_;                           // by node
    std::vector<Spot> spots_;                                   // in the order of the page
    std::map<uint32_t, uint32_t> labelsOfEmpty_;                // by the fields that say them
};

}  // namespace dulm
