/*
 * Shows an object's content in a table cell and works out the cell's height before the cell is
 * laid out. Measuring starts from the table's width and takes off what the table style places
 * beside the content. The hosted content stays with the cell across reuse and is prepared for it
 * there. Layout animates only between the two state callbacks.
 */
#include "ui/kit/rows/cards/card_cell.h"

#include "platform/ui/transaction.h"
#include "ui/kit/core/kit_functions.h"
#include "ui/kit/core/view_additions.h"
#include "ui/kit/table_model/table_view_actions.h"

namespace dulm {

FUECardTableViewCell::FUECardTableViewCell(UITableViewCellStyle style, std::string reuseIdentifier)
    : UITableViewCell(style, std::move(reuseIdentifier)) {
    setSelectionStyle(UITableViewCellSelectionStyleNone);
}

CGRect FUECardTableViewCell::contentBoundsWithTableView(UITableView& table, const NSObject& object) const {
    CGRect room = table.bounds().insetBy(FUETableCellStyle::ofTableView(&table).contentViewInsetsForTableView(table));
    if (const auto actions = std::dynamic_pointer_cast<TableViewActions>(table.delegate())) {
        // The object has to be owned by a shared_ptr, as shared_from_this throws otherwise.
        const auto key = std::const_pointer_cast<NSObject>(object.shared_from_this());
        room.width -= FUETableCellStyle::widthOfAccessoryWhenMeasuring(actions->accessoryTypeForObject(key));
    }
    return room;
}

double FUECardTableViewCell::heightForObject(const NSObject& object, const NSIndexPath& path, UITableView& table) const {
    // In a table 320 wide, with insets of 10 on both sides, an accessory of 20 and editing
    // controls of 40, the content is measured at 240. An object without a height counts as 0,
    // which leaves the minimum.
    const double width =
        contentBoundsWithTableView(table, object).width - FUETableCellStyle::widthOfEditingControlsWhenMeasuring(table, path);
    return std::max(minimumCellHeight(), heightOfContentViewObject(object, width).value_or(0));
}

bool FUECardTableViewCell::shouldUpdateCellWithObject(const std::shared_ptr<NSObject>& object) {
    hosted_.show(object, *contentView());
    return true;
}

bool FUECardTableViewCell::cellIsActionable() const {
    const auto table = FUETableCellStyle::parentTableViewForCell(*this);
    if (!table) return false;
    const auto model = std::dynamic_pointer_cast<TableViewModel>(table->dataSource());
    const auto delegate = std::dynamic_pointer_cast<TableViewActions>(table->delegate());
    const auto path = table->indexPathForCell(this);
    // A missing model, delegate or path means no actions, and the cell is then not actionable.
    const auto* actions = model && delegate && path ? delegate->actionForObjectOrClassOfObject(model->objectAtIndexPath(*path)) : nullptr;
    return actions && (actions->tap || actions->detail || actions->navigate);
}

void FUECardTableViewCell::prepareForReuse() {
    UITableViewCell::prepareForReuse();
    if (hosted_.content()) hosted_.content()->prepareForReuse();
}

void FUECardTableViewCell::layoutSubviews() {
    CATransaction::begin();
    // Implicit animations are off unless the cell is changing state, so ordinary layout takes
    // effect at once.
    CATransaction::setDisableActions(!stateTransitioning_);
    UITableViewCell::layoutSubviews();
    FUETableCellStyle::ofTableView(FUETableCellStyle::parentTableViewForCell(*this).get()).layoutSubviewsOfCell(*this);
    CATransaction::commit();
    // The exact type is compared, so an instance of a subclass skips this step.
    if (isa() == typeid(FUECardTableViewCell) && fue_shouldRelayoutSubviewsForRTL()) fue_relayoutSubviewsForRTL(*this);
}

void FUECardTableViewCell::willTransitionToState(unsigned state) {
    UITableViewCell::willTransitionToState(state);
    stateTransitioning_ = true;
}

void FUECardTableViewCell::didTransitionToState(unsigned state) {
    UITableViewCell::didTransitionToState(state);
    stateTransitioning_ = false;
}

FUETransparentTableViewCell::FUETransparentTableViewCell(UITableViewCellStyle style, std::string reuseIdentifier)
    : FUECardTableViewCell(style, std::move(reuseIdentifier)) {
    // The qualified call goes straight to the base version, past any override in the card classes.
    UITableViewCell::setBackgroundView(make<UIView>());
}

}  // namespace dulm
