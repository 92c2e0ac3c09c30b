#pragma once
#include <map>

#include "platform/base/property.h"
#include "platform/ui/control.h"

namespace dulm {

enum UIBarButtonItemStyle { UIBarButtonItemStylePlain, UIBarButtonItemStyleBordered, UIBarButtonItemStyleDone };
enum UIBarMetrics { UIBarMetricsDefault, UIBarMetricsCompact };

/// What all items of bars have. Whoever shows an item watches these.
class UIBarItem : public NSObject, public UIAccessibility {
public:
    Property<std::string> title;
    Property<std::shared_ptr<UIImage>> image;
    Property<UIEdgeInsets> imageInsets;
    Property<bool> enabled = true;
    Property<std::optional<std::string>> spokenLabel, spokenValue;  // what the next four read and write
    int64_t tag = 0;

    std::optional<std::string> accessibilityLabel() const override { return spokenLabel.get(); }
    void setAccessibilityLabel(std::optional<std::string> label) override { spokenLabel = std::move(label); }
    std::optional<std::string> accessibilityValue() const override { return spokenValue.get(); }
    void setAccessibilityValue(std::optional<std::string> value) override { spokenValue = std::move(value); }

    void setTitleTextAttributes(std::optional<TextAttributes> attributes, unsigned state);
    std::optional<TextAttributes> titleTextAttributesForState(unsigned state) const;

private:
    std::map<unsigned, TextAttributes> titleAttributes_;
};

/// A button in a navigation bar or toolbar: a title, a picture or a view of its own.
class UIBarButtonItem : public UIBarItem {
public:
    UIBarButtonItem() = default;
    UIBarButtonItem(std::string title, UIBarButtonItemStyle style, std::optional<UIAction> action = {});
    UIBarButtonItem(std::shared_ptr<UIImage> image, UIBarButtonItemStyle style, std::optional<UIAction> action = {});
    explicit UIBarButtonItem(std::shared_ptr<UIView> customView);

    Property<std::shared_ptr<UIView>> customView;
    Property<std::optional<UIColor>> tintColor;
    Property<double> width = 0;  // 0: as wide as it needs
    UIBarButtonItemStyle style = UIBarButtonItemStylePlain;
    std::optional<UIAction> action;

    void setBackgroundImage(std::shared_ptr<UIImage> image, unsigned state, UIBarMetrics metrics);
    std::shared_ptr<UIImage> backgroundImageForState(unsigned state, UIBarMetrics metrics) const;

private:
    std::map<std::pair<unsigned, UIBarMetrics>, std::shared_ptr<UIImage>> backgroundImages_;
};

}  // namespace dulm
