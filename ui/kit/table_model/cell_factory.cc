/*
 * Turns an object into a filled cell and a row height. Both paths first ask a spokesman, a cell of
 * the named class that is kept for questions only. Its answers shape the reuse identifier in one
 * path and give the height in the other.
 */
#include "ui/kit/table_model/cell_factory.h"

#include "ui/kit/table_model/table_view_model.h"

namespace dulm {

/// Null for a class that only shows itself.
static const TableModelCell* spokesmanOf(const CellObject& object) {
    struct CellSpokesmen : NSObject {
        std::vector<std::shared_ptr<UITableViewCell>> cells;
    };
    auto& cells = shared<CellSpokesmen>().cells;
    const CellClass named = object.cellClass();
    // Matches the exact class, so a subclass gets a spokesman of its own. A cell that isn't a
    // `TableModelCell` is kept as well and isn't made again on the next call.
    const auto found = std::find_if(cells.begin(), cells.end(), [&](auto& cell) { return cell->isa() == named.type; });
    const auto& cell = found != cells.end() ? *found : cells.emplace_back(named.makeCell(object.cellStyle(), ""));
    return dynamic_cast<const TableModelCell*>(cell.get());
}

std::shared_ptr<UITableViewCell> CellFactory::cellForObject(UITableView& table, const std::shared_ptr<NSObject>& object) {
    const auto* naming = dynamic_cast<const CellObject*>(object.get());
    if (!naming) return nullptr;
    const TableModelCell* spokesman = spokesmanOf(*naming);
    // The style is part of the identifier because a cell's style is fixed when it is made: one
    // class in two styles needs two reuse queues.
    std::string identifier = naming->cellClass().type.name() + "." + std::to_string(naming->cellStyle());
    if (spokesman && spokesman->shouldAppendObjectClassToReuseIdentifier()) identifier += "." + object->isa().name();
    auto cell = table.dequeueReusableCellWithIdentifier(identifier);
    if (!cell) cell = naming->cellClass().makeCell(naming->cellStyle(), identifier);
    if (auto* showing = dynamic_cast<TableModelCell*>(cell.get())) showing->shouldUpdateCellWithObject(object);
    return cell;
}

double CellFactory::heightForRow(UITableView& table, const NSIndexPath& path, const TableViewModel& model) {
    const auto object = model.objectAtIndexPath(path);
    const auto* naming = dynamic_cast<const CellObject*>(object.get());
    const TableModelCell* spokesman = naming ? spokesmanOf(*naming) : nullptr;
    const double height = spokesman ? spokesman->heightForObject(*object, path, table) : 0;
    // Zero or less, which includes a row with no object or no spokesman, gives the table's own
    // height.
    return height > 0 ? height : table.rowHeight;
}

}  // namespace dulm
