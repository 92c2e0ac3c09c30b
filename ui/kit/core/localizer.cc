#include "ui/kit/core/localizer.h"

#include "platform/text/strings_table.h"
#include "platform/ui/text_field.h"
#include "platform/ui/view_controller.h"

namespace dulm {

constexpr const char* missing = "__BVK_NOT_FOUND__";

std::optional<std::string> BVKUILocalizer::localizedStringForString(std::string_view text) const {
    if (!text.starts_with("^")) return std::nullopt;
    const std::string localized = localizedStringForKey(text.substr(1), missing, "Localizable", bundle_);
    return localized == missing ? std::nullopt : std::optional(localized);
}

void BVKUILocalizer::localizeObject(NSObject& object, bool recursively) const {
    if (auto* controller = dynamic_cast<UIViewController*>(&object))
        localizeObject(*controller->view(), recursively);
    else if (auto* toolbar = dynamic_cast<UIToolbar*>(&object))
        localizeToolbar(*toolbar);
    else if (auto* segments = dynamic_cast<UISegmentedControl*>(&object))
        localizeSegmentedControl(*segments);
    else if (auto* view = dynamic_cast<UIView*>(&object))
        localizeView(*view, recursively);
}

void BVKUILocalizer::localizeView(UIView& view, bool recursively) const {
    localizeAccessibility(view);
    if (recursively)
        for (auto& subview : std::vector(view.subviews())) localizeObject(*subview);
    if (auto* button = dynamic_cast<UIButton*>(&view)) localizeButton(*button);
    localizeTexts(view);
}

void BVKUILocalizer::localizeTexts(UIView& view) const {
    if (auto* label = dynamic_cast<UILabel*>(&view))
        if (const auto text = localizedStringForString(label->text())) label->setText(*text);
    if (auto* field = dynamic_cast<UITextField*>(&view)) {
        if (const auto text = localizedStringForString(field->text())) field->setText(*text);
        if (const auto text = localizedStringForString(field->placeholder())) field->setPlaceholder(*text);
    }
}

void BVKUILocalizer::localizeToolbar(UIToolbar& toolbar) const {
    for (auto& item : toolbar.items())
        if (const auto title = localizedStringForString(item->title.get())) item->title = *title;
}

void BVKUILocalizer::localizeSegmentedControl(UISegmentedControl& control) const {
    for (size_t i = 0; i < control.numberOfSegments(); ++i)
        if (const auto title = localizedStringForString(control.titleForSegmentAtIndex(i))) control.setTitle(*title, i);
}

void BVKUILocalizer::localizeButton(UIButton& button) const {
    for (const unsigned state : {UIControlStateNormal, UIControlStateHighlighted, UIControlStateDisabled, UIControlStateSelected})
        if (const auto title = localizedStringForString(button.titleForState(state).value_or(""))) button.setTitle(title, state);
}

void BVKUILocalizer::localizeAccessibility(UIAccessibility& element) const {
    if (const auto hint = localizedStringForString(element.accessibilityHint().value_or(""))) element.setAccessibilityHint(hint);
    if (const auto label = localizedStringForString(element.accessibilityLabel().value_or(""))) element.setAccessibilityLabel(label);
    if (const auto value = localizedStringForString(element.accessibilityValue().value_or(""))) element.setAccessibilityValue(value);
}

}  // namespace dulm
