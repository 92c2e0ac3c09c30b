/*
 * Keeps the state of a form's checkboxes and copies it into the report on request. The report's
 * own switches and the application's options live in two maps, both keyed by element id. A form
 * builds its rows with makeRows, hands a tapped row to flip, and calls writeInto before the report
 * is previewed or sent.
 */
#include "feedback/screens/choices.h"

#include "feedback/screens/resources.h"
#include "platform/text/character_set.h"

namespace dulm {

// The order here is the order of the rows. Each id also needs a key in whatReportOffers, because
// at() throws for one that is missing.
constexpr struct {
    FeedbackChoices::ElementID id;
    FeedbackText title, explanation;
} switchRows[] = {
    {FeedbackChoices::systemData, FeedbackText::systemDataOption, FeedbackText::systemDataOptionExplanation},
    {FeedbackChoices::screenshot, FeedbackText::screenshotOption, FeedbackText::screenshotOptionExplanation},
    {FeedbackChoices::account, FeedbackText::accountOption, FeedbackText::accountOptionExplanation},
};

// Seeds the switches and later decides which rows exist. A report with system data allowed, no
// screenshot and an email gives true, false, true: two rows, both checked.
static std::map<int64_t, bool> whatReportOffers(const FKFeedbackReport& report) {
    return {{FeedbackChoices::systemData, !report.systemDataDisabled},
            {FeedbackChoices::screenshot, report.screenshot != nullptr},
            {FeedbackChoices::account, report.userEmail.has_value()}};
}

FeedbackChoices::FeedbackChoices(const FKFeedbackReport& report) : switches_(whatReportOffers(report)) {}

void FeedbackChoices::setProductSpecificOptions(std::vector<FeedbackOption> options) {
    options_ = std::move(options);
    // States of an earlier set of options must not reach the report. If two options share an id,
    // the later one's state stands.
    customOptionStates_.clear();
    for (const FeedbackOption& option : options_) customOptionStates_[option.elementID] = option.checked;
}

std::vector<std::shared_ptr<FUECheckboxContentViewObject>> FeedbackChoices::makeRows(const FKFeedbackReport& report,
                                                                                     FUECheckboxPosition position) const {
    std::vector<std::shared_ptr<FUECheckboxContentViewObject>> rows;
    const auto add = [&](const FeedbackOption& option) {
        rows.push_back(make<FUECheckboxContentViewObject>(option.title, option.subtitle, option.checked, option.elementID, position));
        rows.back()->numberOfTextLines = rows.back()->numberOfDetailTextLines = 0;
    };
    const auto text = userFeedbackLocalizedStringForId;
    for (const auto& row : switchRows) {
        if (!whatReportOffers(report).at(row.id)) continue;
        add({row.id, text(row.title), text(row.explanation), switches_.at(row.id)});
        rows.back()->shouldLayoutForRTL = true;
    }
    for (const FeedbackOption& option : options_) add(option);
    return rows;
}

void FeedbackChoices::flip(FUECheckboxContentViewObject& row, bool animated) {
    row.setChecked(!row.checked(), animated);
    // The id picks the map: -2 is a key of switches_, while 7 is not and goes to
    // customOptionStates_.
    auto& states = switches_.contains(row.elementID) ? switches_ : customOptionStates_;
    states[row.elementID] = row.checked();
}

void FeedbackChoices::writeInto(FKFeedbackReport& report, const std::string& description) const {
    report.userDescription = trim(description, NSCharacterSet::whitespaceAndNewlineCharacterSet());
    report.shouldIncludeAccountInformation = switches_.at(account);
    report.setShouldIncludeSystemData(switches_.at(systemData));
    report.shouldIncludeScreenshot = switches_.at(screenshot);
    report.productSpecificOptionStates = customOptionStates_;
}

}  // namespace dulm
