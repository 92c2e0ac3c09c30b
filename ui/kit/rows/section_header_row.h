/*
 * Declares the heading row of a section and its view. The view inherits its layout from the text
 * row and overrides what makes it a header: it can shrink its title, is spoken as a header and
 * takes no touches.
 */
#pragma once
#include "ui/kit/rows/text_row.h"

namespace dulm {

/// The title above a section. Main thread.
class FUESectionHeaderContentViewObject : public FUETextContentViewObject {
public:
    explicit FUESectionHeaderContentViewObject(std::string title = "", std::string subtitle = "", std::shared_ptr<UIImage> image = nullptr);
    ContentViewClass contentViewClass() const override;
};

class FUESectionHeaderContentView : public FUETextContentView {
public:
    using FUETextContentView::FUETextContentView;
    // A minimum above 0 is what allows a title of one line to shrink; it never gets smaller than
    // this.
    double minimumTextFontSize() const override { return FUEResources::sharedInstance().minimumCardHeaderFontSize(); }
    // Fixed for every header, whatever traits the row object carries.
    uint64_t accessibilityTraits() const override { return UIAccessibilityTraitHeader; }
    std::optional<std::string> accessibilityLabel() const override { return spokenLabels(); }
    bool isUserInteractionEnabled() const override { return false; }
    void layoutSubviews() override;

protected:
    void didMake() override;
};

}  // namespace dulm
