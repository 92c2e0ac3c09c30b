/*
 * Fills a standard table cell from an object, through helpers that accept an object of any class
 * and answer with nothing when it lacks the field.
 */
#include "ui/kit/table_model/cell_objects.h"

#include "ui/kit/table_model/spoken_row.h"

namespace dulm {

TextCell::TextCell(UITableViewCellStyle style, std::string reuseIdentifier) : UITableViewCell(style, std::move(reuseIdentifier)) {
    setSelectionStyle(UITableViewCellSelectionStyleNone);  // until the table's actions have something for its object
}

bool TextCell::shouldUpdateCellWithObject(const std::shared_ptr<NSObject>& object) {
    // Title and image are set even when empty, or a reused cell would keep those of its last row.
    // The detail label can be missing, depending on the style. The object must not be null.
    textLabel()->setText(titleOfCellObject(*object));
    imageView()->setImage(imageOfCellObject(*object));
    if (const auto detail = detailTextLabel()) detail->setText(subtitleOfCellObject(*object));
    speakAsOneRow(*this);
    return true;
}

std::string titleOfCellObject(const NSObject& object) {
    // The cast also accepts a `SubtitleCellObject`, which derives from this class.
    const auto* titled = dynamic_cast<const TitleCellObject*>(&object);
    return titled ? titled->title : "";
}

std::string subtitleOfCellObject(const NSObject& object) {
    const auto* subtitled = dynamic_cast<const SubtitleCellObject*>(&object);
    return subtitled ? subtitled->subtitle : "";
}

std::shared_ptr<UIImage> imageOfCellObject(const NSObject& object) {
    const auto* titled = dynamic_cast<const TitleCellObject*>(&object);
    return titled ? titled->image : nullptr;
}

}  // namespace dulm
