/*
 * Links a row object with the cell that shows it. Binding makes the cell the object's weak
 * delegate, so a change of state runs from the object through that delegate to the accessory view
 * and the selected trait. Both binding and reuse first undo the former link.
 */
#include "ui/kit/tables/checkbox_cell.h"

#include "platform/graphics/context.h"
#include "platform/system/device.h"
#include "ui/kit/rows/content_view.h"
#include "ui/kit/table_model/spoken_row.h"

namespace dulm {

CellClass FUECheckboxCellObject::cellClass() const { return CellClass::of<FUECheckboxCell>(); }

void FUECheckboxCellObject::setChecked(bool checked) {
    // The new value is stored before the comparison, so the listener already reads it from the
    // object. Setting the same value again tells no one.
    if (std::exchange(checked_, checked) == checked) return;
    if (const auto listener = delegate.lock()) listener->checkboxObjectDidUpdateChecked(*this, checked);
}

std::shared_ptr<UIImage> FUECheckboxCell::emptyCheckImage() {
    struct EmptyCheck : NSObject {
        const std::shared_ptr<UIImage> image =
            CGContext(FUEResources::sharedInstance().checkmarkImage()->size(), UIDevice::current().screenScale).image();
    };
    return shared<EmptyCheck>().image;
}

CGRect FUECheckboxCell::contentBoundsWithTableView(UITableView& table, const NSIndexPath& path) const {
    const double markWidth = emptyCheckImage()->size().width + FUETableCellStyle::accessoryGap;
    return FUETextCell::contentBoundsWithTableView(table, path).insetBy({.right = markWidth});
}

bool FUECheckboxCell::shouldUpdateCellWithObject(const std::shared_ptr<NSObject>& object) {
    FUETextCell::shouldUpdateCellWithObject(object);
    // Must come before `object_` is replaced, or the former object would keep this cell as its
    // delegate and could change the mark of a row it no longer stands for.
    letGoOfObject();
    object_ = std::dynamic_pointer_cast<FUECheckboxCellObject>(object);
    if (!object_) return true;
    object_->delegate = weak(this);
    setAccessibilityLabel(spokenRow(object_->title, object_->subtitle));
    setAccessibilityIdentifier(object_->accessibilityIdentifier);
    updateCheckmarkWithChecked(object_->checked());
    return true;
}

void FUECheckboxCell::updateCheckmarkWithChecked(bool checked) {
    setAccessibilityTrait(*this, UIAccessibilityTraitSelected, checked);
    // An unchecked cell gets the blank image rather than no accessory, which matches the width
    // that `contentBoundsWithTableView` sets aside in both states.
    setAccessoryView(make<UIImageView>(checked ? FUEResources::sharedInstance().checkmarkImage() : emptyCheckImage()));
}

void FUECheckboxCell::prepareForReuse() {
    FUETextCell::prepareForReuse();
    letGoOfObject();
}

void FUECheckboxCell::letGoOfObject() {
    if (object_ && object_->delegate.lock().get() == this) object_->delegate.reset();  // another cell may show it by now
    object_ = nullptr;
}

}  // namespace dulm
