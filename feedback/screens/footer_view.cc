/*
 * Draws a bar with two buttons and fixes it to the bottom of a collection screen. Setting a title
 * shows a button and asks for a new layout, in which layoutSubviews places the visible buttons
 * from the right edge inwards. layoutInCollectionViewController sets the bar's frame and enlarges
 * the collection's bottom inset, so that the last rows can scroll clear of it.
 */
#include "feedback/screens/footer_view.h"

#include "ui/kit/header/header_view_controller.h"

namespace dulm {

constexpr double footerBorderHeight = 0.5, footerButtonMiddle = 26.5, footerButtonMargin = 8;

FBKDoubleButtonFooterView::FBKDoubleButtonFooterView() {
    setBackgroundColor(UIColor::whiteColor());
    topBorderView_->setBackgroundColor(BWLColorGroup::greyColors()->regularColor());
    addSubview(topBorderView_);
    for (const auto& button : {leftButton, rightButton}) {
        button->setUnderlyingColor(UIColor::whiteColor());
        button->setHidden(true);
        addSubview(button);
    }
}

void FBKDoubleButtonFooterView::setLeftButtonTitle(const std::string& title, BWLColorGroupRef colorGroup, UIAction action) {
    setUpButton(*leftButton, title, std::move(colorGroup), std::move(action));
}

void FBKDoubleButtonFooterView::setRightButtonTitle(const std::string& title, BWLColorGroupRef colorGroup, UIAction action) {
    setUpButton(*rightButton, title, std::move(colorGroup), std::move(action));
}

void FBKDoubleButtonFooterView::setUpButton(BWLButton& button, const std::string& title, BWLColorGroupRef colorGroup, UIAction action) {
    button.setTitle(title, UIControlStateNormal);
    button.setColorGroup(std::move(colorGroup));
    button.addTarget(std::move(action), UIControlEventTouchUpInside);
    // An empty title hides the button again, and layoutSubviews then leaves no gap for it.
    button.setHidden(title.empty());
    setNeedsLayout();
}

void FBKDoubleButtonFooterView::layoutSubviews() {
    UIView::layoutSubviews();
    topBorderView_->setFrame({0, 0, bounds().width, footerBorderHeight});
    double right = bounds().width;
    // In a bar 320 wide, a right button of 60 starts at 252 and is centred at 282; a left one of
    // 80 then starts at 164. With the right one hidden, the left moves to the edge.
    for (const auto& button : {rightButton, leftButton}) {
        button->sizeToFit();
        if (button->isHidden()) continue;
        const double width = button->bounds().width;
        right -= footerButtonMargin + width;
        button->setCenter({right + width / 2, footerButtonMiddle});
    }
}

void FBKDoubleButtonFooterView::layoutInCollectionViewController(BWLCollectionViewController& controller) {
    const CGRect screen = controller.view()->bounds();
    setFrame({0, screen.height - height - layoutBottomOffset, screen.width, height});
    layoutIfNeeded();

    const auto list = controller.collectionView();
    // Repeated calls also end here, once the inset has been set to the bar's height.
    if (list->contentInset().bottom >= height) return;  // more is the keyboard's, and is taken away again when that goes
    const auto makeRoom = [&] {
        UIEdgeInsets inset = list->contentInset();
        inset.bottom = list->scrollIndicatorInsets.bottom = height;
        list->setContentInset(inset);
    };
    // makeRoom refers to the local list, so the header has to run it before this method returns.
    if (const auto header = fue_flexibleHeader(controller))
        header->changeContentInsets(makeRoom);
    else
        makeRoom();
}

}  // namespace dulm
