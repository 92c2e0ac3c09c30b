#pragma once
#include "app/screens/settings/abstract_settings.h"
#include "app/screens/settings/rows.h"
#include "voice/search/voice_preferences.h"

namespace dulm {

/// Says in which language the user speaks to the search, and leads to the list of languages. Main thread.
class JEUVoiceSearchSettingsViewController : public JEUAbstractSettingsViewController {
public:
    explicit JEUVoiceSearchSettingsViewController(const Dictionary& entry);
    TableViewModel::List list() override;

protected:
    void didMake() override;
    double emptyFooterHeight() const override { return 19; }

private:
    void showLanguageSelector();
};

/// The languages, after a first row that leaves the choice to the phone. What is checked is what is stored. Main thread.
class JEUVoiceSearchLanguageSelectorViewController : public JEUAbstractSettingsViewController {
public:
    using Languages = std::vector<PNTLanguage::Ref>;
    explicit JEUVoiceSearchLanguageSelectorViewController(Languages languageList);
    TableViewModel::List list() override;

protected:
    void didMake() override;

private:
    TableViewModel::Object choice(const std::string& text, bool isChosen, int64_t elementID, Job choose);
    const Languages languageList_;
};

}  // namespace dulm
