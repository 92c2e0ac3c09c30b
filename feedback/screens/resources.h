/*
 * Holds the text identifiers and the adjustable looks of the feedback screens. The identifiers
 * serve as positions in key arrays, while the looks are plain structs whose defaults are filled in
 * when one is created. Some defaults are derived from members declared earlier, so the order of
 * declaration counts.
 */
#pragma once
#include "ui/kit/core/color_group.h"
#include "ui/kit/core/resources.h"
#include "ui/kit/core/typography.h"

namespace dulm {

// The texts and looks of the feedback screens. An application may change the looks before a screen's view loads. Main thread.

enum class FeedbackText {
    // The order matters: each position must match that of its key in feedbackTextKeys. A new entry
    // goes to the same place in both.
    timestampLabel,
    descriptionPlaceholder,
    accountOptionExplanation,
    cancelButton,
    descriptionLabel,
    accountOption,
    systemLogLabel,
    applicationVersionLabel,
    systemLogTitle,
    applicationDataLabel,
    screenshotLabel,
    previewTitle,
    sendButton,
    osVersionLabel,
    formTitle,
    screenshotOption,
    systemDataOption,
    previewButton,
    accountLabel,
    screenshotOptionExplanation,
    deviceModelLabel,
    systemDataOptionExplanation,
};
std::string userFeedbackLocalizedStringForId(FeedbackText text);

struct FBKResources {
    // The defaults below read this once, during construction. Assigning another group afterwards
    // changes neither userDescriptionColorGroup nor the colours in option.
    BWLColorGroupRef referenceColorGroup = BWLColorGroup::greyColors();
    BWLColorGroupRef userDescriptionColorGroup = referenceColorGroup;
    UIFont userDescriptionFont = FUETypography::textFieldFont();

    struct RowLooks {
        UIFont textFont, detailTextFont;
        UIColor textColor, detailTextColor;
    };
    // Main text is set at 16 with tone 9, detail text at 14 with tone 6. Both tones are
    // dereferenced unchecked, so the reference group must have them.
    RowLooks option{FUETypography::fenlixRegularWithSize(16), FUETypography::fenlixRegularWithSize(14),
                    *referenceColorGroup->colorWithTone(9), *referenceColorGroup->colorWithTone(6)};
    // A copy, not a link: changing option on an existing object leaves the preview's looks as they
    // were. It must be declared after option to start from it.
    RowLooks preview = option;

    BWLColorGroupRef cancelButtonColorGroup = BWLColorGroup::quembaRedColors();
    BWLColorGroupRef previewButtonColorGroup = BWLColorGroup::greyColors();
    BWLColorGroupRef sendButtonColorGroup = BWLColorGroup::quembaBlueColors();
};

/// Of the older screens.
struct FKResources {
    // Like the defaults below, taken from the shared resources at the moment an FKResources is
    // created.
    UIColor lightTextColor = FUEResources::sharedInstance().lightTextColor();
    UIColor mediumTextColor = FUEResources::sharedInstance().mediumTextColor();
    UIFont userDescriptionFont = FUEResources::sharedInstance().cardDetailTextFont();
    UIFont previewTextFont = FUEResources::sharedInstance().cardTextFont();
    UIFont previewDetailTextFont = FUEResources::sharedInstance().cardDetailTextFont();
};

struct FKFeedbackPromptResources {
    // Unscoped, so a value converts by itself to an index into promptTextKeys, whose order must
    // match.
    enum Text { subtitleFormat, dismissButton, titleFormat, sendFeedbackButton, rateAppButton };  // the formats take the application's name
    static const char* keyForId(Text text);
    static std::string feedbackPromptLocalizedStringForId(Text text);
    static std::shared_ptr<UIImage> feedbackPromptIcon();
    static std::shared_ptr<UIImage> feedbackPromptBirreloIcon();  // above the title
};

}  // namespace dulm
