/*
 * Keeps what a bar item has for each control state: title attributes by state, background pictures
 * by state and bar metrics together. Lookups are exact: a key without an entry gives none or null,
 * and doesn't fall back on the normal state.
 */
#include "platform/ui/bar_button_item.h"

namespace dulm {

void UIBarItem::setTitleTextAttributes(std::optional<TextAttributes> attributes, unsigned state) {
    if (attributes)
        titleAttributes_.insert_or_assign(state, std::move(*attributes));
    else
        titleAttributes_.erase(state);
}

std::optional<TextAttributes> UIBarItem::titleTextAttributesForState(unsigned state) const {
    const auto found = titleAttributes_.find(state);
    return found == titleAttributes_.end() ? std::nullopt : std::optional(found->second);
}

UIBarButtonItem::UIBarButtonItem(std::string text, UIBarButtonItemStyle style, std::optional<UIAction> action)
    : style(style), action(std::move(action)) {
    // The title belongs to the base class, so it can't stand in the initializer list.
    title = std::move(text);
}

UIBarButtonItem::UIBarButtonItem(std::shared_ptr<UIImage> picture, UIBarButtonItemStyle style, std::optional<UIAction> action)
    : style(style), action(std::move(action)) {
    image = std::move(picture);
}

UIBarButtonItem::UIBarButtonItem(std::shared_ptr<UIView> view) { customView = std::move(view); }

void UIBarButtonItem::setBackgroundImage(std::shared_ptr<UIImage> image, unsigned state, UIBarMetrics metrics) {
    // A null picture stays as an entry and isn't erased; the lookup gives null either way.
    backgroundImages_[{state, metrics}] = std::move(image);
}

std::shared_ptr<UIImage> UIBarButtonItem::backgroundImageForState(unsigned state, UIBarMetrics metrics) const {
    const auto found = backgroundImages_.find({state, metrics});
    return found == backgroundImages_.end() ? nullptr : found->second;
}

}  // namespace dulm
