#include "platform_utils/open_in_app/app_parser.h"

#include "foundation/categories/collections.h"
#include "platform/base/text.h"
#include "platform/system/device.h"

namespace dulm {

static std::string textForKey(const Dictionary& entry, const char* key) { return stringForKey(entry, key).value_or(""); }
static bool flagForKey(const Dictionary& entry, const char* key) { return numberForKey(entry, key).value_or(false).boolean(); }
static std::vector<std::string> textsForKey(const Dictionary& entry, const char* key) {
    return mapUsingBlock(arrayForKey(entry, key).value_or(Array()), [](const Value& element) {
        const auto* text = element.getIf<std::string>();
        return text ? std::optional(*text) : std::nullopt;
    });
}

std::unique_ptr<VRNAppParser> VRNAppParser::appParserWithDictionary(const Dictionary& entry, const std::vector<std::string>& tldList) {
    switch (numberForKey(entry, "FormatVersion").value_or(0).int64()) {
        case 0:
            return std::make_unique<VRNAppPlistParser>(entry, tldList);
        case 1:
            return std::make_unique<VRNAppJSONParser>(entry, tldList);
        default:
            return nullptr;
    }
}

std::optional<std::string> VRNAppParser::parseName() const { return stringForKey(entry_, "AppName"); }

std::map<std::string, std::string> VRNAppParser::parseLocalizedNames() const {
    std::map<std::string, std::string> names;
    for (const auto& [language, name] : dictionaryForKey(entry_, "LocalizedAppNames").value_or(Dictionary()))
        if (const auto* text = name.getIf<std::string>()) names[language] = *text;
    return names;
}

int64_t VRNAppParser::parsePriority() const { return numberForKey(kit_, "AppPriority").value_or(0).int64(); }
bool VRNAppParser::parseSystemApp() const { return flagForKey(entry_, "IsSystemApp"); }
std::string VRNAppParser::parseBundleIdentifier() const { return textForKey(entry_, "BundleIdentifier"); }
bool VRNAppParser::parseAuthUserEnabled() const { return flagForKey(kit_, "AuthUserEnabled"); }
bool VRNAppParser::parseQuembaOwnedApp() const { return flagForKey(entry_, "QuembaOwnedApp"); }
Dictionary VRNAppParser::parseAdditionalData() const { return dictionaryForKey(kit_, "AdditionalData").value_or(Dictionary()); }

std::optional<std::set<std::string>> VRNAppParser::parseTags() const {
    if (!arrayForKey(entry_, "Tags")) return std::nullopt;
    const auto tags = textsForKey(entry_, "Tags");
    return std::set<std::string>(tags.begin(), tags.end());
}

// How links are handed over

static Dictionary actionParameters(const Dictionary& callback) {
    Dictionary parameters;
    for (const auto& text : textsForKey(callback, "x-ActionParameters"))
        if (const auto pair = split(text, "="); pair.size() == 2) parameters[pair[0]] = pair[1];
    return parameters;
}

static void addMapping(const Dictionary& entry, bool secure, const std::vector<std::string>& tldList, VRNSchemesMapping& table) {
    const auto sources = stringForKey(entry, "SourceScheme");
    if (!sources) return;
    VRNURLSchemeMapping mapping;
    mapping.destScheme = textForKey(entry, "DestinationScheme");
    mapping.destURLParameter = textForKey(entry, "DestinationURLParameter");
    mapping.setSourcePattern(textForKey(entry, "SourcePattern"), tldList);
    mapping.destPattern = textForKey(entry, "DestinationPattern");
    const Dictionary callback = dictionaryForKey(entry, "x-callback-url").value_or(Dictionary());
    mapping.xCallbackScheme = textForKey(callback, "x-Scheme");
    mapping.xCallbackAction = textForKey(callback, "x-Action");
    mapping.xCallbackParamName = textForKey(callback, "x-ParameterName");
    mapping.xCallbackActionParameters = actionParameters(callback);
    mapping.shouldSecureURLCall = secure;

    std::string list = lowercaseAscii(*sources);
    std::replace_if(
        list.begin(), list.end(), [](char c) { return std::string_view("\t\r\n\v\f").find(c) != std::string_view::npos; }, ' ');
    for (const auto& scheme : split(list, " ")) {
        mapping.sourceScheme = scheme;
        table[scheme].push_back(mapping);
    }
}

static VRNSchemesMapping mappingFromDictionary(const Dictionary& holder, bool secure, const std::vector<std::string>& tldList) {
    VRNSchemesMapping table;
    for (const Value& element : arrayForKey(holder, "Mapping").value_or(Array()))
        if (const auto* entry = element.getIf<Dictionary>()) addMapping(*entry, secure, tldList, table);
    return table;
}

VRNSchemesMapping VRNAppParser::parseSchemesMapping() const {
    return mappingFromDictionary(kit_, flagForKey(entry_, "IsSecureURLEnabled"), tldList_);
}

std::vector<VRNMappingObject> VRNAppParser::parseMappingVersions() const {
    std::vector<VRNMappingObject> versions;
    for (const Value& element : arrayForKey(kit_, "MappingVersions").value_or(Array())) {
        const auto* entry = element.getIf<Dictionary>();
        const auto sentinel = entry ? stringForKey(*entry, "VersionScheme") : std::nullopt;
        if (!sentinel) continue;
        VRNMappingObject version{.sentinelScheme = *sentinel,
                                 .versionDescription = textForKey(*entry, "VersionDescription"),
                                 .schemeMapping = mappingFromDictionary(*entry, flagForKey(*entry, "IsSecureURLEnabled"), tldList_),
                                 .isInStoreVersion = flagForKey(*entry, "IsInStoreVersion")};
        if (!version.schemeMapping.empty()) versions.push_back(std::move(version));
    }
    return versions;
}

// Format 0

std::string VRNAppPlistParser::parseStoreId() const { return textForKey(entry_, "StoreID"); }

std::map<std::string, std::string> VRNAppPlistParser::parseAppIcons() const {
    static const NSRegularExpression sizeAndScale(R"(^https?://\S+-(\d+)x\d+-(\d+)x\.\S+$)");
    std::map<std::string, std::string> icons;
    for (const auto& url : textsForKey(entry_, "AppIconURLs")) {
        const auto match = sizeAndScale.firstMatchInString(url);
        if (match && integerFromText(match->ranges[2].in(url)) == int64_t(UIDevice::current().screenScale))
            icons[std::string(match->ranges[1].in(url)) + "dp"] = url;
    }
    return icons;
}

// Format 1

VRNAppJSONParser::VRNAppJSONParser(const Dictionary& entry, const std::vector<std::string>& tldList)
    : VRNAppParser(entry, dictionaryForKey(entry, "IntentsKit").value_or(Dictionary()), tldList) {}

std::string VRNAppJSONParser::parseStoreId() const { return textForKey(entry_, "AppStoreID"); }

std::map<std::string, std::string> VRNAppJSONParser::parseAppIcons() const {
    const std::string scale = format("%.0fx", UIDevice::current().screenScale);
    std::map<std::string, std::string> icons;
    for (const auto& url : textsForKey(entry_, "Icons")) {
        const size_t line = url.rfind('_'), dot = url.rfind('.');
        if (line == std::string::npos || dot == std::string::npos || dot < line + 2) continue;
        icons[url.substr(line + 1, dot - line - 1)] = replaceAll(url, "%@", scale);
    }
    return icons;
}

}  // namespace dulm
