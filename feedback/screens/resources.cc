/*
 * Maps the enumerators of the feedback screens to keys in two strings tables, and loads the
 * prompt's pictures. An enumerator's value is the position of its key, so arrays and enumerations
 * must change together.
 */
#include "feedback/screens/resources.h"

#include "platform/text/strings_table.h"

namespace dulm {

constexpr const char* promptBundle = "FeedbackKitFeedbackPrompt.bundle";

// In the order of the enumerations.
constexpr std::array feedbackTextKeys = {
    "Preview_TimestampLabel",
    "Compose_DescriptionPlaceholder",
    "Compose_IncludeQuembaAccountExplanation",
    "Preview_CancelButtonLabel",
    "Preview_DescriptionLabel",
    "Compose_IncludeQuembaAccountLabel",
    "Preview_SystemLogLabel",
    "Preview_ApplicationVersionLabel",
    "SystemLog_HeaderTitle",
    "Preview_ApplicationDataLabel",
    "Preview_ScreenshotPreviewLabel",
    "Preview_HeaderTitle",
    "Preview_SendButtonLabel",
    "Preview_OSVersionLabel",
    "Compose_HeaderTitle",
    "Compose_ScreenshotOptionLabel",
    "Compose_SystemDataOptionLabel",
    "Compose_PreviewButtonLabel",
    "Preview_QuembaAccountLabel",
    "Compose_ScreenshotOptionExplanation",
    "Preview_DeviceModelLabel",
    "Compose_SystemDataOptionExplanation",
};
// The array takes its length from the list, so a forgotten key is no compile error but shifts
// those after it. For instance titleFormat is 2 and finds "Prompt_Title".
constexpr std::array promptTextKeys = {
    "Prompt_Subtitle", "Prompt_DismissButtonLabel", "Prompt_Title", "Prompt_SendFeedbackButtonLabel", "Prompt_RateAppButtonLabel",
};

std::string userFeedbackLocalizedStringForId(FeedbackText text) {
    // FeedbackText is a scoped enumeration and needs the cast to serve as an index: previewTitle
    // is 11 and gives "Preview_HeaderTitle". A value past the end makes at() throw.
    return localizedStringForKey(feedbackTextKeys.at(size_t(text)), {}, "FeedbackKitUserFeedback", "FeedbackKitUserFeedback.bundle");
}

// The returned pointer refers to a string literal, so it stays valid and need not be freed.
const char* FKFeedbackPromptResources::keyForId(Text text) { return promptTextKeys.at(text); }

std::string FKFeedbackPromptResources::feedbackPromptLocalizedStringForId(Text text) {
    return localizedStringForKey(keyForId(text), {}, "FeedbackKitFeedbackPrompt", promptBundle);
}

std::shared_ptr<UIImage> FKFeedbackPromptResources::feedbackPromptIcon() {
    return FUEResources::sharedInstance().imageWithResourceName("heart_icon", promptBundle);
}

std::shared_ptr<UIImage> FKFeedbackPromptResources::feedbackPromptBirreloIcon() {
    return FUEResources::sharedInstance().imageWithResourceName("rate_app_header", promptBundle);
}

}  // namespace dulm
