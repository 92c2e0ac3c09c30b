#include "location_reporting/rules/environment.h"

#include "platform/storage/file_manager.h"
#include "platform/system/bundle.h"
#include "platform/system/device.h"

namespace dulm {

static std::set<std::string> localizationsOfTexts() {
    constexpr std::string_view suffix = ".lproj";
    const auto folder = NSBundle::mainBundle().pathForResource("ULR", "bundle");
    std::set<std::string> localizations;
    if (!folder) return localizations;
    for (auto& name : NSFileManager::defaultManager().list(*folder).valueOr({}))
        if (name.ends_with(suffix)) localizations.insert(name.substr(0, name.size() - suffix.size()));
    return localizations;
}

ULREnvironment::ULREnvironment()
    : onlyQueryableSchemesCanBeAsked(UIDevice::current().systemVersionIsAtLeast("9.0.0")), textLocalizations(localizationsOfTexts()) {
    const Value schemes = NSBundle::mainBundle().objectForInfoDictionaryKey("LSApplicationQueriesSchemes");
    if (auto* list = schemes.getIf<Array>())
        for (auto& scheme : *list) queryableURLSchemes.insert(scheme.string());
}

}  // namespace dulm
