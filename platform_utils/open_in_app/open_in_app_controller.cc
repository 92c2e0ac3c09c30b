/*
 * Matches links with applications and sends them off. The lists are read into arrays, didMake
 * builds the applications from them, and a map from scheme to applications narrows the candidates
 * for a link; that map is derived state, rebuilt when the configuration or the user's preferences
 * change. Opening goes from the expanded link through the application's own conversion to
 * openTarget, which may swap the result for a keychain token, and then to the delegate or the
 * system. Returning to the foreground removes a keychain entry that this controller left behind.
 */
#include "platform_utils/open_in_app/open_in_app_controller.h"

#include "foundation/categories/functional.h"
#include "platform/base/text.h"
#include "platform/storage/file_manager.h"
#include "platform/storage/json.h"
#include "platform/storage/property_list.h"
#include "platform/system/bundle.h"
#include "platform/system/notification_center.h"
#include "platform_utils/open_in_app/app_user_preferences.h"
#include "platform_utils/open_in_app/intents_kit_keychain.h"

namespace dulm {

// The lists

static std::optional<Array> arrayFromFile(const std::string& path, bool isJson = false) {
    const auto bytes = NSFileManager::defaultManager().read(path);
    // A failed read hands its error on to `value`, so an unreadable file, broken content and a top
    // level that is no array all end in none.
    const auto value = !bytes ? Result<Value>(bytes.error()) : isJson ? valueFromJsonData(*bytes) : valueFromPropertyList(*bytes);
    const Array* list = value ? value->getIf<Array>() : nullptr;
    return list ? std::optional(*list) : std::nullopt;
}

std::shared_ptr<VRNOpenInAppController> VRNOpenInAppController::controllerWithResources() {
    // An application may bring its own list under the same name, which then wins over the one in
    // the kit's bundle.
    const auto path = [](const char* name) {
        const auto own = NSBundle::mainBundle().pathForResource(name, "plist");
        return own ? own : NSBundle::mainBundle().pathForResource(name, "plist", "IntentsKitResources.bundle");
    };
    return controllerWithAppsListFile(path("VRNAppsList").value_or(""), path("VRNTLDsList").value_or(""));
}

std::shared_ptr<VRNOpenInAppController> VRNOpenInAppController::controllerWithAppsListFile(const std::string& path,
                                                                                           const std::string& tldListFile) {
    const bool isJson = path.ends_with(".json");
    const auto apps = isJson || path.ends_with(".plist") ? arrayFromFile(path, isJson) : std::nullopt;
    return apps ? make<VRNOpenInAppController>(*apps, arrayFromFile(tldListFile).value_or(Array())) : nullptr;
}

/// "co.uk" becomes "co\.uk", and so does what is escaped already.
static std::string escapedDomain(const Value& domain) { return replaceAll(replaceAll(domain.string(), "\\.", "."), ".", "\\."); }

// None when nothing is declared, which appCanQueryScheme takes as leave to ask about every scheme
// but an empty one. Otherwise "http" and "https" join the declared ones.
static std::optional<std::set<std::string>> declaredSchemes() {
    const Value declared = NSBundle::mainBundle().objectForInfoDictionaryKey("LSApplicationQueriesSchemes");
    const auto* schemes = declared.getIf<Array>();
    if (!schemes || schemes->empty()) return std::nullopt;
    std::set<std::string> all{"http", "https"};
    for (const Value& scheme : *schemes) all.insert(scheme.string());
    return all;
}

VRNOpenInAppController::VRNOpenInAppController(const Array& appsList, const Array& tldList,
                                               std::shared_ptr<UIApplication> sharedApplication)
    : appsList_(appsList),
      tldList_(map(tldList, escapedDomain)),
      sharedApplication_(sharedApplication ? std::move(sharedApplication) : strong(&UIApplication::sharedApplication())),
      canQuerySchemes_(declaredSchemes()) {
    callback_.sourceApp = NSBundle::mainBundle().objectForInfoDictionaryKey("CFBundleDisplayName").string();
}

// Does the part of the setup that hands out weak(this): the applications get the controller as
// their delegate, and appCanQueryScheme answers them. Elements that aren't dictionaries, or that
// appWithDictionary refuses, are skipped. Of several system applications the last one listed is
// kept.
void VRNOpenInAppController::didMake() {
    for (const Value& element : appsList_) {
        const auto* entry = element.getIf<Dictionary>();
        const App app = entry ? VRNApp::appWithDictionary(*entry, tldList_, weak(this), sharedApplication_) : nullptr;
        if (!app) continue;
        apps_.push_back(app);
        if (app->isSystemApp()) systemApp_ = app;
    }
    updateSchemesMapping();
    auto& center = NSNotificationCenter::defaultCenter();
    center.addObserver(this, UIApplicationWillEnterForegroundNotification, nullptr, [this](auto&) { clearSecureURLEntry(); });
    center.addObserver(this, kAppUserPreferencesNotification, nullptr, [this](auto&) { updateSchemesMapping(); });
}

bool VRNOpenInAppController::appCanQueryScheme(const VRNApp&, const std::string& scheme) {
    return !scheme.empty() && (!canQuerySchemes_ || canQuerySchemes_->contains(lowercaseAscii(scheme)));
}

// Which applications take part

bool VRNOpenInAppControllerConfig::Apps::holds(const VRNApp& app) const {
    return names.contains(app.name()) || storeIDs.contains(app.storeId()) || app.hasAnyOfTags(tags);
}

bool VRNOpenInAppControllerConfig::isVRNAppEnabled(const VRNApp& app) const {
    // The blacklist comes first, so an application on both lists stays out, and so does one
    // refused while all are enabled.
    return !blacklist.holds(app) && (areAllAppsEnabled || whitelist.holds(app));
}

// Decides afresh for each application, so a later call undoes an earlier one. An excluded system
// application loses its post here, and an included one fills the post when it is empty.
void VRNOpenInAppController::configure(const VRNOpenInAppControllerConfig& config) {
    for (const App& app : apps_) {
        app->included = config.isVRNAppEnabled(*app);
        if (app->included && !systemApp_ && app->isSystemApp()) systemApp_ = app;
        if (!app->included && systemApp_ == app) systemApp_ = nullptr;
    }
    updateSchemesMapping();
}

// Built from scratch, in the order of the list. An application stands under each scheme it
// supports; one that is excluded or switched off by the user is left out, so knownAppsForURL
// doesn't find it there.
void VRNOpenInAppController::updateSchemesMapping() {
    schemesMapping_.clear();
    for (const App& app : apps_)
        if (app->included && VRNAppUserPreferences::isAppEnabled(*app))
            for (const auto& scheme : app->supportedSchemes()) schemesMapping_[scheme].push_back(app);
}

std::vector<VRNOpenInAppController::App> VRNOpenInAppController::filteredApps(const std::function<bool(const App&)>& admits) const {
    return filter(apps_, [&](const App& app) { return app->included && admits(app); });
}

// Also finds an application that the user has switched off: here it is `included` that counts.
VRNOpenInAppController::App VRNOpenInAppController::appWithName(const std::string& name) const {
    for (const App& app : apps_)
        if (app->included && app->name() == name) return app;
    return nullptr;
}

std::vector<VRNOpenInAppController::App> VRNOpenInAppController::knownAppsForURL(const NSURL& given) const {
    const NSURL url = expanded(given);
    std::vector<App> known;
    const auto candidates = schemesMapping_.find(lowercaseAscii(url.scheme()));
    if (candidates != schemesMapping_.end() && !isDurableDeepLinkURL(url.absoluteString()))
        known = filter(candidates->second, [&](const App& app) { return app->appURLforURL(url) || app->appXCallbackURLforURL(url); });
    if (known.empty() && systemApp_ && systemApp_->canOpenURL(url)) known.push_back(systemApp_);
    // Stable, so that applications of equal priority keep the order of the list.
    std::stable_sort(known.begin(), known.end(), [](const App& a, const App& b) { return a->priority() > b->priority(); });
    return known;
}

std::vector<VRNOpenInAppController::App> VRNOpenInAppController::availableAppsForURL(const NSURL& url) const {
    return filter(knownAppsForURL(url), [](const App& app) { return app->isInstalled(); });
}

// Opening

bool VRNOpenInAppController::openURL(const NSURL& url) {
    if (!url) return false;
    // The delegate's answer is final, even a false one; the system gets the URL when there is no
    // delegate or no answer.
    const auto opener = delegate.lock();
    const auto answer = opener ? opener->openURL(url) : std::nullopt;
    return answer ? *answer : sharedApplication_->openURL(url.absoluteString());
}

bool VRNOpenInAppController::openTarget(NSURL target, const NSURL& link, const VRNApp& app, bool forXCallback) {
    if (!target) return false;
    // The link, not the converted target, decides whether the keychain is used. The flag is set
    // once an entry has been stored, so that clearSecureURLEntry knows there is something to
    // remove.
    if (!disableSecureURLs && app.shouldSecureURL(link, forXCallback)) {
        if (const NSURL secure = VRNIntentsKitKeychain::secureURLFromURL(target)) {
            target = secure;
            isSecureURLActive_ = true;
        }
    }
    return openURL(target);
}

bool VRNOpenInAppController::openURL(const NSURL& url, const App& inApp, const std::string& hashedUserId) {
    if (!inApp || !inApp->included) return false;
    const NSURL link = expanded(url);
    // The plain form is preferred; the x-callback form, here with an empty callback, serves an
    // application that gives no plain one.
    const NSURL plain = inApp->appURLforURL(link, hashedUserId);
    return openTarget(plain ? plain : inApp->appXCallbackURLforURL(link, {}, hashedUserId), link, *inApp, false);
}

bool VRNOpenInAppController::openURL(const NSURL& url, const App& inApp, VRNApp::Callback callback, const std::string& hashedUserId) {
    if (!inApp || !inApp->included) return false;
    const NSURL link = expanded(url);
    // The source is this application's display name, whatever the caller has put there.
    callback.sourceApp = callback_.sourceApp;
    return openTarget(inApp->appXCallbackURLforURL(link, callback, hashedUserId), link, *inApp, true);
}

bool VRNOpenInAppController::openURLWithXCallbackURL(const NSURL& url, const App& inApp, const std::string& hashedUserId) {
    return useXCallbackURL_ && openURL(url, inApp, callback_, hashedUserId);
}

bool VRNOpenInAppController::openInAppStore(const VRNApp& app) {
    return app.included && openURL(NSURL::fromString(app.appStoreURL().value_or("")));
}

void VRNOpenInAppController::setXCallbackURLs(const NSURL& success, const NSURL& error, const NSURL& cancel, const NSURL& sourceIcon) {
    callback_.successURL = success;
    callback_.errorURL = error;
    callback_.cancelURL = cancel;
    callback_.sourceIconURL = sourceIcon;
    useXCallbackURL_ = success || error || cancel;
}

void VRNOpenInAppController::addXCallbackActionParameter(const std::string& key, const std::string& value) {
    callback_.actionParameters[key] = value.empty() ? Value() : Value(value);
}

// Links that go by way of the keychain

/// The user is back: what the other application hasn't fetched by now, it never will.
void VRNOpenInAppController::clearSecureURLEntry() {
    // The exchange resets the flag, so returning a second time doesn't touch the keychain. The
    // entry goes only if this application made it; one that another has stored since stays.
    if (std::exchange(isSecureURLActive_, false))
        VRNIntentsKitKeychain::clearSecureURLEntryForSourceApplication(NSBundle::mainBundle().bundleIdentifier);
}

VRNOpenInAppController::Original VRNOpenInAppController::originalURLFromSecureURL(const NSURL& url, const std::string& sourceApplication) {
    // Read before the next call, which deletes the entry on success; `hadEntry` would otherwise be
    // false for the very links that arrived.
    const auto entry = VRNIntentsKitKeychain::currentSecureURLEntry();
    const NSURL original = VRNIntentsKitKeychain::originalURLFromSecureURL(url, sourceApplication, entry);
    return {original ? original : url, entry.has_value()};
}

}  // namespace dulm
