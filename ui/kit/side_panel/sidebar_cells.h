#pragma once
#include "ui/kit/table_model/cell_objects.h"

namespace dulm {

/// A row of a sidebar: a title, a picture, one that takes its place while the row is selected, and a number by which the host knows it.
class FUESidebarCellObject : public TitleCellObject {
public:
    explicit FUESidebarCellObject(std::string title = "", std::shared_ptr<UIImage> image = nullptr,
                                  std::shared_ptr<UIImage> highlightedImage = nullptr, int64_t tag = 0)
        : TitleCellObject(std::move(title), std::move(image)), highlightedImage(std::move(highlightedImage)), tag(tag) {}
    CellClass cellClass() const override;
    std::shared_ptr<UIImage> highlightedImage;
    int64_t tag;
};

/// One for a light sidebar.
class FUEAtticSidebarCellObject : public FUESidebarCellObject {
public:
    using FUESidebarCellObject::FUESidebarCellObject;
    CellClass cellClass() const override;
};

class FUESidebarCell : public TextCell {
public:
    using TextCell::TextCell;
    bool shouldUpdateCellWithObject(const std::shared_ptr<NSObject>& object) override;
    double heightForObject(const NSObject&, const NSIndexPath&, UITableView&) const override { return 64; }
    void prepareForReuse() override;
    void layoutSubviews() override;

protected:
    void didMake() override;
    void placeContent(const UIEdgeInsets& margins, CGPoint image, double text);
};

class FUEAtticSidebarCell : public FUESidebarCell {
public:
    using FUESidebarCell::FUESidebarCell;
    double heightForObject(const NSObject&, const NSIndexPath&, UITableView&) const override { return 44; }
    void layoutSubviews() override;

protected:
    void didMake() override;
};

}  // namespace dulm
