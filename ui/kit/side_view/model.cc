/*
 * Builds the accounts and items that a host hands to the side view, and computes the standard
 * layout of an item's row. The layout works from the outside in: the icon and the accessory take
 * their places at the two ends, the title gets the width between them, and title and subtitle are
 * then centred together.
 */
#include "ui/kit/side_view/model.h"

#include "ui/kit/core/kit_functions.h"
#include "ui/kit/side_panel/panel_resources.h"

namespace dulm {

FUESideViewProfile::FUESideViewProfile(std::string profileID, std::string displayName, std::string email, Image image,
                                       Image backgroundImage)
    : sideViewProfileID(std::move(profileID)),
      sideViewProfileDisplayName(std::move(displayName)),
      sideViewProfileEmail(std::move(email)),
      sideViewProfileImage(std::move(image)),
      sideViewProfileBackgroundImage(std::move(backgroundImage)) {}

std::string FUESideViewProfile::description() const {
    return format("<%@: %p> {\n  email: %@\n}", isa().name(), static_cast<const void*>(this), sideViewProfileEmail);
}

// The standard layout source is one shared object. It can serve all items, as it keeps nothing
// about any of them.
FUESideViewItem::FUESideViewItem(std::string title, std::shared_ptr<UIImage> icon, std::shared_ptr<UIImage> selectedIcon)
    : title(std::move(title)),
      icon(std::move(icon)),
      selectedIcon(std::move(selectedIcon)),
      layoutSource(FUESideViewItemLayoutSource::standard()) {}

static double heightOfLine(const std::string& text, const UIFont& font, CGSize room) {
    return FUETextSizeWithFont(text, font, NSLineBreakByTruncatingTail, room).height;
}

FUESideViewItemLayoutSpec FUESideViewItemLayoutSource::layoutSpecForItem(const FUESideViewItem& item, const CGRect& bounds) const {
    constexpr double margin = 16, iconSize = 24, titleAfterIcon = 72, lineGap = 4;
    const auto middle = [&](double height) { return std::floor((bounds.height - height) / 2); };
    FUESideViewItemLayoutSpec spec;
    spec.iconFrame = {margin, middle(iconSize), iconSize, iconSize};

    // Without an icon the text moves to the start of the row, so titles with and without icons
    // don't line up.
    const double x = bounds.x + (item.icon ? titleAfterIcon : margin);
    double width = bounds.width - (x + margin);
    if (item.accessoryView) {
        const CGSize size = item.accessoryView->frame().size();
        const double height = std::min(size.height, bounds.height);
        // The accessory takes its own width and a margin from the text. In a row of 320 by 48 with
        // an icon, an accessory of 50 by 30 leaves 320 - 88 - 66 = 166 for the title and lies at
        // 72 + 166 + 16 = 254, 9 from the top, which leaves 16 at the end.
        width -= size.width + margin;
        spec.accessoryFrame = {x + width + margin, middle(height), size.width, height};
    }

    const double titleHeight =
        std::min(std::ceil(heightOfLine(item.title, panelFontForSideViewItemCellTitle(), {width, bounds.height})), bounds.height);
    // The height of the whole text block. It grows by a subtitle, so the title can't be placed
    // until that is known.
    double both = titleHeight;
    if (item.subtitle) {
        const double subtitleHeight = heightOfLine(*item.subtitle, panelFontForSideViewItemCellSubtitle(), bounds.size());
        both += lineGap + subtitleHeight;
        // With a title of 20 and a subtitle of 16 the block is 40 high. In a row of 48 it starts
        // at 4, which puts the title at 4 and the subtitle at 4 + 20 + 4 = 28.
        spec.subtitleFrame = {x, middle(both) + titleHeight + lineGap, width, subtitleHeight};
    }
    spec.titleFrame = {x, middle(both), width, titleHeight};
    return spec;
}

}  // namespace dulm
