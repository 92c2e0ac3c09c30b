/*
 * Builds the column of texts, buttons, pictures and facts about one package, in a short style for
 * its page and a full one behind the read-more button. viewDidLoad calls the building methods in
 * screen order; each view they place goes through stack(), which hangs it below currentBottomView_
 * and then makes it the new bottom. The last one is tied to the bottom of the root view, so the
 * content gives the height. Taps lead to a second controller of this class, a dialog, a URL or a
 * gallery that fills the screen.
 */
#include "watch_faces/screens/item_details.h"

#include "foundation/categories/date_text.h"
#include "foundation/drawing/web_colors.h"
#include "platform/system/application.h"
#include "platform/text/number_text.h"
#include "platform/text/strings_table.h"
#include "platform/ui/navigation/navigation_controller.h"
#include "ui/framework/base/pictures.h"
#include "ui/framework/layout/constraints.h"
#include "ui/kit/core/button.h"
#include "ui/kit/dialogs/alert_view.h"
#include "ui/kit/web/web_resources.h"
#include "watch_faces/screens/looks.h"

namespace dulm {

// previewStripHeight goes both to the gallery, which scales its pictures to it, and into the
// equation for the gallery's view, so the two cannot differ.
constexpr double detailsSideMargin = 16, detailsBottomMargin = 18, previewStripHeight = 180;
constexpr size_t mostLinesOfDetails = 999;

namespace {

/// Asks for the room around its text, too.
class WhatsNewLabel : public BXRLabel {
public:
    // The insets come off the width before the text is measured, so that it wraps where it will
    // when drawn, and are added back to the result. With insets of 20 above and below and 16 at
    // the sides, an offered width of 320 measures the text at 288, and a text 100 high asks for
    // 140.
    CGSize sizeThatFits(CGSize size) const override {
        const UIEdgeInsets& insets = textInsets();
        const CGSize text = BXRLabel::sizeThatFits({size.width - insets.left - insets.right, size.height});
        return {text.width + insets.left + insets.right, text.height + insets.top + insets.bottom};
    }
};

}  // namespace

template <class Label = BXRLabel>
static std::shared_ptr<Label> detailsParagraph(const std::string& text, const UIFont& font, const UIColor& color) {
    const auto label = watchFaceLabel<Label>(text, font, color);
    label->setNumberOfLines(mostLinesOfDetails);
    return label;
}

static std::shared_ptr<UIView> developerSectionButton(const std::string& title, const char* icon, UIAction action) {
    const auto button = BWLButton::flatButton();
    button->uppercaseTitle = false;
    button->setTitle(title, UIControlStateNormal);
    button->setImage(tessalineImageNamed(icon), UIControlStateNormal);
    button->titleLabel()->setFont(FUETypography::fenlixLightWithSize(14));
    button->setCustomTitleColor(makersColorOr(bxr_cardPrimaryActionTextColor, 0x000000));
    // The gap between icon and title is part of the button's width, so that all of the title can be tapped.
    button->setTitleEdgeInsets({0, detailsSideMargin, 0, -detailsSideMargin});
    // The title insets above move the title 16 to the right without narrowing it, and the right
    // inset here makes room for that move. The left inset puts the icon at the screen margin,
    // since stackRows starts each row at the very edge.
    button->setContentEdgeInsets({0, detailsSideMargin, 0, detailsSideMargin});
    button->addTarget(std::move(action), UIControlEventTouchUpInside);
    return button;
}

// No equation ties the labels to the bottom of the row, so the row gets no height from them;
// stackRows fixes it.
static std::shared_ptr<UIView> metadataField(const std::string& key, const std::string& value) {
    const UIColor color = makersColorOr(bxr_mainForegroundColor, 0x000000);
    const auto keyLabel = watchFaceLabel(key, FUETypography::fenlixMediumWithSize(12), color);
    const auto valueLabel = watchFaceLabel(value, FUETypography::fenlixLightWithSize(12), color);
    const auto row = make<UIView>();
    addConstrainedSubviews(*row, {keyLabel, valueLabel});
    addEquations(*row,
                 {"keyLabel.top = super.top", "valueLabel.top = keyLabel.bottom", "keyLabel.left = super.left + screenMargin",
                  "valueLabel.left = super.left + screenMargin"},
                 {{"keyLabel", keyLabel}, {"valueLabel", valueLabel}}, {{"screenMargin", detailsSideMargin}});
    return row;
}

UIStatusBarStyle BXEWatchFaceStoreItemDetailsViewController::preferredStatusBarStyle() const { return makersStatusBarStyle(); }

// From the top down

void BXEWatchFaceStoreItemDetailsViewController::viewDidLoad() {
    view()->setBackgroundColor(watchFaceScreenBackground());
    if (style_ == Main) {
        stackDividerBar(0);
        stackDescriptions();
        stackReadMoreButton();
        stackPreviewGallery();
        setUpDeveloperSectionLabelAndButtons();
    } else {
        stackDescriptions();
        stackDividerBar(32);
        setUpDeveloperSectionWithMetadataListing();
    }
    // This closes the chain from top to bottom that gives the view its height. currentBottomView_
    // is set by now in both styles, because stackDescriptions stacks the short description
    // whatever the package holds; the optional parts may add nothing.
    addEquations(*view(), {"bottomElementOnScreen.bottom = super.bottom - screenMarginBottom"},
                 {{"bottomElementOnScreen", currentBottomView_}}, {{"screenMarginBottom", detailsBottomMargin}});
}

// Ties the top of the new view to the bottom of the last one, or to the top of the root view when
// it is the first. The equations are taken by value, as the vertical one is added to them. In the
// Main style the divider bar lies at 0 and is 1 high, so the short description with its margin of
// 20 starts at 21.
void BXEWatchFaceStoreItemDetailsViewController::stack(const View& current, double margin, std::vector<std::string> equations) {
    addConstrainedSubviews(*view(), {current});
    VRNLayoutConstraintParser::Views views{{"current", current}};
    if (currentBottomView_) views.emplace("previous", currentBottomView_);
    equations.push_back(currentBottomView_ ? "current.top = previous.bottom + margin" : "current.top = super.top + margin");
    addEquations(*view(), equations, views,
                 {{"margin", margin},
                  {"screenMarginHorizontal", detailsSideMargin},
                  {"dividerBarHeight", 1},
                  {"readMoreButtonHeight", 26},
                  {"previewGalleryViewHeight", previewStripHeight},
                  {"developerSectionElementHeight", 24}});
    // Moved on only after the equations are made, since they need the view before this one as
    // "previous".
    currentBottomView_ = current;
}

void BXEWatchFaceStoreItemDetailsViewController::stackDividerBar(double margin) {
    const auto bar = make<UIView>();
    bar->setBackgroundColor(makersColor(bxr_mainButtonBackgroundColor).value_or(UIColor::colorWithWhite(0, 0.12)));
    stack(bar, margin,
          {"current.left = super.left + screenMarginHorizontal", "current.right = super.right - screenMarginHorizontal",
           "current.height = dividerBarHeight"});
}

void BXEWatchFaceStoreItemDetailsViewController::stackText(const View& label, double margin) {
    stack(label, margin, {"current.left = super.left + screenMarginHorizontal", "current.right = super.right - screenMarginHorizontal"});
}

void BXEWatchFaceStoreItemDetailsViewController::stackDescriptions() {
    const UIFont bodyFont = FUETypography::fenlixLightWithSize(16);
    const auto promoText =
        detailsParagraph(package_->shortDescription(), style_ == Main ? bodyFont : FUETypography::fenlixRegularWithSize(18),
                         makersColorOr(bxr_mainTitleTextColor, 0x000000));
    promoText->setTextAlignment(NSTextAlignmentCenter);
    stackText(promoText, style_ == Main ? 20 : 8);

    if (const std::string changes = package_->recentChanges(); !changes.empty()) {
        const std::string text = localizedStringForKey("PACKAGE_UPDATES_LABEL", "WHAT'S NEW") + "\n\n" + changes;
        // The text is black whatever colors the maker has chosen, because the box behind it has a
        // fixed pale color too.
        const auto whatsNew = detailsParagraph<WhatsNewLabel>(text, bodyFont, UIColor::blackColor());
        whatsNew->setBackgroundColor(bxr_colorFromRGB(0xCFDFE7, 1));
        whatsNew->setTextInsets({20, 16, 20, 16});
        stackText(whatsNew, 24);
    }
    if (const std::string description = package_->fullDescription(); style_ == Full && !description.empty())
        stackText(detailsParagraph(description, bodyFont, makersColorOr(bxr_mainTitleTextColor, 0x231F20)), 32);
}

void BXEWatchFaceStoreItemDetailsViewController::stackReadMoreButton() {
    const auto button = BWLButton::flatButton();
    button->setCustomTitleColor(makersColorOr(bxr_cardPrimaryActionTextColor, 0x4CA9DF));
    button->titleLabel()->setFont(FUETypography::fenlixMediumWithSize(18));
    button->setContentEdgeInsets({0, detailsSideMargin, 0, detailsSideMargin});  // the usual ones leave its letters no height
    button->setTitle(localizedStringForKey("READ_MORE_LABEL", "READ MORE"), UIControlStateNormal);
    button->addTarget({this, &BXEWatchFaceStoreItemDetailsViewController::userDidSelectReadMoreButton}, UIControlEventTouchUpInside);
    stack(button, 20, {"current.height = readMoreButtonHeight", "current.centerx = super.centerx"});
}

void BXEWatchFaceStoreItemDetailsViewController::stackPreviewGallery() {
    // Without pictures nothing is stacked and currentBottomView_ stays the read-more button, so
    // the developer section moves up to it.
    if (package_->galleryURLs().empty()) return;
    const auto gallery = make<BXEWatchFaceStoreItemGalleryViewController>(package_, previewStripHeight, false, std::nullopt);
    // This controller owns the gallery as its child, so a strong reference back would keep both
    // alive for good.
    gallery->delegate = weak(this);
    addChildViewController(gallery);
    stack(gallery->view(), 20,
          {"current.width = super.width", "current.height = previewGalleryViewHeight", "current.centerx = super.centerx"});
    gallery->didMoveToParentViewController(this);
}

// The margin goes above the first row only, the spacing above the others. With 32 for both, as in
// the list of facts, the tops of neighboring rows are 24 + 32 = 56 apart. Without rows
// currentBottomView_ stays as it is.
void BXEWatchFaceStoreItemDetailsViewController::stackRows(const std::vector<View>& rows, double margin, double spacing) {
    for (const View& row : rows)
        stack(row, row == rows.front() ? margin : spacing, {"current.left = super.left", "current.height = developerSectionElementHeight"});
}

void BXEWatchFaceStoreItemDetailsViewController::setUpDeveloperSectionLabelAndButtons() {
    // The rows are gathered before anything is stacked, so that the heading, which has to come
    // first, can be left out when there are none.
    std::vector<View> rows;
    const auto addLink = [&](const char* key, const char* title, const char* icon, const std::string& url) {
        // The action copies url, because it runs at a tap, when the string passed in may be long
        // gone.
        const UIAction open(this, [url] { UIApplication::sharedApplication().openURL(url); });
        rows.push_back(developerSectionButton(localizedStringForKey(key, title), icon, open));
    };
    if (const NSURL website = package_->developerWebsite())
        addLink("VISIT_WEBPAGE_BUTTON_LABEL", "Visit webpage", "ic_web_page.png", website.absoluteString());
    if (const std::string address = package_->developerEmail(); !address.empty())
        addLink("SEND_EMAIL_BUTTON_LABEL", "Send email", "ic_send_mail.png", "mailto:" + address);
    if (const NSURL policy = package_->developerPrivacyPolicy())
        addLink("PRIVACY_POLICY_BUTTON_LABEL", "Privacy policy", "ic_privacy_policy.png", policy.absoluteString());
    if (!package_->getPermissionsRequiringUserConfirmation().empty())
        rows.push_back(developerSectionButton(localizedStringForKey("PERMISSION_DETAILS_BUTTON_LABEL", "Permission details"),
                                              "ic_permission.png",
                                              {this, &BXEWatchFaceStoreItemDetailsViewController::userDidSelectPermissionDetails}));
    if (rows.empty()) return;

    const auto heading = watchFaceLabel(localizedStringForKey("DEVELOPER_SECTION_LABEL", "DEVELOPER"),
                                        FUETypography::fenlixLightWithSize(14), makersColorOr(bxr_mainTitleTextColor, 0x000000));
    stack(heading, 32, {"current.left = super.left + screenMarginHorizontal"});
    stackRows(rows, 16, 18);
}

void BXEWatchFaceStoreItemDetailsViewController::setUpDeveloperSectionWithMetadataListing() {
    // A time at or before the start of 1970 counts as unknown: its text is left empty below, and
    // the row is dropped instead of showing a date from 1970.
    const Date updated = package_->lastUpdated();
    const struct {
        const char *key, *title;
        std::string value;
    } facts[] = {
        {"VERSION_LABEL", "Version", package_->versionName()},
        {"LAST_UPDATED_LABEL", "Updated on", updated.since1970() > 0 ? stringWithFormatTemplate(updated, "MMMdy") : ""},
        {"FILE_SIZE_LABEL", "Size", byteCountText(package_->fileSize())},
        {"HOST_LABEL", "Offered by", package_->hostedBy()},
        {"DEVELOPER_EMAIL_LABEL", "Developer e-mail", package_->developerEmail()},
    };
    std::vector<View> rows;
    // Rows keep the order of the table. A fact with an empty value gets none, and if all are empty
    // the divider bar remains the bottom view.
    for (const auto& fact : facts)
        if (!fact.value.empty()) rows.push_back(metadataField(localizedStringForKey(fact.key, fact.title), fact.value));
    stackRows(rows, 32, 32);
}

// Where it leads

void BXEWatchFaceStoreItemDetailsViewController::userDidSelectReadMoreButton() {
    const auto navigation = navigationController();
    if (!navigation) return;
    // This needs a parent controller, whose view lends its frame; the package's page adds itself
    // as one.
    const auto scrollView = make<UIScrollView>(parentViewController()->view()->frame());
    scrollView->setBackgroundColor(watchFaceScreenBackground());
    const auto page = make<UIViewController>();
    page->setView(scrollView);
    page->setTitle(package_->title());
    // The close button calls back into this controller and not the new page. The page it belongs
    // to stays below the new one in the same navigation stack, so it can pop it.
    page->navigationItem()->setLeftBarButtonItem(
        itemForMakersHeader(BWLIconClose, {this, &BXEWatchFaceStoreItemDetailsViewController::userDidSelectReadMoreCloseButton}));

    const auto details = make<BXEWatchFaceStoreItemDetailsViewController>(package_, Full);
    page->addChildViewController(details);
    addConstrainedSubviews(*scrollView, {details->view()});
    // The four edges make the height of the details the height that can be scrolled, and the equal
    // width keeps the page from scrolling sideways.
    addEquations(*scrollView,
                 {"scrollingContent.top = super.top", "scrollingContent.bottom = super.bottom", "scrollingContent.left = super.left",
                  "scrollingContent.right = super.right", "scrollingContent.width = super.width"},
                 {{"scrollingContent", details->view()}});
    details->didMoveToParentViewController(page.get());
    navigation->pushViewController(page, true);
}

void BXEWatchFaceStoreItemDetailsViewController::userDidSelectReadMoreCloseButton() {
    if (const auto navigation = navigationController()) navigation->popViewControllerAnimated(true);
}

void BXEWatchFaceStoreItemDetailsViewController::userDidSelectPermissionDetails() {
    std::string lines;
    for (const std::string& permission : package_->getPermissionsRequiringUserConfirmation())
        lines += (lines.empty() ? "" : "\n") + permission;
    const auto dialog = FUEAlertView::infoDialog();
    dialog->setSubtitle(lines);
    dialog->show();
}

void BXEWatchFaceStoreItemDetailsViewController::didSelectGalleryItemAtIndex(size_t index) {
    // The height of 0 is never read: a gallery that fills the screen takes its sizes from its view
    // and the screen. It needs no delegate either, as it reports no taps.
    const auto gallery = make<BXEWatchFaceStoreItemGalleryViewController>(package_, 0, true, index);
    const auto close = make<UIBarButtonItem>(FUEWebResources::webClose(), UIBarButtonItemStylePlain,
                                             UIAction(this, &BXEWatchFaceStoreItemDetailsViewController::closeGallery));
    close->setAccessibilityLabel(BWLIcon::accessibilityLabelForType(BWLIconClose));
    gallery->navigationItem()->setLeftBarButtonItem(close);
    // The gallery is presented and not pushed, so it brings a navigation controller of its own,
    // whose bar holds the close button.
    const auto navigation = make<UINavigationController>(gallery);
    UINavigationBar& bar = *navigation->navigationBar();
    bar.setTintColor(UIColor::whiteColor());
    bar.barTintColor = UIColor::blackColor();
    bar.barStyle = UIBarStyleBlack;
    bar.translucent = false;
    presentViewController(navigation, true);
}

}  // namespace dulm
