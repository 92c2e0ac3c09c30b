#include "ui/kit/rows/cards/table_cell_style.h"

#include "platform/system/device.h"
#include "platform/ui/transaction.h"
#include "ui/kit/core/kit_functions.h"

namespace dulm {

constexpr double narrowCardInset = 9, plainCardInset = 17, wideCardInset = 30, widestNarrowTable = 320;
constexpr double firstHeaderHeight = 62, laterHeaderHeight = 61, untitledHeaderHeight = 10, lastFooterHeight = 11, earlierFooterHeight = 1;
constexpr double cardDividerHeight = 1;
constexpr double disclosureRoom = 18, detailButtonRoom = 50, accessoryEdgeDistance = 16, deleteButtonRoom = 80;

static bool hasFinePixels() { return UIDevice::current().screenScale > 1; }

double FUETableCellCardBorderWidth() { return hasFinePixels() ? 1.5 : 1; }

FUETableCellStyle::FUETableCellStyle() {
    const double side = FUEIsPad() ? wideCardInset : narrowCardInset;
    sectionHeaderInsets_ = {10, side, -2, side};  // it covers the upper edge of the first cell
}

const FUETableCellStyle& FUETableCellStyle::ofTableView(const UITableView* table) {
    const auto* styled = dynamic_cast<const FUEStyledTableView*>(table);
    return styled && styled->cellStyle ? *styled->cellStyle : standard();
}

void FUETableCellStyle::prepareTableView(UITableView& table) const {
    table.separatorStyle = UITableViewCellSeparatorStyleNone;
    table.separatorColor = UIColor::clearColor();
    table.setBackgroundView(nullptr);
    table.setBackgroundColor(FUEResources::sharedInstance().backgroundColor());
}

std::shared_ptr<UIView> FUETableCellStyle::nilHeaderViewForTableView(const UITableView& table) {
    const auto spacer = make<UIView>(CGRect(0, 0, table.bounds().width, 1));
    spacer->tag = spacerTag;
    return spacer;
}

// ---- Geometry

double FUETableCellStyle::backgroundViewHorizontalInsetForTableView(const UITableView& table) const {
    if (table.style() == UITableViewStylePlain) return plainCardInset;
    return FUEIsPad() && table.frame().width > widestNarrowTable ? wideCardInset : narrowCardInset;
}

UIEdgeInsets FUETableCellStyle::contentViewInsetsForTableView(const UITableView& table) const {
    const double side = backgroundViewHorizontalInsetForTableView(table) + (hasFinePixels() ? 1.5 : 2);
    return {0, side, 0, side};
}

double FUETableCellStyle::widthOfAccessoryWhenMeasuring(UITableViewCellAccessoryType type) {
    if (type == UITableViewCellAccessoryDetailDisclosureButton) return detailButtonRoom;
    return type == UITableViewCellAccessoryDisclosureIndicator ? disclosureRoom : 0;
}

double FUETableCellStyle::widthOfEditingControlsWhenMeasuring(UITableView& table, const NSIndexPath& path) {
    const auto source = table.dataSource();
    if (!table.isEditing() || !source || !source->tableViewCanEditRow(table, path)) return 0;
    const auto answers = orStandardAnswers<UITableViewDelegate>(table.delegate());
    return answers->tableViewEditingStyleForRow(table, path) == UITableViewCellEditingStyleNone ? 0 : editControlRoom + deleteButtonRoom;
}

static bool isLastOfItsCard(const NSIndexPath& path, UITableView& table) {
    return path.row() + 1 >= table.numberOfRowsInSection(path.section());
}

UIEdgeInsets FUETableCellStyle::contentViewInsetsAtIndexPath(const NSIndexPath& path, UITableView& table) const {
    UIEdgeInsets insets = contentViewInsetsForTableView(table);
    if (path.row() == 0) insets.top += FUETableCellCardBorderWidth();
    if (isLastOfItsCard(path, table)) insets.bottom += FUETableCellCardBorderWidth();
    return insets;
}

double FUETableCellStyle::extraHeightForCellAtIndexPath(const NSIndexPath& path, UITableView& table) const {
    const int edges = (path.row() == 0) + isLastOfItsCard(path, table);
    return edges ? edges * FUETableCellCardBorderWidth() : cardDividerHeight;
}

double FUETableCellStyle::tableViewHeightForHeader(UITableView& table, size_t section, const std::string& sectionTitle) const {
    if (sectionTitle.empty()) return table.style() == UITableViewStyleGrouped ? untitledHeaderHeight : 0;
    if (section > 0) return laterHeaderHeight;
    const auto& above = table.tableHeaderView();
    return firstHeaderHeight - (above && above->tag == spacerTag ? above->frame().height : 0);
}

double FUETableCellStyle::tableViewHeightForFooter(UITableView& table, size_t section) const {
    return section + 1 == table.numberOfSections() ? lastFooterHeight : earlierFooterHeight;
}

// ---- Cells

std::shared_ptr<UITableView> FUETableCellStyle::parentTableViewForCell(const UITableViewCell& cell) {
    for (auto above = cell.superview(); above; above = above->superview())
        if (const auto table = std::dynamic_pointer_cast<UITableView>(above)) return table;
    return nullptr;
}

CGRect FUETableCellStyle::insideOfCard(const UITableViewCell& cell) {
    const auto table = parentTableViewForCell(cell);
    if (!table) return cell.bounds();
    const NSIndexPath path = table->indexPathForCell(&cell).value_or(NSIndexPath::forRow(0, 0));
    UIEdgeInsets insets = ofTableView(table.get()).contentViewInsetsAtIndexPath(path, *table);
    const auto* appearance = dynamic_cast<const GroupedCellAppearance*>(&cell);
    const bool drawsDivider = !appearance || appearance->drawsCellDivider();
    if (drawsDivider && !isLastOfItsCard(path, *table)) insets.bottom += cardDividerHeight;
    return cell.bounds().insetBy(insets);
}

void FUETableCellStyle::layoutSubviewsOfCell(UITableViewCell& cell) const {
    const auto table = parentTableViewForCell(cell);
    const auto background = cell.backgroundView();
    if (!table || !background || background->tag == 0 || background->tag == headerCardTag) return;
    const double side = backgroundViewHorizontalInsetForTableView(*table);
    const CGRect card = cell.bounds().insetBy({0, side, 0, side});
    CATransaction::begin();
    CATransaction::setDisableActions(true);
    background->setFrame(card);
    if (cell.selectedBackgroundView()) cell.selectedBackgroundView()->setFrame(card);
    CATransaction::commit();

    const auto accessory = cell.accessoryView();
    double accessoryWidth = accessory ? accessory->bounds().width : 0;
    if (cell.accessoryType() == UITableViewCellAccessoryDetailDisclosureButton) accessoryWidth = detailButtonRoom;
    if (accessory)
        accessory->setFrame({{card.maxX() - accessoryWidth - accessoryEdgeDistance, accessory->frame().y}, accessory->frame().size()});

    const bool hasEditControl = cell.isEditing() && cell.editingStyle() != UITableViewCellEditingStyleNone;
    const double controlsAtEnd = cell.contentView()->frame().maxX();  // by the layout of any cell
    CGRect content = insideOfCard(cell).insetBy(
        {.left = hasEditControl ? editControlRoom : 0, .right = accessoryWidth + (accessory ? accessoryGap : 0)});
    content.width = std::min(content.maxX(), controlsAtEnd) - content.x;
    cell.contentView()->setFrame(content);
}

void FUETableCellStyle::tableViewWillDisplayCell(UITableView& table, UITableViewCell& cell, const NSIndexPath& path) {
    giveBackground(table, cell, path);
    giveAccessory(cell);
}

static std::shared_ptr<UIView> darkSelectionView() {
    constexpr double margin = 2;
    const auto picture = make<UIImageView>(FUEResources::sharedInstance().cellBackgroundSelectedDarkImage());
    const auto selection = make<UIView>(picture->bounds().insetBy({-margin, -margin, -margin, -margin}));
    picture->setFrame(picture->frame().movedBy(margin, margin));
    picture->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleHeight;
    selection->addSubview(picture);
    return selection;
}

void FUETableCellStyle::giveBackground(UITableView& table, UITableViewCell& cell, const NSIndexPath& path) {
    cell.setBackgroundColor(table.backgroundColor());
    if (dynamic_cast<FUETransparentCell*>(&cell)) {
        if (!cell.backgroundView()) return;
        cell.backgroundView()->setBackgroundColor(table.backgroundColor());
        cell.backgroundView()->tag = transparentTag;
    } else if (dynamic_cast<FUEGroupedCell*>(&cell)) {
        FUECardStyle::tableViewWillDisplayCell(table, cell, path);
    } else if (usesDarkTheme()) {
        cell.setBackgroundColor(UIColor::clearColor());
        cell.setSelectedBackgroundView(darkSelectionView());
    }
    cell.setNeedsLayout();  // a new background fills the whole cell
}

bool FUETableCellStyle::shouldLayoutCellViewsForRTL() const { return FUEIsRTLLayout() && FUEIsRunningiOS9OrLater(); }

void FUETableCellStyle::giveAccessory(UITableViewCell& cell) const {
    if (cell.accessoryType() == UITableViewCellAccessoryDisclosureIndicator) {
        const auto arrow = FUEDisclosureAccessoryView::accessoryView();
        if (shouldLayoutCellViewsForRTL() && arrow->image()) arrow->setImage(FUEImageFlippedForRTL(*arrow->image()));
        cell.setAccessoryView(arrow);
    } else if (dynamic_cast<FUEDisclosureAccessoryView*>(cell.accessoryView().get())) {
        cell.setAccessoryView(nullptr);
    }
}

// ---- Headers

std::shared_ptr<UIView> FUETableCellStyle::tableViewViewForContentViewObject(UITableView& table, const std::shared_ptr<NSObject>& object,
                                                                             size_t section) {
    const auto card = make<FUECardTableViewCell>();
    card->shouldUpdateCellWithObject(object);
    card->autoresizingMask = UIViewAutoresizingFlexibleWidth | UIViewAutoresizingFlexibleHeight;
    card->setBackgroundColor(table.backgroundColor());
    card->setUserInteractionEnabled(false);
    const auto header = make<UIView>(CGRect(0, 0, table.bounds().width, 50));
    header->addSubview(card);
    sizeSections(table);
    tableViewUpdateBackgroundForHeaderView(table, *header, section);
    return header;
}

void FUETableCellStyle::tableViewUpdateBackgroundForHeaderView(UITableView& table, UIView& header, size_t section) {
    const auto card = header.subviews().empty() ? nullptr : std::dynamic_pointer_cast<FUECardTableViewCell>(header.subviews().front());
    if (!card) return;
    card->setBackgroundView(make<UIImageView>(backgroundImage(true, table.numberOfRowsInSection(section) == 0, false, true)));
    card->backgroundView()->tag = headerCardTag;
    card->setFrame(header.bounds().insetBy(sectionHeaderInsets_));
}

void FUETableCellStyle::sizeSections(UITableView& table) {
    if (didSizeSections_) return;
    const auto cells = table.visibleCells();
    if (cells.empty()) return;
    didSizeSections_ = true;
    const auto found = std::find_if(cells.begin(), cells.end(), [](auto& cell) { return cell->backgroundView() != nullptr; });
    if (found == cells.end()) {
        sectionHeaderInsets_ = {};
        return;
    }
    UITableViewCell& cell = **found;
    cell.layoutIfNeeded();
    const CGRect card = cell.convertRectToView(cell.backgroundView()->frame(), &table);
    sectionHeaderInsets_.left = card.x;
    sectionHeaderInsets_.right = table.bounds().maxX() - card.maxX();
}

}  // namespace dulm
