#pragma once
#include "app/screens/settings/abstract_settings.h"
#include "app/screens/settings/vocabulary.h"
#include "ui/kit/rows/checkbox_row.h"

namespace dulm {

/// Chooses whose events the watch shows: the phone's, the account's, or none. Main thread.
class BXECalendarCardsSettingsViewController : public JEUAbstractSettingsViewController, public JEUSettingsDrillDownViewControllerProtocol {
public:
    explicit BXECalendarCardsSettingsViewController(const Dictionary& entry);
    TableViewModel::List list() override;
    std::string subtitleText() override;
    void viewWillAppear(bool animated) override;

private:
    void didMake() override;
    void selectChoice(size_t choice);
    std::vector<std::shared_ptr<FUECheckboxContentViewObject>> choices_;
};

}  // namespace dulm
