#pragma once
#include "platform/base/data.h"
#include "platform/system/bundle.h"

namespace dulm {

/// Posted on the main thread, with the file's descriptor, once a newer copy of a configuration file is installed.
inline constexpr const char* kXNUpdatableResourceDidUpdateNotification = "kXNUpdatableResourceDidUpdateNotification";

/// What is known of one configuration file: where it lies, which version is installed, which is the newest. What is
/// installed is remembered in the user defaults and so the same for all descriptors of one file.
class XNUpdatableResourceDescriptor : public NSObject {
public:
    explicit XNUpdatableResourceDescriptor(std::string resourceIdentifier,
                                           std::shared_ptr<NSBundle> defaultsBundle = strong(&NSBundle::mainBundle()));

    const std::string resourceIdentifier;  // "Flags.plist"
    const std::string applicationIdentifier, applicationVersion;
    const std::shared_ptr<NSBundle> defaultsBundle;

    // What the manifest says of the newest version.
    std::optional<std::string> newestResourceVersion;
    std::optional<Data> newestResourceSignature;
    std::optional<std::string> newestMatchingLocale = "ANY";  // the locale that the entry is for
    std::optional<std::string> pathOverride;                  // below the server's folder, and below the bundle's

    std::string updateURL() const;
    std::string updateResourcePath() const;                 // where a fetched copy is, or would be
    std::optional<std::string> bundleResourcePath() const;  // where the copy is that came with the application
    std::optional<std::string> resourcePath() const;        // the better one of those that exist

    std::optional<std::string> localResourceVersion() const;
    std::optional<std::string> localResourceLocale() const;
    std::optional<std::string> localResourceApplicationVersion() const;  // under which it was fetched
    std::optional<Date> lastUpdateCheck() const;
    void setLocalResourceVersion(const std::optional<std::string>& version);
    void setLocalResourceLocale(const std::optional<std::string>& locale);
    void setLocalResourceApplicationVersion(const std::optional<std::string>& version);
    void setLastUpdateCheck(const std::optional<Date>& date);

    /// Whether to fetch the file: there is a newer version, or the installed one was for another locale or application.
    bool shouldCheckForUpdate();
    void initializePersistentValues();
    /// Remembers what is installed now and tells everybody.
    virtual void updateCheckDidFinishWithSuccess(bool success);

private:
    Value valueForKey(const char* key) const;
    void setResourceValue(const Value& value, const char* key);
};

}  // namespace dulm
