#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "platform/base/value.h"
#include "platform/dispatch/process.h"

namespace dulm {

enum UIAccessibilityTraits : uint64_t {
    UIAccessibilityTraitNone = 0,
    UIAccessibilityTraitButton = 1,
    UIAccessibilityTraitLink = 2,
    UIAccessibilityTraitImage = 4,
    UIAccessibilityTraitSelected = 8,
    UIAccessibilityTraitStaticText = 64,
    UIAccessibilityTraitNotEnabled = 256,
    UIAccessibilityTraitAdjustable = 4096,
    UIAccessibilityTraitHeader = 65536
};

/// What a screen reader tells of a part of the screen, and by what name tests find it.
class UIAccessibility {
public:
    virtual ~UIAccessibility() = default;
    virtual bool isAccessibilityElement() const { return isElement_; }
    void setIsAccessibilityElement(bool is) { isElement_ = is; }
    virtual std::optional<std::string> accessibilityLabel() const { return label_; }
    virtual void setAccessibilityLabel(std::optional<std::string> label) { label_ = std::move(label); }
    virtual std::optional<std::string> accessibilityValue() const { return value_; }
    virtual void setAccessibilityValue(std::optional<std::string> value) { value_ = std::move(value); }
    virtual std::optional<std::string> accessibilityHint() const { return hint_; }
    virtual void setAccessibilityHint(std::optional<std::string> hint) { hint_ = std::move(hint); }
    virtual std::optional<std::string> accessibilityIdentifier() const { return identifier_; }
    virtual void setAccessibilityIdentifier(std::optional<std::string> identifier) { identifier_ = std::move(identifier); }
    virtual uint64_t accessibilityTraits() const { return traits_; }
    virtual void setAccessibilityTraits(uint64_t traits) { traits_ = traits; }

    bool accessibilityElementsHidden = false;  // nothing inside is told
    bool accessibilityViewIsModal = false;     // nothing beside it is told

private:
    bool isElement_ = false;
    std::optional<std::string> label_, value_, hint_, identifier_;
    uint64_t traits_ = UIAccessibilityTraitNone;
};

enum UIAccessibilityNotification {
    UIAccessibilityScreenChangedNotification = 1000,
    UIAccessibilityLayoutChangedNotification = 1001,
    UIAccessibilityAnnouncementNotification = 1008
};

/// The screen reader: whether the user has switched it on, and what it was told.
class UIScreenReader : public NSObject {
public:
    static UIScreenReader& current() { return shared<UIScreenReader>(); }
    struct Event {
        UIAccessibilityNotification notification;
        Value argument;  // a text to read out, or the element to go to
    };
    bool isRunning = false;
    std::vector<Event> events;
};

inline bool UIAccessibilityIsVoiceOverRunning() { return UIScreenReader::current().isRunning; }
inline void UIAccessibilityPostNotification(UIAccessibilityNotification notification, Value argument = {}) {
    UIScreenReader::current().events.push_back({notification, std::move(argument)});
}

}  // namespace dulm
