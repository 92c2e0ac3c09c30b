/*
 * Reads, when the environment is made, the host's property lists and the language folders of its
 * text bundle into plain sets that the rules then look things up in.
 */
#include "location_reporting/rules/environment.h"

#include "platform/storage/file_manager.h"
#include "platform/system/bundle.h"
#include "platform/system/device.h"

namespace dulm {

// "en_GB.lproj" counts as "en_GB". A folder that can't be listed gives the same empty set as a
// missing one.
static std::set<std::string> localizationsIn(const std::string& folder) {
    constexpr std::string_view suffix = ".lproj";
    std::set<std::string> localizations;
    if (folder.empty()) return localizations;
    for (auto& name : NSFileManager::defaultManager().list(folder).valueOr({}))
        if (name.ends_with(suffix)) localizations.insert(name.substr(0, name.size() - suffix.size()));
    return localizations;
}

// Anything but an array gives an empty set. The result is sorted, as std::includes and
// std::set_difference in the host's checks need it.
static std::set<std::string> textsIn(const Value& list) {
    std::set<std::string> texts;
    if (auto* all = list.getIf<Array>())
        for (auto& text : *all) texts.insert(text.string());
    return texts;
}

// Members are initialised as the class declares them, so textFolder has to stay declared before
// textLocalizations, which reads it.
ULREnvironment::ULREnvironment()
    : onlyQueryableSchemesCanBeAsked(UIDevice::current().systemVersionIsAtLeast("9.0.0")),
      textFolder(NSBundle::mainBundle().pathForResource("ULR", "bundle").value_or("")),
      textLocalizations(localizationsIn(textFolder)) {
    const Value hosts = NSBundle::mainBundle().propertyList("ULRHosts");
    requiredURLSchemes = textsIn(hosts["requiredURLSchemes"]);
    optionalURLSchemes = textsIn(hosts["optionalURLSchemes"]);
    bundlesWithoutLocationMode = textsIn(hosts["bundlesWithoutLocationMode"]);
    trackingId = hosts["trackingId"].string();
    queryableURLSchemes = textsIn(NSBundle::mainBundle().objectForInfoDictionaryKey("LSApplicationQueriesSchemes"));
}

}  // namespace dulm
