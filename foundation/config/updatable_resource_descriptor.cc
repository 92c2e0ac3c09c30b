#include "foundation/config/updatable_resource_descriptor.h"

#include "foundation/config/hosts.h"
#include "foundation/config/quemba_locale.h"
#include "foundation/config/resource_version.h"
#include "platform/base/format.h"
#include "platform/storage/file_manager.h"
#include "platform/storage/user_defaults.h"
#include "platform/system/notification_center.h"

namespace dulm {

constexpr const char* configurationFolder = "qv-config";  // on the server and in the bundle
constexpr const char* pathOnServer = "/qv-config/%@/%@/%@";
constexpr const char* anyLocale = "ANY";

// The installed versions: each a dictionary by file, in the user defaults.
constexpr const char *versionKey = "kXNResourceCurrentVersionKey", *localeKey = "kJEUResourceCurrentLocaleKey",
                     *applicationVersionKey = "kXNResourceLastApplicationVersionKey", *lastCheckKey = "kXNResourceLastUpdateTimeKey";

static NSFileManager& files() { return NSFileManager::defaultManager(); }
static const std::string& currentLocale() { return VRNLocale::quembaLocale().locale(); }

/// The bundle's folders of configuration files, the one for the user's own locale first.
static std::vector<std::string> searchPathForDefaultConfigFilesInCurrentLocale(const NSBundle& bundle) {
    const auto folder = bundle.pathForResource(configurationFolder, "");
    if (!folder) return {};
    return {pathAppending(*folder, currentLocale()), pathAppending(*folder, anyLocale), *folder};
}

XNUpdatableResourceDescriptor::XNUpdatableResourceDescriptor(std::string identifier, std::shared_ptr<NSBundle> bundle)
    : resourceIdentifier(std::move(identifier)),
      applicationIdentifier(NSBundle::mainBundle().bundleIdentifier),
      applicationVersion(NSBundle::mainBundle().bundleVersion),
      defaultsBundle(std::move(bundle)) {}

std::string XNUpdatableResourceDescriptor::updateURL() const {
    const std::string inLocaleFolder = newestMatchingLocale.value_or(localResourceLocale().value_or(anyLocale)) + "/" + resourceIdentifier;
    return hosts::https(hosts::staticFiles,
                        format(pathOnServer, applicationIdentifier, applicationVersion, pathOverride.value_or(inLocaleFolder)));
}

/// The version is normalised because the remembered one is: the file has to be found again after a restart.
std::string XNUpdatableResourceDescriptor::updateResourcePath() const {
    const size_t dot = resourceIdentifier.rfind('.');
    const std::string version = stringByNormalizingVersion(newestResourceVersion.value_or(localResourceVersion().value_or("0.0.0")));
    std::string name = format("%@_%@_%@_%@", resourceIdentifier.substr(0, dot), applicationVersion, version, currentLocale());
    if (dot != std::string::npos) name += resourceIdentifier.substr(dot);
    return pathAppending(files().applicationSupportFolder(), name);
}

std::optional<std::string> XNUpdatableResourceDescriptor::bundleResourcePath() const {
    if (auto path = pathOverride ? defaultsBundle->pathForResource(*pathOverride, "") : std::nullopt) return path;
    for (auto& folder : searchPathForDefaultConfigFilesInCurrentLocale(*defaultsBundle))
        if (auto path = pathAppending(folder, resourceIdentifier); files().exists(path)) return path;
    return std::nullopt;
}

std::optional<std::string> XNUpdatableResourceDescriptor::resourcePath() const {
    const std::string fetched = updateResourcePath();
    return files().exists(fetched) ? fetched : bundleResourcePath();
}

// What is remembered

Value XNUpdatableResourceDescriptor::valueForKey(const char* key) const {
    return NSUserDefaults::standardUserDefaults().objectForKey(key)[resourceIdentifier];
}

void XNUpdatableResourceDescriptor::setResourceValue(const Value& value, const char* key) {
    struct Writing : NSObject {
        Lock lock;  // several files share a dictionary
    };
    std::lock_guard guard(shared<Writing>().lock);
    auto& defaults = NSUserDefaults::standardUserDefaults();
    auto all = defaults.dictionaryForKey(key).value_or(Dictionary());
    if (value.isNull())
        all.erase(resourceIdentifier);
    else
        all[resourceIdentifier] = value;
    defaults.setObject(all, key);
}

template <class T>
static std::optional<T> typed(const Value& value) {  // of another type is as good as none
    auto* found = value.getIf<T>();
    return found ? std::optional<T>(*found) : std::nullopt;
}

std::optional<std::string> XNUpdatableResourceDescriptor::localResourceVersion() const {
    const auto version = typed<std::string>(valueForKey(versionKey));
    return version ? std::optional(stringByNormalizingVersion(*version)) : std::nullopt;
}
std::optional<std::string> XNUpdatableResourceDescriptor::localResourceLocale() const { return typed<std::string>(valueForKey(localeKey)); }
std::optional<std::string> XNUpdatableResourceDescriptor::localResourceApplicationVersion() const {
    return typed<std::string>(valueForKey(applicationVersionKey));
}
std::optional<Date> XNUpdatableResourceDescriptor::lastUpdateCheck() const { return typed<Date>(valueForKey(lastCheckKey)); }

void XNUpdatableResourceDescriptor::setLocalResourceVersion(const std::optional<std::string>& version) {
    setResourceValue(version, versionKey);
}
void XNUpdatableResourceDescriptor::setLocalResourceLocale(const std::optional<std::string>& locale) {
    setResourceValue(locale, localeKey);
}
void XNUpdatableResourceDescriptor::setLocalResourceApplicationVersion(const std::optional<std::string>& version) {
    setResourceValue(version, applicationVersionKey);
}
void XNUpdatableResourceDescriptor::setLastUpdateCheck(const std::optional<Date>& date) { setResourceValue(date, lastCheckKey); }

// Checks

void XNUpdatableResourceDescriptor::initializePersistentValues() {
    setLastUpdateCheck(Date());
    setLocalResourceVersion("0.0.0");
    setLocalResourceLocale(currentLocale());
    setLocalResourceApplicationVersion(applicationVersion);
}

bool XNUpdatableResourceDescriptor::shouldCheckForUpdate() {
    if (!lastUpdateCheck()) {
        initializePersistentValues();
        return true;
    }
    return (newestResourceVersion && isNewerVersionThan(*newestResourceVersion, localResourceVersion())) ||
           localResourceLocale() != currentLocale() || localResourceApplicationVersion() != applicationVersion;
}

void XNUpdatableResourceDescriptor::updateCheckDidFinishWithSuccess(bool success) {
    setLastUpdateCheck(Date::now());
    if (!success) return;
    setLocalResourceVersion(newestResourceVersion);
    setLocalResourceLocale(currentLocale());
    setLocalResourceApplicationVersion(applicationVersion);
    NSNotificationCenter::defaultCenter().post(kXNUpdatableResourceDidUpdateNotification, strong(this));
}

}  // namespace dulm
