/*
 * Gives the platform's search bar its look, once and in the constructor: pictures for the strip
 * and for both states of the clear button, a shifted icon and text, and a light font.
 */
#include "app/screens/settings/search_bar.h"

#include "ui/framework/base/font_provider.h"
#include "ui/framework/base/pictures.h"

namespace dulm {

constexpr double searchIconShift = 4, searchTextShift = 16;

JEUSettingsSearchBar::JEUSettingsSearchBar(const CGRect& frame) : UISearchBar(frame) {
    setBackgroundImage(searchImage("qma-vey-suggestion-searchbox.png"));
    searchField()->setBackgroundColor(std::nullopt);  // the strip shows through
    setPositionAdjustments(searchIconShift, searchTextShift);
    const auto& clear = searchField()->clearButton();
    clear->setImage(searchImage("qma-vey-suggestion-x.png"), UIControlStateNormal);
    clear->setImage(searchImage("qma-vey-suggestion-x-pressed.png"), UIControlStateHighlighted);
    // 20 points on a tablet, 16 elsewhere.
    searchField()->setFont(JEUFontProvider::lightSearchFontOfSize(DeviceIsTablet() ? 20 : 16));
}

}  // namespace dulm
