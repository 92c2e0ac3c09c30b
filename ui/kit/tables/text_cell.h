#pragma once
#include "ui/kit/rows/cards/table_cell_style.h"
#include "ui/kit/rows/text_measure.h"
#include "ui/kit/table_model/attributed_label.h"
#include "ui/kit/table_model/cell_objects.h"

namespace dulm {

/// A title, a detail under it and a picture before them, on a card; it shows any title or subtitle object of a table model. A subclass
/// changes the looks by the hooks, which both the height and the layout ask, so that the two agree. Main thread.
class FUETextCell : public TextCell, public FUEGroupedCell, public LabelHooks {
public:
    explicit FUETextCell(UITableViewCellStyle /*ignored*/ = UITableViewCellStyleSubtitle, std::string reuseIdentifier = "")
        : TextCell(UITableViewCellStyleSubtitle, std::move(reuseIdentifier)) {}

    // Hooks: asked of the class, so they look at their arguments alone. A label that `LabelHooks` calls attributed is an `AttributedLabel`.
    virtual UIEdgeInsets cellPadding() const;
    virtual UIFont textFont() const { return FUEResources::sharedInstance().cardTextFont(); }
    virtual UIFont detailTextFont() const { return FUEResources::sharedInstance().cardDetailTextFont(); }
    virtual std::shared_ptr<UIImage> imageFromObject(const NSObject& object) const { return imageOfCellObject(object); }
    virtual LabelText textFromObject(const NSObject& object) const { return titleOfCellObject(object); }
    virtual LabelText detailTextFromObject(const NSObject& object) const { return subtitleOfCellObject(object); }
    virtual UIEdgeInsets textInsetsFromObject(const NSObject& object) const;  // inside the padding: room for the picture

    virtual CGRect contentBoundsWithTableView(UITableView& table, const NSIndexPath& path) const;  // inside the padding
    virtual double textHeightForObject(const NSObject& object, const NSIndexPath& path, UITableView& table) const;
    double heightForObject(const NSObject& object, const NSIndexPath& path, UITableView& table) const override;
    static MeasuredText heightOfString(const LabelText& text, const LabelRules& rules, double width);

    std::shared_ptr<UILabel> textLabel() override;
    std::shared_ptr<UILabel> detailTextLabel() override;
    LabelText stringForTextLabel() { return textInLabel(*textLabel(), textLabelIsAttributed()); }
    LabelText stringForDetailTextLabel() { return textInLabel(*detailTextLabel(), detailTextLabelIsAttributed()); }
    virtual CGRect boundsForText() const { return contentView()->bounds().insetBy(cellPadding()).insetBy(textInsets_); }
    bool debugColorizeSubviews = false;  // each in a random colour, at every layout

    bool shouldUpdateCellWithObject(const std::shared_ptr<NSObject>& object) override;
    void setSelected(bool selected, bool animated = false) override;
    void setHighlighted(bool highlighted, bool animated = false) override;
    void layoutSubviews() override;

protected:
    void didMake() override;
    CGRect roomForEditingControls() const override { return FUETableCellStyle::insideOfCard(*this); }

private:
    LabelRules textRules() const { return {textFont(), numberOfTextLines(), textLineBreakMode(), minimumTextFontSize()}; }
    LabelRules detailTextRules() const {
        return {detailTextFont(), numberOfDetailTextLines(), detailTextLineBreakMode(), minimumDetailTextFontSize()};
    }
    std::shared_ptr<UILabel> attributedLabelIn(std::shared_ptr<AttributedLabel>& place);
    void letHighlightShowThroughLabels();

    std::shared_ptr<AttributedLabel> attributedTextLabel_, attributedDetailTextLabel_;
    UIEdgeInsets textInsets_;
};

class FUETextCellObject : public TitleCellObject {
public:
    using TitleCellObject::TitleCellObject;
    CellClass cellClass() const override { return CellClass::of<FUETextCell>(); }
    std::optional<std::string> accessibilityIdentifier;  // given to its cell
};

}  // namespace dulm
