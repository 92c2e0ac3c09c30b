/*
 * Keeps image references and background colours per control state, and pushes what fits the
 * current state into UIButton. Setters of references load at once only for the state the button is
 * in; the rest are resolved when enabled, highlighted or selected is set, through
 * updateLayoutForState().
 */
#include "ui/framework/buttons/button.h"

#include "ui/framework/additions/buttons.h"

namespace dulm {

// Looks for the exact combination of state bits, then for the normal state. With entries for
// normal and selected, a button that is both selected and highlighted gets the normal one.
template <class T>
static std::optional<T> entryForStateOrNormal(const std::map<unsigned, T>& table, unsigned state) {
    auto found = table.find(state);
    if (found == table.end()) found = table.find(UIControlStateNormal);
    return found == table.end() ? std::nullopt : std::optional(found->second);
}

void JEUButton::keep(References& references, const Reference& reference, unsigned state) {
    // emplace() doesn't overwrite, so the old entry has to go first. An empty reference thereby
    // just removes it, and the state falls back to the normal one.
    references.erase(state);
    if (reference) references.emplace(state, loader ? reference->referenceWithLoader(loader) : *reference);
}

std::shared_ptr<UIImage> JEUButton::imageFromDict(const References& references, unsigned state) {
    const Reference reference = entryForStateOrNormal(references, state);
    return reference ? reference->image() : nullptr;
}

void JEUButton::setImageReference(const Reference& reference, unsigned state) {
    keep(imageReferences_, reference, state);
    if (state == this->state()) setImage(imageFromDict(imageReferences_, state), state);
}

void JEUButton::setBackgroundImageReference(const Reference& reference, unsigned state) {
    keep(backgroundImageReferences_, reference, state);
    if (state == this->state()) setBackgroundImage(imageFromDict(backgroundImageReferences_, state), state);
}

void JEUButton::setSelectedAndHighlightedImageReference(const Reference& reference) {
    for (const unsigned state : JEUSelectedAndHighlightedStates) setImageReference(reference, state);
}

void JEUButton::setSelectedAndHighlightedBackgroundImageReference(const Reference& reference) {
    for (const unsigned state : JEUSelectedAndHighlightedStates) setBackgroundImageReference(reference, state);
}

void JEUButton::setBackgroundColor(const std::optional<UIColor>& color, unsigned state) {
    backgroundColors_.erase(state);
    if (color) backgroundColors_.emplace(state, *color);
}

std::shared_ptr<UIImage> JEUButton::imageForState(unsigned state) const {
    const auto image = imageFromDict(imageReferences_, state);
    // UIButton's own image serves when there is no reference or its file isn't found.
    return image ? image : UIButton::imageForState(state);
}

std::shared_ptr<UIImage> JEUButton::backgroundImageForState(unsigned state) const {
    const auto image = imageFromDict(backgroundImageReferences_, state);
    return image ? image : UIButton::backgroundImageForState(state);
}

void JEUButton::updateLayoutForState() {
    setImage(imageForState(state()), state());
    setBackgroundImage(backgroundImageForState(state()), state());
    // With no entry for the state or the normal one this clears the colour, including one set
    // without a state.
    setBackgroundColor(entryForStateOrNormal(backgroundColors_, state()));
}

void JEUButton::setEnabled(bool enabled) {
    // The base goes first, so that state() already includes the change when the layout is updated.
    UIButton::setEnabled(enabled);
    updateLayoutForState();
}

void JEUButton::setHighlighted(bool highlighted) {
    UIButton::setHighlighted(highlighted);
    updateLayoutForState();
}

void JEUButton::setSelected(bool selected) {
    UIButton::setSelected(selected);
    updateLayoutForState();
}

}  // namespace dulm
