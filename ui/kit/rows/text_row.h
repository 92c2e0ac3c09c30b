#pragma once
#include "platform/ui/control.h"
#include "platform/ui/image_view.h"
#include "ui/kit/core/typography.h"
#include "ui/kit/rows/content_view.h"
#include "ui/kit/rows/row_resources.h"
#include "ui/kit/rows/text_measure.h"
#include "ui/kit/table_model/cell_objects.h"

namespace dulm {

/// A row with a title, a detail under it and a picture before them; most other rows derive from it. A change shows when the row is
/// reloaded. What a screen reader says of the row is set here, too. Main thread.
class FUETextContentViewObject : public SubtitleCellObject, public FUEContentViewObject, public UIAccessibility {
public:
    explicit FUETextContentViewObject(std::string title = "", std::string subtitle = "", std::shared_ptr<UIImage> image = nullptr,
                                      uint64_t accessibilityTraits = UIAccessibilityTraitNone);
    ContentViewClass contentViewClass() const override;
    CellClass cellClass() const override;  // in a table: a card cell
    UITableViewCellStyle cellStyle() const override { return UITableViewCellStyleDefault; }

    static constexpr int64_t linesOfViewClass = -1;
    static constexpr double defaultImageMargin = 10;

    bool shouldLayoutForRTL = true;
    bool enabled = true;                             // else it is dimmed and takes no touches
    std::optional<UIFont> textFont, detailTextFont;  // none: the view class's
    double textMinimumScaleFactor = 0;               // only kept: the view asks its class
    std::optional<UIColor> textColor = FUEResources::sharedInstance().darkTextColor();
    std::optional<UIColor> detailTextColor = FUEResources::sharedInstance().lightTextColor();
    int64_t numberOfTextLines = linesOfViewClass, numberOfDetailTextLines = linesOfViewClass;  // 0: as many as it takes
    double imageMargin = defaultImageMargin;                                                   // between picture and text
    UIControlContentVerticalAlignment contentVerticalAlignment = UIControlContentVerticalAlignmentCenter;
    double verticalDistanceBetweenLabels = 0;
    std::optional<std::string> accessibilityLanguage;

    UIEdgeInsets padding() const;  // the view class's, until it is given one
    void setPadding(const UIEdgeInsets& padding) { padding_ = padding; }

    void setAccessibleTextColorsForBackgroundColor(const std::optional<UIColor>& color);
    std::string description() const override;

private:
    std::optional<UIEdgeInsets> padding_;
};

/// Rows of other kinds can't be disabled.
bool fue_isRowEnabled(const NSObject* row);

/// Has its row laid out again when its text changes.
class FUETextContentViewLabel : public UILabel {
public:
    void setText(const std::string& text) override;
};

/// Shows a `FUETextContentViewObject`, or any title or subtitle object of a table model. A subclass changes the looks by the hooks, which
/// both the height and the layout ask, so that the two agree. The labels are there from `didMake` on.
class FUETextContentView : public FUEBaseContentView, public LabelHooks {
public:
    using FUEBaseContentView::FUEBaseContentView;

    // Hooks: the same for all rows of the class, like those of `LabelHooks`.
    virtual UIFont textFont() const { return FUETypography::body2Font(); }
    virtual UIFont detailTextFont() const { return FUETypography::body1Font(); }
    virtual double textMinimumScaleFactor() const { return 0; }
    virtual UIEdgeInsets padding() const { return FUEResources::sharedInstance().cardContentPadding(); }
    virtual double verticalDistanceBetweenLabels() const { return 0; }
    virtual std::shared_ptr<UILabel> createTextLabel() const { return make<FUETextContentViewLabel>(); }
    virtual std::shared_ptr<UILabel> createDetailTextLabel() const { return make<FUETextContentViewLabel>(); }

    // Hooks: what the object says, else what the class does. The object may be of any class.
    virtual UIEdgeInsets paddingFromObject(const NSObject& object) const;
    virtual UIEdgeInsets textInsetsFromObject(const NSObject& object) const;  // inside the padding: room for the picture
    virtual double verticalDistanceBetweenLabelsFromObject(const NSObject& object) const;
    virtual std::shared_ptr<UIImage> imageFromObject(const NSObject& object) const;
    virtual LabelText textFromObject(const NSObject& object) const;
    virtual LabelText detailTextFromObject(const NSObject& object) const;
    virtual UIFont textFontFromObject(const NSObject& object) const;
    virtual UIFont detailTextFontFromObject(const NSObject& object) const;
    virtual int64_t numberOfTextLinesFromObject(const NSObject& object) const;
    virtual int64_t numberOfDetailTextLinesFromObject(const NSObject& object) const;
    virtual UIControlContentVerticalAlignment contentVerticalAlignmentFromObject(const NSObject& object) const;
    virtual bool shouldLayoutForRTLSettingFromObject(const NSObject& object) const;
    virtual bool enabledFromObject(const NSObject& object) const;
    virtual std::optional<UIColor> textColorFromObject(const NSObject& object) const;  // none: the label keeps its own
    virtual std::optional<UIColor> detailTextColorFromObject(const NSObject& object) const;

    std::optional<double> heightForObject(const NSObject& object, double width) const override;
    virtual double textHeightForObject(const NSObject& object, double width) const;  // the width inside the padding
    /// In whole points; `measureText` tells more.
    static double heightOfString(const LabelText& text, const LabelRules& rules, double width);

    const std::shared_ptr<UILabel>& textLabel() const { return textLabel_; }
    const std::shared_ptr<UILabel>& detailTextLabel() const { return detailTextLabel_; }
    const std::shared_ptr<UIImageView>& imageView() const { return imageView_; }
    const std::shared_ptr<UIView>& transparentOverlay() const { return transparentOverlay_; }  // while the row is disabled
    LabelText stringForTextLabel() const;
    LabelText stringForDetailTextLabel() const;
    virtual CGRect boundsForText() const;
    bool shouldLayoutForRTL() const { return shouldLayoutForRTL_; }
    virtual bool fue_shouldRelayoutSubviewsForRTL() const;
    static bool shouldTweakBackgroundColor(const std::optional<UIColor>& color);  // an opaque grey

    void updateViewWithObject(const std::shared_ptr<NSObject>& object) override;
    virtual void updateStyleWithEnabled(bool enabled);
    void prepareForReuse() override;
    void setHighlighted(bool highlighted) override;
    void layoutSubviews() override;

    bool isAccessibilityElement() const override;
    std::optional<std::string> accessibilityLabel() const override;
    std::optional<std::string> accessibilityValue() const override;
    std::optional<std::string> accessibilityHint() const override;
    std::optional<std::string> accessibilityLanguage() const;
    uint64_t accessibilityTraits() const override;

protected:
    void didMake() override;
    const NSObject& shownObject() const;  // for the hooks: a blank one while there is none
    LabelRules textRulesFromObject(const NSObject& object) const;
    LabelRules detailTextRulesFromObject(const NSObject& object) const;
    std::optional<std::string> spokenLabels() const;

    /// Mirroring twice undoes it, so only the last class does it: one that wants it ends its layout with `mirrorIfExactly<ItsClass>()`.
    template <class View>
    void mirrorIfExactly() {
        if (isa() == typeid(View)) mirror();
    }

private:
    void mirror();
    void placeSubviews(double textHeight, double detailHeight);
    bool isInCollectionViewCell() const;

    std::shared_ptr<UILabel> textLabel_, detailTextLabel_;
    const std::shared_ptr<UIImageView> imageView_ = make<UIImageView>();
    std::shared_ptr<UIView> transparentOverlay_;
    std::vector<UIView*> clearedForHighlight_;                                     // the view itself or its labels
    std::vector<std::pair<UILabel*, NSTextAlignment>> alignmentsBeforeMirroring_;  // for the next object may not want it
    bool shouldLayoutForRTL_ = true;
};

/// A text row whose title and detail take as many lines as they need.
class FUEWrappedTextContentView : public FUETextContentView {
public:
    using FUETextContentView::FUETextContentView;
    int64_t numberOfTextLines() const override { return 0; }
    int64_t numberOfDetailTextLines() const override { return 0; }
    void layoutSubviews() override;
};

class FUEWrappedTextContentViewObject : public FUETextContentViewObject {
public:
    using FUETextContentViewObject::FUETextContentViewObject;
    ContentViewClass contentViewClass() const override { return ContentViewClass::of<FUEWrappedTextContentView>(); }
};

}  // namespace dulm
