#pragma once
#include "platform/ui/table/table_view.h"

namespace dulm {

/// What a cell does that shows the objects of a table model. The last two are asked of the class: the factory keeps one cell of each
/// class, which never shows, to answer them.
class TableModelCell {
public:
    virtual ~TableModelCell() = default;
    virtual bool shouldUpdateCellWithObject(const std::shared_ptr<NSObject>& object) = 0;
    virtual double heightForObject(const NSObject& /*object*/, const NSIndexPath&, UITableView&) const { return 0; }  // 0: the table's
    virtual bool shouldAppendObjectClassToReuseIdentifier() const { return false; }  // a reuse queue for each class of objects
};

/// A class of cells as a value: `CellClass::of<TextCell>()`. Its constructor takes a style and a reuse identifier.
struct CellClass {
    template <std::derived_from<UITableViewCell> Cell>
    static CellClass of() {
        return {typeid(Cell), [](UITableViewCellStyle style, const std::string& identifier) -> std::shared_ptr<UITableViewCell> {
                    return make<Cell>(style, identifier);
                }};
    }
    Class type;
    std::shared_ptr<UITableViewCell> (*makeCell)(UITableViewCellStyle style, const std::string& reuseIdentifier);
};

/// An object that names the cell which shows it.
class CellObject {
public:
    virtual ~CellObject() = default;
    virtual CellClass cellClass() const = 0;
    virtual UITableViewCellStyle cellStyle() const { return UITableViewCellStyleDefault; }
};

class TableViewModel;

/// Makes or reuses the cell that a `CellObject` names. Main thread.
struct CellFactory {
    /// Null for an object that names none.
    static std::shared_ptr<UITableViewCell> cellForObject(UITableView& table, const std::shared_ptr<NSObject>& object);
    static double heightForRow(UITableView& table, const NSIndexPath& path, const TableViewModel& model);
};

}  // namespace dulm
