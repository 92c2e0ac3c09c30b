#pragma once
#include "platform_utils/open_in_app/app.h"

namespace dulm {

/// Reads an entry of the list of applications, "VRNAppsList.plist" among the resources. There are two formats, which may stand in one list;
/// "FormatVersion" tells them apart. A value of another kind than expected counts as missing.
class VRNAppParser {
public:
    static std::unique_ptr<VRNAppParser> appParserWithDictionary(const Dictionary& entry, const std::vector<std::string>& tldList);
    virtual ~VRNAppParser() = default;

    std::optional<std::string> parseName() const;
    std::map<std::string, std::string> parseLocalizedNames() const;
    int64_t parsePriority() const;
    bool parseSystemApp() const;
    virtual std::string parseStoreId() const = 0;
    std::string parseBundleIdentifier() const;
    bool parseAuthUserEnabled() const;
    bool parseQuembaOwnedApp() const;
    virtual std::map<std::string, std::string> parseAppIcons() const = 0;  // by size, such as "29dp"
    std::optional<std::set<std::string>> parseTags() const;
    VRNSchemesMapping parseSchemesMapping() const;
    std::vector<VRNMappingObject> parseMappingVersions() const;
    Dictionary parseAdditionalData() const;

protected:
    VRNAppParser(const Dictionary& entry, Dictionary kit, const std::vector<std::string>& tldList)
        : entry_(entry), kit_(std::move(kit)), tldList_(tldList) {}
    const Dictionary entry_;
    const Dictionary kit_;  // where the values for opening links lie

private:
    const std::vector<std::string> tldList_;
};

/// Format 0: everything side by side.
class VRNAppPlistParser : public VRNAppParser {
public:
    VRNAppPlistParser(const Dictionary& entry, const std::vector<std::string>& tldList) : VRNAppParser(entry, entry, tldList) {}
    std::string parseStoreId() const override;
    std::map<std::string, std::string> parseAppIcons() const override;
};

/// Format 1: an entry for several readers, with a dictionary for each.
class VRNAppJSONParser : public VRNAppParser {
public:
    VRNAppJSONParser(const Dictionary& entry, const std::vector<std::string>& tldList);
    std::string parseStoreId() const override;
    std::map<std::string, std::string> parseAppIcons() const override;
};

}  // namespace dulm
