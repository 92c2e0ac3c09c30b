#pragma once
#include "ui/kit/rows/text_row.h"

namespace dulm {

/// A title on the left and a value, its subtitle, on the right, which share the width by weights. Main thread.
class FUEWeightedValueContentViewObject : public FUETextContentViewObject {
public:
    using FUETextContentViewObject::FUETextContentViewObject;
    ContentViewClass contentViewClass() const override;

    double leftTextWeight = -1, rightTextWeight = -1;  // below 0: the view class's
    bool accessibilityLabelIsAllLabels = true;         // else a screen reader takes the title as the label, and the value as its value
};

class FUEWeightedValueContentView : public FUETextContentView {
public:
    using FUETextContentView::FUETextContentView;

    enum ViewToExpand { ExpandNeither, ExpandText, ExpandDetailText };  // which takes the width that the other doesn't need
    virtual ViewToExpand viewToExpandIfNecessary() const { return ExpandNeither; }
    virtual double leftTextWeight() const { return 1; }
    virtual double rightTextWeight() const { return 1; }
    virtual double leftTextWeightFromObject(const NSObject& object) const;
    virtual double rightTextWeightFromObject(const NSObject& object) const;

    struct Widths {
        double left = 0, right = 0;
    };
    Widths calculateMaxWidths(const NSObject& object, double width) const;   // by the weights alone
    Widths calculateTextWidths(const NSObject& object, double width) const;  // after one has taken what the other leaves

    std::optional<double> heightForObject(const NSObject& object, double width) const override;
    void layoutSubviews() override;
    std::optional<std::string> accessibilityLabel() const override;
    std::optional<std::string> accessibilityValue() const override;

protected:
    void didMake() override;

private:
    MeasuredText measureTitle(const NSObject& object, double width) const;
    MeasuredText measureValue(const NSObject& object, double width) const;
    bool speaksAllLabels() const;
};

}  // namespace dulm
