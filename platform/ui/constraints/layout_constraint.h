#pragma once
#include <map>

#include "platform/ui/view.h"

namespace dulm {

enum NSLayoutAttribute {
    NSLayoutAttributeNotAnAttribute,
    NSLayoutAttributeLeft,
    NSLayoutAttributeRight,
    NSLayoutAttributeTop,
    NSLayoutAttributeBottom,
    NSLayoutAttributeLeading,
    NSLayoutAttributeTrailing,
    NSLayoutAttributeWidth,
    NSLayoutAttributeHeight,
    NSLayoutAttributeCenterX,
    NSLayoutAttributeCenterY,
    NSLayoutAttributeBaseline
};

enum NSLayoutRelation { NSLayoutRelationLessThanOrEqual = -1, NSLayoutRelationEqual = 0, NSLayoutRelationGreaterThanOrEqual = 1 };

enum NSLayoutFormatOptions : unsigned {  // what all views of a visual format have in common
    NSLayoutFormatAlignAllLeft = 1 << NSLayoutAttributeLeft,
    NSLayoutFormatAlignAllRight = 1 << NSLayoutAttributeRight,
    NSLayoutFormatAlignAllTop = 1 << NSLayoutAttributeTop,
    NSLayoutFormatAlignAllBottom = 1 << NSLayoutAttributeBottom,
    NSLayoutFormatAlignAllLeading = 1 << NSLayoutAttributeLeading,
    NSLayoutFormatAlignAllTrailing = 1 << NSLayoutAttributeTrailing,
    NSLayoutFormatAlignAllCenterX = 1 << NSLayoutAttributeCenterX,
    NSLayoutFormatAlignAllCenterY = 1 << NSLayoutAttributeCenterY,
    NSLayoutFormatAlignAllBaseline = 1 << NSLayoutAttributeBaseline
};

inline constexpr double UILayoutPriorityRequired = 1000, UILayoutPriorityDefaultHigh = 750, UILayoutPriorityDefaultLow = 250,
                        UILayoutPriorityFittingSizeLevel = 50;
inline constexpr CGSize UILayoutFittingCompressedSize{0, 0}, UILayoutFittingExpandedSize{10000, 10000};

/// first item's attribute = (or ≤, ≥) multiplier × second item's attribute + constant. It counts once a view holds it: both items
/// must be that view or lie in it. It places the views that don't translate their autoresizing mask; the frames of the others
/// are given. Of required constraints that can't all hold, the later one is left out, with a complaint. Main thread.
///
/// Between a scroll view and a view inside it, the scroll view's edges are those of its content, which gets its size from them.
/// A constraint doesn't keep its items alive, and may be made in their constructors.
class NSLayoutConstraint : public NSObject {
public:
    NSLayoutConstraint(UIView* firstItem, NSLayoutAttribute firstAttribute, NSLayoutRelation relation, UIView* secondItem,
                       NSLayoutAttribute secondAttribute, double multiplier = 1, double constant = 0);

    /// "H:|-(margin)-[icon(24)]-[title(>=icon@750)]-|": `|` is the superview, `-` alone the usual distance (8, and 20 to the superview).
    /// Raises NSInvalidArgumentException for a format that can't be read or that names what isn't given.
    static NSLayoutConstraints constraintsWithVisualFormat(const std::string& format, unsigned options,
                                                           const std::map<std::string, double>& metrics,
                                                           const std::map<std::string, std::shared_ptr<UIView>>& views);

    UIView* firstItem() const;   // null once it has gone
    UIView* secondItem() const;  // null without one
    const NSLayoutAttribute firstAttribute, secondAttribute;
    const NSLayoutRelation relation;
    const double multiplier;
    double constant() const { return constant_; }
    void setConstant(double constant);
    double priority() const { return priority_; }
    void setPriority(double priority);

    bool isActive() const { return !holder_.expired(); }
    void setActive(bool active);  // gives it to the nearest view that has both items in it
    static void activateConstraints(const NSLayoutConstraints& constraints);
    static void deactivateConstraints(const NSLayoutConstraints& constraints);
    std::string description() const override;

private:
    friend class UIView;
    friend class LayoutEngine;
    bool liesIn(const UIView& view) const;
    void changed();

    std::weak_ptr<LayoutItem> first_, second_, holder_;
    double constant_, priority_ = UILayoutPriorityRequired;
    uint64_t serial_ = 0;  // in the order in which they became active
};

}  // namespace dulm
