/*
 * Keeps invisible strips at the edges of views and lets those that share an identifier be resized
 * together. layoutGuideWithIdentifier finds or makes a guide and pins it to its edge; on creation
 * the guide enters a shared register, through which the static setLength reaches it. The register
 * holds weak pointers, so the superviews decide how long guides live.
 */
#include "ui/framework/layout/layout_guide.h"

#include "foundation/logging/log.h"
#include "ui/framework/layout/constraints.h"

namespace dulm {

// Indexed by JEULayoutGuide::Edge, so the order here must match that of the enum.
constexpr NSLayoutAttribute attributeOfGuideEdge[] = {NSLayoutAttributeTop,   NSLayoutAttributeBottom,  NSLayoutAttributeLeft,
                                                      NSLayoutAttributeRight, NSLayoutAttributeLeading, NSLayoutAttributeTrailing};

namespace {
struct LayoutGuidesByIdentifier : NSObject {
    std::map<std::string, std::vector<std::weak_ptr<JEULayoutGuide>>> guides;
};
}  // namespace

static std::vector<std::weak_ptr<JEULayoutGuide>>& livingLayoutGuides(const std::string& identifier) {
    auto& guides = shared<LayoutGuidesByIdentifier>().guides[identifier];
    // Removes guides that have died since the last lookup, so callers can lock the remaining ones
    // without a check.
    std::erase_if(guides, [](auto& guide) { return guide.expired(); });
    return guides;
}

JEULayoutGuide::JEULayoutGuide(std::string identifier, Edge edge, double length)
    : identifier(std::move(identifier)),
      edge(edge),
      lengthConstraint_(constraintFixingLength(*this, edge <= Bottom ? NSLayoutAttributeHeight : NSLayoutAttributeWidth, length)) {
    setTranslatesAutoresizingMaskIntoConstraints(false);
    // Calls the base class, because the override never changes the state.
    UIView::setHidden(true);
    addConstraint(lengthConstraint_);
}

// Registers here and not in the constructor, since a weak pointer to the guide needs its shared
// owner to exist.
void JEULayoutGuide::didMake() {
    UIView::didMake();
    livingLayoutGuides(identifier).push_back(weak(this));
}

void JEULayoutGuide::setLength(double length, const std::string& identifier) {
    for (auto& guide : livingLayoutGuides(identifier)) guide.lock()->setLength(length);
}

void JEULayoutGuide::setHidden(bool hidden) {
    if (!hidden) logError("Attempted to unhide layout guide with identifier: %@", identifier);
}

std::shared_ptr<JEULayoutGuide> existingLayoutGuideWithIdentifier(const UIView& view, const std::string& identifier) {
    // Searches the direct subviews only, so a guide deeper down isn't found.
    for (auto& subview : view.subviews())
        if (auto guide = std::dynamic_pointer_cast<JEULayoutGuide>(subview); guide && guide->identifier == identifier) return guide;
    return nullptr;
}

std::shared_ptr<JEULayoutGuide> layoutGuideWithIdentifier(UIView& view, const std::string& identifier, JEULayoutGuide::Edge edge,
                                                          double length) {
    if (auto existing = existingLayoutGuideWithIdentifier(view, identifier)) return existing;
    const auto guide = make<JEULayoutGuide>(identifier, edge, length);
    view.addSubview(guide);
    const NSLayoutAttribute pinned = attributeOfGuideEdge[edge];
    // Fixes one edge; together with the length this leaves the strip's extent along that edge
    // open.
    view.addConstraint(make<NSLayoutConstraint>(guide.get(), pinned, NSLayoutRelationEqual, &view, pinned));
    return guide;
}

}  // namespace dulm
