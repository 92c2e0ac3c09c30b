/*
 * Pairs a row object, which holds the range, the starting value and a block, with the view that
 * displays it. The object's numbers go into the slider when the view is updated, and the user's
 * changes come back through the block.
 */
#pragma once
#include "platform/ui/controls/slider.h"
#include "ui/kit/rows/text_row.h"

namespace dulm {

/// A row with a slider and its number, for screens that help debugging. Main thread.
class JEUDebugSliderContentViewObject : public FUETextContentViewObject {
public:
    // OneDecimal rounds just the text, while WholeNumber moves the slider itself to the whole
    // number.
    enum ValueType : uint64_t { OneDecimal, WholeNumber };
    JEUDebugSliderContentViewObject(std::string title, ValueType valueType, double value, double minimum, double maximum)
        : FUETextContentViewObject(std::move(title)), valueType(valueType), value(value), minimumValue(minimum), maximumValue(maximum) {}
    ContentViewClass contentViewClass() const override;

    ValueType valueType;
    double value, minimumValue, maximumValue;  // the slider doesn't change them: it tells the block
    // Gets the value after snapping; it may be left empty.
    std::function<void(JEUDebugSliderContentViewObject& object, double value)> sliderBlock;
};

class JEUDebugSliderContentView : public FUETextContentView {
public:
    using FUETextContentView::FUETextContentView;
    const std::shared_ptr<UISlider> slider = make<UISlider>();

    void updateViewWithObject(const std::shared_ptr<NSObject>& object) override;
    void prepareForReuse() override;
    CGRect boundsForText() const override;
    void layoutSubviews() override;

protected:
    void didMake() override;

private:
    CGRect sliderFrame() const;
    void sliderValueChanged();
    void updateSlider(const JEUDebugSliderContentViewObject& row);
    void nameForAccessibility(const std::optional<std::string>& identifier, const std::optional<std::string>& label);
};

}  // namespace dulm
