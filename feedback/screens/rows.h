#pragma once
#include "feedback/screens/resources.h"
#include "ui/kit/rows/text_row.h"

namespace dulm {

// The rows that the feedback screens add to the kit's. Main thread.

/// Gives a row the fonts, colours and spacing of the form or the preview. Beside such a picture its text begins where all others do.
void FBKStyleContentObject(FUETextContentViewObject& object, const FBKResources::RowLooks& looks,
                           const std::shared_ptr<UIImage>& image = nullptr);
constexpr double feedbackTextIndent = 72;

/// A row of the application's own at the end of the form.
class FBKCustomActionContentViewObject : public FUETextContentViewObject {
public:
    using FUETextContentViewObject::FUETextContentViewObject;

    std::weak_ptr<NSObject> target;  // nothing happens once it has gone
    std::function<void(const Value& context)> action;
    Value actionContext;
    void sendActionSoon() const;
};
using FKCustomActionContentViewObject = FBKCustomActionContentViewObject;

/// An attachment in the preview; its title is its key.
class FBKApplicationSpecificDataObject : public FUETextContentViewObject {
public:
    using FUETextContentViewObject::FUETextContentViewObject;
};

/// Shows the row's picture below its text, no wider than the row.
class FBKScreenshotContentView : public FUETextContentView {
public:
    using FUETextContentView::FUETextContentView;
    static double scaleFactorForImage(const std::shared_ptr<UIImage>& image, double width);

    UIEdgeInsets textInsetsFromObject(const NSObject&) const override { return {}; }
    double textHeightForObject(const NSObject& object, double width) const override;
    CGRect boundsForText() const override;
    void layoutSubviews() override;

protected:
    virtual double gapBelowText(const UIFont& font) const { return 12 + font.descender(); }

private:
    struct TextBlock {
        double height, gap;
    };
    TextBlock measureTextBlock(const NSObject& object, double width) const;
};

class FBKScreenshotContentViewObject : public FUETextContentViewObject {
public:
    using FUETextContentViewObject::FUETextContentViewObject;
    ContentViewClass contentViewClass() const override { return ContentViewClass::of<FBKScreenshotContentView>(); }
};

}  // namespace dulm
