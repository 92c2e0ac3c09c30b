/*
 * Draws the rows of a sidebar in two looks. A row's object names the class of its cell, and the
 * cell takes the picture for the selected state from that object and leaves the rest to TextCell.
 * Both looks share one routine for placing picture and text, which each calls with numbers of its
 * own.
 */
#include "ui/kit/side_panel/sidebar_cells.h"

#include "ui/kit/side_panel/panel_resources.h"

namespace dulm {

constexpr double sidebarPictureSize = 32;

CellClass FUESidebarCellObject::cellClass() const { return CellClass::of<FUESidebarCell>(); }
CellClass FUEAtticSidebarCellObject::cellClass() const { return CellClass::of<FUEAtticSidebarCell>(); }

void FUESidebarCell::didMake() {
    TextCell::didMake();
    textLabel()->setFont(panelFontForSidebarItem());
    textLabel()->setTextColor(panelColorForSidebarItemText());
    textLabel()->setBackgroundColor(UIColor::clearColor());
    imageView()->setContentMode(UIViewContentModeCenter);
}

bool FUESidebarCell::shouldUpdateCellWithObject(const std::shared_ptr<NSObject>& object) {
    // An object of another kind gives null, which also takes away the picture of the row shown
    // before.
    const auto row = std::dynamic_pointer_cast<FUESidebarCellObject>(object);
    imageView()->setHighlightedImage(row ? row->highlightedImage : nullptr);
    return TextCell::shouldUpdateCellWithObject(object);
}

void FUESidebarCell::prepareForReuse() {
    TextCell::prepareForReuse();
    imageView()->setHighlightedImage(nullptr);
}

void FUESidebarCell::placeContent(const UIEdgeInsets& margins, CGPoint image, double text) {
    // Insets the frame as it is now, so this may run once for each TextCell::layoutSubviews(). In
    // the dark look a content view 320 wide becomes 294, and the text from 67 on gets 227.
    contentView()->setFrame(contentView()->frame().insetBy(margins));
    const CGRect room = contentView()->bounds();
    imageView()->setFrame({image, {sidebarPictureSize, sidebarPictureSize}});
    textLabel()->setFrame({text, 0, room.width - text, room.height});
}

void FUESidebarCell::layoutSubviews() {
    constexpr UIEdgeInsets margins{5, 13, 5, 13};
    TextCell::layoutSubviews();
    placeContent(margins, {11, 11}, 67);
    for (const auto& background : {backgroundView(), selectedBackgroundView()})
        if (background) background->setFrame(bounds().insetBy(margins));
}

void FUEAtticSidebarCell::didMake() {
    FUESidebarCell::didMake();
    textLabel()->setHighlightedTextColor(atticPanelColorForSidebarTextHighlight());
    setSelectedBackgroundView(make<UIView>(bounds()));
}

void FUEAtticSidebarCell::layoutSubviews() {
    // Goes past FUESidebarCell, whose version would inset the content view by its own margins
    // first.
    TextCell::layoutSubviews();
    placeContent({0, 4, 0, 4}, {6, 6}, 48);
}

}  // namespace dulm
