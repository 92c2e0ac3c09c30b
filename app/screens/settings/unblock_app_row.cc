/*
 * Shows a blocked application as a text row with a button beside the text. The row object carries
 * the application, the flag and the callback, and names the view class that draws it. On each
 * update the view shows or hides the button, and that state then decides how much width the text
 * gets. A tap hands the row's application to the callback, if there is one.
 */
#include "app/screens/settings/unblock_app_row.h"

#include "platform/text/strings_table.h"

namespace dulm {

constexpr CGSize unblockButtonSize{100, 30};
constexpr double unblockButtonMargin = 20, roomForUnblockButton = 120;

// The base is initialized before the members, so app is still whole when its name and reason are
// read, and is moved from only afterwards.
BXEUnblockAppContentViewObject::BXEUnblockAppContentViewObject(std::shared_ptr<BXRAppPreferences> app, bool canBlock, Unblock unblock)
    : FUETextContentViewObject(app->displayName(), app->muteReasonString()),
      appPreferences(std::move(app)),
      canBlock(canBlock),
      unblock(std::move(unblock)) {}

ContentViewClass BXEUnblockAppContentViewObject::contentViewClass() const { return ContentViewClass::of<BXEUnblockAppContentView>(); }

void BXEUnblockAppContentView::didMake() {
    FUETextContentView::didMake();
    unblockButton_->setTitle(localizedStringForKey("MUTED_APPS_UNBLOCK", "Unblock"), UIControlStateNormal);
    unblockButton_->titleLabel()->setAdjustsFontSizeToFitWidth(true);
    unblockButton_->setContentEdgeInsets({});
    unblockButton_->addTarget({this, &BXEUnblockAppContentView::unblockApp}, UIControlEventTouchUpInside);
    addSubview(unblockButton_);
}

void BXEUnblockAppContentView::updateViewWithObject(const std::shared_ptr<NSObject>& object) {
    FUETextContentView::updateViewWithObject(object);
    const auto row = objectAs<BXEUnblockAppContentViewObject>();
    unblockButton_->setHidden(!row || !row->canBlock);
}

CGRect BXEUnblockAppContentView::boundsForText() const {
    CGRect area = FUETextContentView::boundsForText();
    // 120 is the button's width of 100 plus its margin of 20, so the text gives up just what the
    // button takes.
    if (!unblockButton_->isHidden()) area.width -= roomForUnblockButton;
    return area;
}

void BXEUnblockAppContentView::layoutSubviews() {
    FUETextContentView::layoutSubviews();
    const auto [width, height] = unblockButtonSize;
    unblockButton_->setFrame({bounds().width - unblockButtonMargin - width, (bounds().height - height) / 2, width, height});
    mirrorIfExactly<BXEUnblockAppContentView>();
}

void BXEUnblockAppContentView::unblockApp() {
    if (const auto row = objectAs<BXEUnblockAppContentViewObject>(); row && row->unblock) row->unblock(*row->appPreferences);
}

}  // namespace dulm
