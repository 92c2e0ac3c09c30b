/*
 * Builds a bar around one text field and passes the field's events on to the bar's delegate. The
 * constructor sets the looks, didMake connects the events, and layoutSubviews fits the field into
 * the bounds. A delegate that is gone is skipped.
 */
#include "platform/ui/text/search_bar.h"

#include "platform/ui/marks.h"

namespace dulm {

constexpr double searchBarMargin = 8, searchFieldHeight = 30;

UISearchBar::UISearchBar(const CGRect& frame) : UIView(frame) {
    UIView::setBackgroundColor(UIColor::colorWithWhite(0.85));
    field_->setBackgroundColor(UIColor::whiteColor());
    field_->layer()->setCornerRadius(5);
    field_->setFont(UIFont::systemFontOfSize(14));
    field_->setClearButtonMode(UITextFieldViewModeAlways);
    field_->returnKeyType = UIReturnKeySearch;
    setPositionAdjustments(0, 0);
    UIView::addSubview(field_);
}

void UISearchBar::didMake() {
    UIView::didMake();
    // Shares ownership with the bar but points at its private delegate base, a conversion that
    // outside code can't make.
    field_->delegate = std::shared_ptr<UITextFieldDelegate>(strong(this), this);
    const auto changed = [this] {
        if (const auto told = delegate.lock()) told->searchBarTextDidChange(*this, std::string(text()));
    };
    field_->addTarget({this, changed}, UIControlEventEditingChanged);
}

void UISearchBar::tell(void (UISearchBarDelegate::*what)(UISearchBar&)) {
    if (const auto told = delegate.lock()) (told.get()->*what)(*this);
}

bool UISearchBar::textFieldShouldReturn(UITextField&) {
    tell(&UISearchBarDelegate::searchBarSearchButtonClicked);
    return true;
}

void UISearchBar::setPositionAdjustments(double ofSearchIcon, double ofText) {
    const auto lens = make<UIImageView>(imageOfMark(UIMark::Search));
    // ofText widens the room and so pushes the text, while ofSearchIcon moves the lens alone: a
    // lens 14 wide with ofText 5 makes a room of 14 + 16 + 5 = 35.
    const auto room = make<UIView>(CGRect(0, 0, lens->bounds().width + 2 * searchBarMargin + ofText, lens->bounds().height));
    lens->setFrame(lens->bounds().movedBy(searchBarMargin + ofSearchIcon, 0));
    room->addSubview(lens);
    room->setUserInteractionEnabled(false);
    field_->setLeftView(room);
    field_->setLeftViewMode(UITextFieldViewModeAlways);
}

void UISearchBar::layoutSubviews() {
    // In a bar 44 high the field starts at (44 - 30) / 2 = 7; rounding keeps it on whole points.
    const double y = std::round((bounds().height - searchFieldHeight) / 2);
    field_->setFrame({searchBarMargin, y, std::max(bounds().width - 2 * searchBarMargin, 0.0), searchFieldHeight});
}

}  // namespace dulm
