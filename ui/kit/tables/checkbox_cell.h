#pragma once
#include "ui/kit/tables/text_cell.h"

namespace dulm {

class FUECheckboxCellObject;

class FUECheckboxCellDelegate {
public:
    virtual ~FUECheckboxCellDelegate() = default;
    virtual void checkboxObjectDidUpdateChecked(FUECheckboxCellObject& object, bool checked) = 0;
};

/// A row of a card table with a check mark while it is on. A tap doesn't check it: the screen does, and its cell follows at once. Main
/// thread.
class FUECheckboxCellObject : public SubtitleCellObject {
public:
    explicit FUECheckboxCellObject(std::string text = "", std::string detailText = "", bool checked = false, int64_t elementID = 0)
        : SubtitleCellObject(std::move(text), std::move(detailText)), elementID(elementID), checked_(checked) {}
    CellClass cellClass() const override;

    bool checked() const { return checked_; }
    void setChecked(bool checked);

    int64_t elementID;                                   // by which the screen knows the row
    std::optional<std::string> accessibilityIdentifier;  // given to its cell
    std::weak_ptr<FUECheckboxCellDelegate> delegate;     // the cell that shows it

private:
    bool checked_;
};

/// Its texts take as many lines as they need, and the same room with and without the mark.
class FUECheckboxCell : public FUETextCell, public FUECheckboxCellDelegate {
public:
    using FUETextCell::FUETextCell;
    static std::shared_ptr<UIImage> emptyCheckImage();  // as large as the mark
    void updateCheckmarkWithChecked(bool checked);

    int64_t numberOfTextLines() const override { return 0; }
    int64_t numberOfDetailTextLines() const override { return 0; }
    CGRect contentBoundsWithTableView(UITableView& table, const NSIndexPath& path) const override;

    bool isAccessibilityElement() const override { return true; }  // its labels can't say whether it is checked

    bool shouldUpdateCellWithObject(const std::shared_ptr<NSObject>& object) override;
    void prepareForReuse() override;
    void checkboxObjectDidUpdateChecked(FUECheckboxCellObject&, bool checked) override { updateCheckmarkWithChecked(checked); }

private:
    void letGoOfObject();
    std::shared_ptr<FUECheckboxCellObject> object_;
};

}  // namespace dulm
