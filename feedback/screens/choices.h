#pragma once
#include "feedback/report.h"
#include "ui/kit/rows/checkbox_row.h"

namespace dulm {

/// A checkbox of the application's own. Its id is none of -1, -2 and -3.
struct FeedbackOption {
    int64_t elementID;
    std::string title, subtitle;
    bool checked = false;
};

/// The checkboxes of a form, of either generation: what the user lets go with a report. All that the report has is checked at first.
/// Main thread.
class FeedbackChoices {
public:
    enum ElementID : int64_t { systemData = -1, screenshot = -2, account = -3 };
    explicit FeedbackChoices(const FKFeedbackReport& report);

    void setProductSpecificOptions(std::vector<FeedbackOption> options);
    std::vector<std::shared_ptr<FUECheckboxContentViewObject>> makeRows(const FKFeedbackReport& report, FUECheckboxPosition position) const;
    void flip(FUECheckboxContentViewObject& row, bool animated);
    void writeInto(FKFeedbackReport& report, const std::string& description) const;

private:
    std::map<int64_t, bool> switches_, customOptionStates_;  // by element id
    std::vector<FeedbackOption> options_;
};

}  // namespace dulm
