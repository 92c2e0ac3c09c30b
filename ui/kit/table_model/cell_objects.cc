#include "ui/kit/table_model/cell_objects.h"

namespace dulm {

TextCell::TextCell(UITableViewCellStyle style, std::string reuseIdentifier) : UITableViewCell(style, std::move(reuseIdentifier)) {
    setSelectionStyle(UITableViewCellSelectionStyleNone);  // until the table's actions have something for its object
}

bool TextCell::shouldUpdateCellWithObject(const std::shared_ptr<NSObject>& object) {
    const auto* titled = dynamic_cast<const TitleCellObject*>(object.get());
    const auto* subtitled = dynamic_cast<const SubtitleCellObject*>(object.get());
    textLabel()->setText(titled ? titled->title : "");
    imageView()->setImage(titled ? titled->image : nullptr);
    if (const auto detail = detailTextLabel()) detail->setText(subtitled ? subtitled->subtitle : "");
    return true;
}

}  // namespace dulm
