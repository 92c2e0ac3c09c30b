#pragma once
#include "ui/kit/rows/cards/table_cell_style.h"
#include "ui/kit/rows/content_view.h"
#include "ui/kit/table_model/cell_factory.h"

namespace dulm {

/// Shows a content object on a card of a table. The text and loading rows name it by themselves, so a table's model takes them as they
/// are. It looks selected only where the table's actions have something to do for its object. Main thread.
class FUECardTableViewCell : public UITableViewCell, public TableModelCell, public FUEGroupedCell, public GroupedCellAppearance {
public:
    explicit FUECardTableViewCell(UITableViewCellStyle style = UITableViewCellStyleDefault, std::string reuseIdentifier = "");

    const std::shared_ptr<UIView>& cardContentView() const { return hosted_.view(); }  // null until there is an object
    bool cellIsActionable() const;
    bool fue_shouldRelayoutSubviewsForRTL() const { return FUETableCellStyle::standard().shouldLayoutCellViewsForRTL(); }

    // Asked of the class
    virtual double minimumCellHeight() const { return 50; }
    virtual CGRect contentBoundsWithTableView(UITableView& table, const NSObject& object) const;
    double heightForObject(const NSObject& object, const NSIndexPath& path, UITableView& table) const override;
    bool shouldAppendObjectClassToReuseIdentifier() const override { return true; }

    bool shouldUpdateCellWithObject(const std::shared_ptr<NSObject>& object) override;
    void setSelected(bool selected, bool animated = false) override {
        UITableViewCell::setSelected(selected && cellIsActionable(), animated);
    }
    void prepareForReuse() override;
    void layoutSubviews() override;
    void willTransitionToState(unsigned state) override;
    void didTransitionToState(unsigned state) override;

protected:
    CGRect roomForEditingControls() const override { return FUETableCellStyle::insideOfCard(*this); }

private:
    HostedContentView hosted_;
    bool stateTransitioning_ = false;
};

/// Lies where a card would, in the table's own colour.
class FUETransparentTableViewCell : public FUECardTableViewCell, public FUETransparentCell {
public:
    explicit FUETransparentTableViewCell(UITableViewCellStyle style = UITableViewCellStyleDefault, std::string reuseIdentifier = "");
};

}  // namespace dulm
