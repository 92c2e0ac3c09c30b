#pragma once
#include "platform/ui/table/table_view.h"
#include "ui/kit/core/card_style.h"

namespace dulm {

// What background a cell wants. To derive from one of them is the whole message.
struct FUEGroupedCell {};      // its part of the section's card
struct FUETransparentCell {};  // the table's own colour

/// The arrow at the end of a row that leads somewhere.
class FUEDisclosureAccessoryView : public UIImageView {
public:
    static std::shared_ptr<FUEDisclosureAccessoryView> accessoryView() { return make<FUEDisclosureAccessoryView>(); }
    FUEDisclosureAccessoryView() : UIImageView(FUEResources::sharedInstance().cellDisclosureAccessoryImage()) {}
};

/// The room that a card's border and shadow take at its upper and its lower edge.
double FUETableCellCardBorderWidth();

/// The one place that knows the geometry of a table whose sections are cards. The table's delegate asks it for heights, headers and
/// backgrounds, and the cells have it lay them out. It keeps no reference to its table. Main thread.
class FUETableCellStyle : public FUECardStyle {
public:
    static constexpr int64_t spacerTag = 100000, headerCardTag = 100001, transparentTag = 100002;

    FUETableCellStyle();
    static const FUETableCellStyle& standard() { return shared<FUETableCellStyle>(); }
    static const FUETableCellStyle& ofTableView(const UITableView* table);  // the standard one where it has none

    // Across
    virtual double backgroundViewHorizontalInsetForTableView(const UITableView& table) const;
    virtual UIEdgeInsets contentViewInsetsForTableView(const UITableView& table) const;
    static constexpr double accessoryGap = 6;      // between the content and a view at the end of the row
    static constexpr double editControlRoom = 27;  // before the content, whose own margin keeps it from the control
    static double widthOfAccessoryWhenMeasuring(UITableViewCellAccessoryType type);
    static double widthOfEditingControlsWhenMeasuring(UITableView& table, const NSIndexPath& path);  // with an offer to delete

    // Down
    virtual UIEdgeInsets contentViewInsetsAtIndexPath(const NSIndexPath& path, UITableView& table) const;  // with the card's edges
    virtual double extraHeightForCellAtIndexPath(const NSIndexPath& path, UITableView& table) const;       // for those, or the divider
    virtual double tableViewHeightForHeader(UITableView& table, size_t section, const std::string& sectionTitle) const;
    virtual double tableViewHeightForFooter(UITableView& table, size_t section) const;

    // Cells
    void layoutSubviewsOfCell(UITableViewCell& cell) const;
    static CGRect insideOfCard(const UITableViewCell& cell);  // between its borders and the divider; all of a cell outside any table
    void tableViewWillDisplayCell(UITableView& table, UITableViewCell& cell, const NSIndexPath& path) override;
    bool shouldLayoutCellViewsForRTL() const;
    static std::shared_ptr<UITableView> parentTableViewForCell(const UITableViewCell& cell);  // null outside any

    // Headers: a content object on the top of the section's card
    std::shared_ptr<UIView> tableViewViewForContentViewObject(UITableView& table, const std::shared_ptr<NSObject>& object, size_t section);
    void tableViewUpdateBackgroundForHeaderView(UITableView& table, UIView& header, size_t section);
    const UIEdgeInsets& sectionHeaderInsets() const { return sectionHeaderInsets_; }

    virtual void prepareTableView(UITableView& table) const;
    /// As a table's header view, it takes no room from the first section.
    static std::shared_ptr<UIView> nilHeaderViewForTableView(const UITableView& table);

private:
    void giveBackground(UITableView& table, UITableViewCell& cell, const NSIndexPath& path);
    void giveAccessory(UITableViewCell& cell) const;
    void sizeSections(UITableView& table);

    UIEdgeInsets sectionHeaderInsets_;  // where the card lies in a header
    bool didSizeSections_ = false;      // its sides have been taken from a cell
};

/// A table that has a style of its own.
class FUEStyledTableView {
public:
    virtual ~FUEStyledTableView() = default;
    std::shared_ptr<FUETableCellStyle> cellStyle;
};

}  // namespace dulm
