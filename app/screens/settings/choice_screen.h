#pragma once
#include "app/screens/settings/abstract_settings.h"

namespace dulm {

/// Lets the user pick one of a setting's choices. The setting holds its number. Main thread.
class JEUSettingsChoiceViewController : public JEUAbstractSettingsViewController {
public:
    JEUSettingsChoiceViewController(Array choices, std::string preferenceKey, const std::string& title);
    TableViewModel::List list() override;
    void didRotateFromInterfaceOrientation(UIInterfaceOrientation from) override;

protected:
    void didMake() override;
    std::string titleForFooterInSection(size_t section) override;

private:
    uint64_t selected() const;
    const Array choices_;
    const std::string preferenceKey_;
};

}  // namespace dulm
