#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "platform/base/geometry.h"
#include "platform/base/value.h"
#include "platform/dispatch/process.h"

namespace dulm {

enum UIAccessibilityTraits : uint64_t {
    UIAccessibilityTraitNone = 0,
    UIAccessibilityTraitButton = 1,
    UIAccessibilityTraitLink = 2,
    UIAccessibilityTraitImage = 4,
    UIAccessibilityTraitSelected = 8,
    UIAccessibilityTraitPlaysSound = 16,
    UIAccessibilityTraitStaticText = 64,
    UIAccessibilityTraitNotEnabled = 256,
    UIAccessibilityTraitSearchField = 1024,
    UIAccessibilityTraitStartsMediaSession = 2048,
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

    virtual CGRect accessibilityFrame() const { return frame_; }  // on the screen; a view's own place unless it is given one
    void setAccessibilityFrame(const CGRect& frame) { frame_ = frame; }

    // What is read inside it, in this order. Without a list: a view's subviews. A class answers either the list or the two questions.
    using Element = std::shared_ptr<UIAccessibility>;
    using Elements = std::vector<Element>;
    virtual std::optional<Elements> accessibilityElements() const { return elements_; }
    void setAccessibilityElements(std::optional<Elements> elements) { elements_ = std::move(elements); }
    virtual size_t accessibilityElementCount() const;
    virtual Element accessibilityElementAtIndex(size_t index) const;  // null beyond the end
    virtual std::optional<size_t> indexOfAccessibilityElement(const UIAccessibility* element) const;

    /// The user scrubs with two fingers to get out of where they are. False: the next responder is asked.
    virtual bool accessibilityPerformEscape() { return false; }

    bool accessibilityElementsHidden = false;  // nothing inside is told
    bool accessibilityViewIsModal = false;     // nothing beside it is told

private:
    bool isElement_ = false;
    std::optional<std::string> label_, value_, hint_, identifier_;
    uint64_t traits_ = UIAccessibilityTraitNone;
    CGRect frame_;
    std::optional<Elements> elements_;
};

/// Something to be read that isn't a view of its own, such as a link in a text.
class UIAccessibilityElement : public NSObject, public UIAccessibility {
public:
    UIAccessibilityElement() { setIsAccessibilityElement(true); }
};

/// An element with a longer text, which is read line by line.
class UIAccessibilityReadingContent {
public:
    virtual ~UIAccessibilityReadingContent() = default;
    virtual std::optional<size_t> accessibilityLineNumberForPoint(CGPoint point) const = 0;
    virtual std::string accessibilityContentForLineNumber(size_t line) const = 0;
    virtual CGRect accessibilityFrameForLineNumber(size_t line) const = 0;  // on the screen
    virtual std::string accessibilityPageContent() const = 0;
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

    UIAccessibility::Elements elements() const;  // all that it would read, in that order. Main thread, like the next
    bool performEscape() const;                  // from the first of them up; false when nobody has a way out
};

inline bool UIAccessibilityIsVoiceOverRunning() { return UIScreenReader::current().isRunning; }
inline void UIAccessibilityPostNotification(UIAccessibilityNotification notification, Value argument = {}) {
    UIScreenReader::current().events.push_back({notification, std::move(argument)});
}

}  // namespace dulm
