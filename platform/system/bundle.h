#pragma once
#include <optional>
#include <string>
#include <vector>

#include "platform/dispatch/process.h"

namespace dulm {

/// The program's resources: everything that lies in the `resources/` folders of the source tree, joined by the build into
/// one folder beside the programs.
class NSBundle : public NSObject {
public:
    static NSBundle& mainBundle() { return shared<NSBundle>(); }

    NSBundle();
    std::string resourcePath;  // tests may point it elsewhere
    std::string bundleIdentifier = "com.quemba.dulm";
    std::string bundleVersion = "1.6.10";  // "CFBundleVersion"
    std::string bundleName = "Dulm";
    std::string shortVersion = bundleVersion;  // "CFBundleShortVersionString"
    std::vector<std::string> localizations{"en"};
    std::set<std::string> backgroundModes;  // "UIBackgroundModes": what may go on behind other applications, such as "location"

    Dictionary declarations;  // what else the program tells the system of itself, such as its URL schemes under "CFBundleURLTypes"

    /// The names and versions above under their keys, the declarations, and whatever "Info.plist" among the resources adds.
    Dictionary infoDictionary() const;
    std::set<std::string> urlSchemes() const;  // by which other applications open this one
    Value objectForInfoDictionaryKey(const std::string& key) const { return Value(infoDictionary())[key]; }

    /// "Flags" and "plist", perhaps in a folder below the resources; none when there is no such file. Names with ".." or
    /// a leading "/" are nobody's.
    std::optional<std::string> pathForResource(const std::string& name, const std::string& type, const std::string& folder = "") const;
    Dictionary propertyList(const std::string& name) const;  // "Info" is Info.plist; empty when it is missing or can't be read
};

}  // namespace dulm
