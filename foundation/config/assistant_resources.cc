#include "foundation/config/assistant_resources.h"

#include "foundation/categories/locale_facts.h"

namespace dulm {

std::vector<std::string> JEUVeyResourcesList::supportedLocales() const {
    const Value data = resources_->resourceData();
    std::vector<std::string> countries;
    if (const auto* listed = data["SupportedLocales"].getIf<Array>())
        for (const auto& country : *listed) countries.push_back(country.string());
    return countries;
}

void JEURemindersConfig::didMake() {
    const auto takeLanguages = [this](const Value& data) {
        const auto* languages = data["SupportedLanguages"].getIf<Dictionary>();
        supportedLanguages_ = languages ? *languages : Dictionary();
    };
    reminders_ = BXRUpdatableResource::updatableResourceFromFile("Reminders.plist", weakly(this, takeLanguages));
}

std::string JEURemindersConfig::phrase(const char* key, const char* fallback) const {
    const auto language = supportedLanguages_.find(bxr_preferredLanguage());
    const auto* text = language == supportedLanguages_.end() ? nullptr : language->second[key].getIf<std::string>();
    return text ? *text : fallback;
}

}  // namespace dulm
