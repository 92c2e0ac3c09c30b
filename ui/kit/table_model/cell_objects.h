#pragma once
#include "ui/kit/table_model/cell_factory.h"

namespace dulm {

/// Shows a `TitleCellObject` or a `SubtitleCellObject` in the table cell's own labels.
class TextCell : public UITableViewCell, public TableModelCell {
public:
    TextCell(UITableViewCellStyle style, std::string reuseIdentifier);
    bool shouldUpdateCellWithObject(const std::shared_ptr<NSObject>& object) override;
};

/// A row with a title and a picture. A change shows when the row is reloaded.
class TitleCellObject : public NSObject, public CellObject {
public:
    explicit TitleCellObject(std::string title = "", std::shared_ptr<UIImage> image = nullptr)
        : title(std::move(title)), image(std::move(image)) {}
    CellClass cellClass() const override { return CellClass::of<TextCell>(); }
    std::string title;
    std::shared_ptr<UIImage> image;
};

class SubtitleCellObject : public TitleCellObject {
public:
    explicit SubtitleCellObject(std::string title = "", std::string subtitle = "", std::shared_ptr<UIImage> image = nullptr)
        : TitleCellObject(std::move(title), std::move(image)), subtitle(std::move(subtitle)) {}
    UITableViewCellStyle cellStyle() const override { return UITableViewCellStyleSubtitle; }
    std::string subtitle;
};

// Of any object: empty or null when its class has no such thing.
std::string titleOfCellObject(const NSObject& object);
std::string subtitleOfCellObject(const NSObject& object);
std::shared_ptr<UIImage> imageOfCellObject(const NSObject& object);

}  // namespace dulm
