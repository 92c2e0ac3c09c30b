/*
 * Fills an alert that asks for a rating, and passes the user's choice on to the prompt's delegate.
 * The three buttons end in tell, which calls the matching delegate method; the rating button first
 * opens the store if there is a URL. The free functions work out that URL from a store id and the
 * system version, and put the prompt on screen.
 */
#include "feedback/screens/rate_app_view.h"

#include "feedback/screens/resources.h"
#include "foundation/config/hosts.h"
#include "platform/base/text.h"
#include "platform/system/application.h"
#include "platform/system/bundle.h"
#include "platform/system/device.h"
#include "platform/text/strings_table.h"
#include "ui/kit/core/kit_functions.h"

namespace dulm {

constexpr double promptTextAlpha = 0.54, promptLineSpacing = 2;

// The display name is looked up in the InfoPlist strings table, so that a translated name can
// appear, and the value from the info dictionary is passed along with the key.
static std::string applicationDisplayName() {
    constexpr const char* key = "CFBundleDisplayName";
    return localizedStringForKey(key, NSBundle::mainBundle().objectForInfoDictionaryKey(key).string(), "InfoPlist");
}

void FKRateAppView::didMake() {
    FUEAlertView::didMake();
    using Resources = FKFeedbackPromptResources;
    const auto text = Resources::feedbackPromptLocalizedStringForId;

    setTitle(format(text(Resources::titleFormat), applicationDisplayName()));
    titleLabel()->setTextColor(UIColor::whiteColor());
    titleLabel()->setFont(FUETypography::headlineFont());
    const TextAttributes body{.font = FUETypography::body1Font(),
                              .foregroundColor = BWLColorGroup::textColorOnColor(UIColor::whiteColor(), promptTextAlpha, 0),
                              .paragraphStyle = NSParagraphStyle{.lineSpacing = promptLineSpacing}};
    setAttributedText(NSAttributedString(format(text(Resources::subtitleFormat), applicationDisplayName()), body));

    // The actions capture a bare this, so each is wrapped with weakly before the alert stores it.
    // The text's key doubles as the button's identifier.
    const auto add = [&](Resources::Text title, Job action) { addTitle(text(title), Resources::keyForId(title), weakly(this, action)); };
    add(Resources::rateAppButton, [this] { didTapRateNow(); });
    add(Resources::sendFeedbackButton, [this] { tell(&FKFeedbackPromptDelegate::userTappedSendFeedback); });
    add(Resources::dismissButton, [this] { tell(&FKFeedbackPromptDelegate::userTappedDismiss); });

    setHeaderBackgroundColor(BWLColorGroup::quembaRedColors()->regularColor());
    const auto picture = Resources::feedbackPromptBirreloIcon();
    // The picture is dereferenced for flipping, so it is tested first; a missing one is passed on
    // as null.
    setTitleBackgroundImage(picture && FUEIsRTLLayout() ? FUEImageFlippedForRTL(*picture) : picture);
}

void FKRateAppView::didTapRateNow() {
    // With an empty URL no store opens, but the delegate is still told of the choice.
    if (appStoreURL) UIApplication::sharedApplication().openURL(appStoreURL.absoluteString());
    tell(&FKFeedbackPromptDelegate::userTappedRateApp);
}

void FKRateAppView::tell(void (FKFeedbackPromptDelegate::*choice)(FKRateAppView&)) {
    // The inherited delegate has a more general type. If it has gone, or is not an
    // FKFeedbackPromptDelegate, the cast gives null and the choice is dropped.
    if (const auto listener = std::dynamic_pointer_cast<FKFeedbackPromptDelegate>(delegate.lock())) ((*listener).*choice)(*this);
}

NSURL FKAppStoreURLForAppID(const std::string& storeId) {
    if (storeId.empty()) return {};
    const double system = realFromText(UIDevice::current().systemVersion);
    // False only from 7.0 up to, but not including, 7.1. Version 6.1 or 7.1 gets the review page,
    // while 7.0 with id 123 gets a path ending in "/app/id123".
    const bool hasReviewPage = system < 7.0 || system >= 7.1;
    const char* path = hasReviewPage ? "/WebObjects/MZStore.woa/wa/viewContentsUserReviews?type=Purple+Software&id=" : "/app/id";
    return NSURL::fromString(format("itms-apps://%@%@%@", hosts::appStore, path, storeId));
}

void fk_presentFeedbackPromptWithURL(const NSURL& url, std::weak_ptr<FKFeedbackPromptDelegate> delegate) {
    const auto prompt = make<FKRateAppView>();
    // URL and delegate are set before the prompt is shown, since the buttons read both when
    // tapped.
    prompt->appStoreURL = url;
    prompt->delegate = std::move(delegate);
    prompt->show();
}

}  // namespace dulm
