/*
 * Works out what a screen reader would read, and in what order, from the tree of views and the
 * elements they list. ofScreen lays out the main screen and starts with its windows; read and
 * readViews then call each other down the tree and fill one reading. performEscape makes such a
 * reading afresh and asks from its start view up the responder chain until somebody accepts.
 */
#include "platform/ui/accessibility.h"

#include "platform/ui/view_controller.h"

namespace dulm {

size_t UIAccessibility::accessibilityElementCount() const { return accessibilityElements().value_or(Elements()).size(); }

UIAccessibility::Element UIAccessibility::accessibilityElementAtIndex(size_t index) const {
    const auto elements = accessibilityElements();
    return elements && index < elements->size() ? (*elements)[index] : nullptr;
}

std::optional<size_t> UIAccessibility::indexOfAccessibilityElement(const UIAccessibility* element) const {
    for (size_t i = 0; i < accessibilityElementCount(); ++i)
        if (accessibilityElementAtIndex(i).get() == element) return i;
    return std::nullopt;
}

/// What a screen reader finds, and the view in which it has found the first.
struct ScreenReading {
    UIAccessibility::Elements elements;
    std::shared_ptr<UIView> start;

    static ScreenReading ofScreen();
    void read(const UIAccessibility::Element& element);
    void readViews(const std::vector<std::shared_ptr<UIView>>& views);
};

static bool isThereToBeRead(const UIView& view) { return !view.isHidden() && view.alpha() >= 0.01; }

ScreenReading ScreenReading::ofScreen() {
    UIScreen& screen = UIScreen::mainScreen();
    // Views are sorted by their frames, which layout has to bring up to date first.
    screen.layoutIfNeeded();
    ScreenReading reading;
    reading.readViews({screen.windows().begin(), screen.windows().end()});
    return reading;
}

void ScreenReading::read(const UIAccessibility::Element& element) {
    const auto view = std::dynamic_pointer_cast<UIView>(element);
    if (!element || element->accessibilityElementsHidden || (view && !isThereToBeRead(*view))) return;
    // Replaced at each view entered until an element is found, so it ends as the last view entered
    // before the first element.
    if (view && elements.empty()) start = view;
    if (element->isAccessibilityElement()) return elements.push_back(element);
    const size_t count = element->accessibilityElementCount();
    for (size_t i = 0; i < count; ++i) read(element->accessibilityElementAtIndex(i));
    // An empty list, unlike none, means that nothing is to be read here, so the subviews are then
    // left out.
    if (view && !count && !view->accessibilityElements()) readViews(view->subviews());
}

void ScreenReading::readViews(const std::vector<std::shared_ptr<UIView>>& views) {
    // Sought from the back, so the last of several visible modal views wins, and its siblings
    // aren't read.
    const auto modal =
        std::find_if(views.rbegin(), views.rend(), [](auto& view) { return view->accessibilityViewIsModal && isThereToBeRead(*view); });
    if (modal != views.rend()) return read(*modal);
    auto sorted = views;
    const auto placeOf = [](auto& view) { return std::pair(view->frame().y, view->frame().x); };
    // Top to bottom, then left to right; views at the same place keep their order.
    std::stable_sort(sorted.begin(), sorted.end(), [&](auto& a, auto& b) { return placeOf(a) < placeOf(b); });
    for (auto& view : sorted) read(view);
}

UIAccessibility::Elements UIScreenReader::elements() const { return ScreenReading::ofScreen().elements; }

bool UIScreenReader::performEscape() const {
    for (std::shared_ptr<UIResponder> responder = ScreenReading::ofScreen().start; responder; responder = responder->nextResponder())
        if (auto* asked = dynamic_cast<UIAccessibility*>(responder.get()); asked && asked->accessibilityPerformEscape()) return true;
    return false;
}

}  // namespace dulm
