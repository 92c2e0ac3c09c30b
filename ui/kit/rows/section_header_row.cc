/*
 * Sets up the row that heads a section: a text row with header fonts and a lighter colour, marked
 * as a section header. The row's constructor chooses the looks, and the view clears its label
 * backgrounds once and mirrors itself after the base class's layout.
 */
#include "ui/kit/rows/section_header_row.h"

namespace dulm {

FUESectionHeaderContentViewObject::FUESectionHeaderContentViewObject(std::string title, std::string subtitle,
                                                                     std::shared_ptr<UIImage> image)
    : FUETextContentViewObject(std::move(title), std::move(subtitle), std::move(image)) {
    // Tells this row's kind apart from the ordinary rows that share its base class.
    elementKind = FUEContentViewElementKindSectionHeader;
    textColor = FUEResources::sharedInstance().lightTextColor();
    textFont = FUETypography::body2Font();
    detailTextFont = FUETypography::captionFont();
}

ContentViewClass FUESectionHeaderContentViewObject::contentViewClass() const { return ContentViewClass::of<FUESectionHeaderContentView>(); }

void FUESectionHeaderContentView::didMake() {
    FUETextContentView::didMake();
    textLabel()->setTextColor(FUEResources::sharedInstance().lightTextColor());
    // Clear backgrounds let whatever lies behind the header show through the labels.
    textLabel()->setBackgroundColor(UIColor::clearColor());
    detailTextLabel()->setBackgroundColor(UIColor::clearColor());
}

void FUESectionHeaderContentView::layoutSubviews() {
    FUETextContentView::layoutSubviews();
    // Has to come after the base layout, because it works on the frames set there. The class is
    // named so that the mirroring is tied to this very class and not to one derived from it.
    mirrorIfExactly<FUESectionHeaderContentView>();
}

}  // namespace dulm
