#pragma once
#include "platform/ui/segmented_control.h"
#include "platform/ui/toolbar.h"

namespace dulm {

/// Puts the user's language into a tree of views that was laid out with keys: a text "^Done" becomes what the table of texts has for
/// "Done". Any other text stays, and so does a key that the table hasn't got.
class BVKUILocalizer : public NSObject {
public:
    /// The folder among the resources whose texts are meant ("QuembaKitCore.bundle"); empty: the program's own.
    explicit BVKUILocalizer(std::string bundle = "") : bundle_(std::move(bundle)) {}

    std::optional<std::string> localizedStringForString(std::string_view text) const;
    void localizeObject(NSObject& object, bool recursively = true) const;  // a view, or a controller, which stands for its view
    void localizeView(UIView& view, bool recursively = true) const;

private:
    void localizeToolbar(UIToolbar& toolbar) const;
    void localizeSegmentedControl(UISegmentedControl& control) const;
    void localizeButton(UIButton& button) const;
    void localizeTexts(UIView& view) const;
    void localizeAccessibility(UIAccessibility& element) const;
    const std::string bundle_;
};

}  // namespace dulm
