/*
 * Finds out how the maker of the paired watch wants the application to look, stores it in the user
 * defaults and reads it back from there. An import asks for the maker's file first and turns to
 * the watch's setup item if that fails or is no JSON object. The result replaces everything
 * stored, and a notification follows. Colours and the store flag share one dictionary under one
 * key, so a single removal clears them all, and the getters depend on nothing but that dictionary.
 */
#include "watch_link/settings/oem_customizations.h"

#include "fetcher/session/session_fetcher.h"
#include "foundation/categories/url_arguments.h"
#include "foundation/config/hosts.h"
#include "foundation/drawing/web_colors.h"
#include "platform/storage/json.h"
#include "platform/storage/keyed_archive.h"
#include "platform/system/notification_center.h"
#include "watch_link/messages/data_bundle.h"
#include "watch_link/settings/settings_manager.h"
#include "watch_link/wearable_service.h"

namespace dulm {

constexpr const char* setupItem = "/setup/oem_setup_info/";
constexpr const char *storedKey = "kOEMCustomizations", *storeEnabledKey = "flag.store_enabled", *colorKeyStart = "color.";
constexpr float darkestLightBrightness = 0.38f;  // a header is dark up to it

// What the maker says

std::shared_ptr<BXROEMCustomizations> BXROEMCustomizations::customizationsWithJSONData(const Data& file) {
    // JSON that parses but isn't an object, such as [1] or null, is refused like broken text, so
    // that the caller can turn to the watch.
    const auto parsed = valueFromJsonData(file);
    if (!parsed || !parsed->getIf<Dictionary>()) return nullptr;
    auto customizations = make<BXROEMCustomizations>();
    // Colours are taken one by one: an entry that can't be read as a colour is left out, and the
    // others still count.
    if (const auto* colors = (*parsed)["colors"].getIf<Dictionary>())
        for (auto& [name, text] : *colors)
            if (const auto color = bxr_briskenColorFromHexString(text.string())) customizations->colorMap_.emplace(name, *color);
    // The file says what to suppress, the field what is enabled, hence the negation. A file
    // without the flag leaves the store enabled.
    customizations->watchFaceStoreEnabled_ = !(*parsed)["suppress_watchface_store"].boolean();
    if (const auto* variant = (*parsed)["watchface_store_variant"].getIf<std::string>())
        customizations->watchFaceStoreVariantName_ = *variant;
    return customizations;
}

BXROEMCustomizations::BXROEMCustomizations(const BXRDataItemInternal& setupItem) {
    const auto setup = setupItem.dataBundle();
    // Without a bundle the defaults of the fields stand: no colours, and the store enabled.
    if (!setup) return;
    // Here colours are ARGB numbers and not text as in the file. For a name that occurs twice,
    // emplace keeps the first.
    if (const auto colors = fieldForFieldName(*setup, "oem_companion_colors"))
        for (auto&& color : dataBundleFields(*colors)) colorMap_.emplace(color->name(), bxr_colorFromARGB(uint32Value(*color)));
    watchFaceStoreEnabled_ = !valueInBundle(*setup, "suppress_get_watchfaces_link")->valueBoolean();
}

/// The watch's own word, perhaps only once it arrives.
static MZRPromise::Ref customizationsFromWatch() {
    const auto& link = BXRWearableService::sharedInstance();
    const auto& data = link.dataService();
    // The data service may not exist yet; that counts as having no records, and the wait below
    // takes over.
    const auto stored = data ? data->itemsOf({setupItem}) : BXRDataService::Records();
    if (!stored.empty()) return MZRPromise::completedPromiseWithResult(make<BXROEMCustomizations>(*stored[0]->dataItem()));
    // Takes the first matching record that isn't a deletion. There is no time limit, so the
    // promise stays open until the watch sends its item.
    return link.allDataItems()
        .filter([](const BXRDataItemRecord::Ref& record) { return !record->isDeleted() && isItemOf(*record, setupItem); })
        .next()
        .onSuccess([](const BXRDataItemRecord::Ref& record) { return make<BXROEMCustomizations>(*record->dataItem()); })
        .core();
}

Promise<std::shared_ptr<BXROEMCustomizations>> BXRSettingsManager::OEMCustomizationsPromise() {
    using Customizations = std::shared_ptr<BXROEMCustomizations>;
    const auto name = pairedDeviceDisplayName();
    // No paired watch is a result and not a failure: the null makes the import drop the colours
    // and hide the store.
    if (!name) return Promise<Customizations>::completed(Customizations());
    // Spaces become underscores before the escaping, so "Model X" asks for Model_X.json. The
    // escaping turns a slash in the name into %2F, which keeps the request inside the folder.
    const std::string file = bvk_stringByEscapingForURLArgument(replaceAll(*name, " ", "_")) + ".json";

    Promise<Customizations> promise;
    const auto fetcher = BVKSessionFetcher::fetcherWithURLString(hosts::https(hosts::staticFiles, "/dulm_ios/oem_customizations/") + file);
    fetcher->setRetryEnabled(true);
    fetcher->setUseBackgroundSession(true);
    fetcher->beginFetchWithCompletionHandler(weakly(this, [promise](const std::optional<Data>& data, const NSError& error) {
        // Neither an error nor data rejects the promise. After this line, no error means that
        // there is data, which the next step relies on.
        if (!error && !data) return promise.reject({});
        // What is no JSON object comes from whoever stands between, and must not hide the store for good.
        const auto makers = error ? nullptr : BXROEMCustomizations::customizationsWithJSONData(*data);
        // The watch's promise is untyped, so it is handed to the core; this promise then settles
        // when that one does, perhaps much later.
        makers ? promise.resolve(makers) : promise.core()->resolve(customizationsFromWatch());
    }));
    return promise;
}

// What is in use

namespace {

/// A colour as archives hold it.
struct ArchivedColor : NSObject, NSCoding {
    explicit ArchivedColor(const UIColor& color) : color(color) {}
    explicit ArchivedColor(NSKeyedUnarchiver& coder)
        : color(UIColor::colorWithRed(coder.decodeObject("UIRed").real(), coder.decodeObject("UIGreen").real(),
                                      coder.decodeObject("UIBlue").real(), coder.decodeObject("UIAlpha").real())) {}
    void encodeWithCoder(NSKeyedArchiver& coder) const override {
        // A colour that can't give its red, green and blue parts is stored with the default parts
        // instead.
        const auto parts = color.getRed().value_or(UIColor::RGB{});
        coder.encodeObject(parts.red, "UIRed");
        coder.encodeObject(parts.green, "UIGreen");
        coder.encodeObject(parts.blue, "UIBlue");
        coder.encodeObject(parts.alpha, "UIAlpha");
    }
    // Archives name the class UIColor and not this wrapper; reading has to map that name back.
    std::string classNameForCoder() const override { return "UIColor"; }
    const UIColor color;
};

}  // namespace

static Dictionary customizationsDictionary(NSUserDefaults& defaults) {
    // With nothing stored the store counts as enabled. As store() starts from this dictionary too,
    // saving a colour first doesn't switch it off.
    return defaults.dictionaryForKey(storedKey).value_or(Dictionary{{storeEnabledKey, true}});
}

// Reads the whole dictionary, changes one entry and writes it all back, so the other entries
// survive.
static void store(NSUserDefaults& defaults, const std::string& key, Value value) {
    Dictionary customizations = customizationsDictionary(defaults);
    customizations[key] = std::move(value);
    defaults.setObject(std::move(customizations), storedKey);
}

void setColorForOEMColorName(NSUserDefaults& defaults, const UIColor& color, const std::string& name) {
    if (auto archived = NSKeyedArchiver::archivedData(make<ArchivedColor>(color))) store(defaults, colorKeyStart + name, *archived);
}

std::optional<UIColor> colorForOEMColorName(NSUserDefaults& defaults, const std::string& name) {
    const Dictionary customizations = customizationsDictionary(defaults);
    const auto found = customizations.find(colorKeyStart + name);
    // A missing entry and one that isn't archived data are treated alike: no colour.
    const auto* archived = found == customizations.end() ? nullptr : found->second.getIf<Data>();
    if (!archived) return {};
    // Must precede the unarchiving, which otherwise wouldn't know that UIColor stands for
    // ArchivedColor.
    NSKeyedUnarchiver::setClass<ArchivedColor>({"UIColor"});
    const auto color = NSKeyedUnarchiver::unarchivedObject(*archived).valueOr({}).object<ArchivedColor>();
    return color ? std::optional(color->color) : std::nullopt;
}

Promise<> bxr_OEMCustomizationsImportPromise(NSUserDefaults& defaults) {
    auto& settings = BXRSettingsManager::sharedInstance();
    // Only success is handled here: if the promise is rejected, the old customisations stay and no
    // notification is posted.
    return settings.OEMCustomizationsPromise().onSuccess(
        [&defaults, &settings, watch = settings.connectedDeviceUUID()](const std::shared_ptr<BXROEMCustomizations>& customizations) {
            // The answer may come long after the request. The id taken at the start shows whether
            // it still belongs to the connected watch; if not, nothing is changed or posted.
            if (settings.connectedDeviceUUID() != watch) return;  // the phone has another one since
            // Has to come before the setters, as it removes the very dictionary they write to. It
            // also drops colours that the new set doesn't name.
            bxr_clearOEMCustomizations(defaults);
            if (customizations)
                for (auto& [name, color] : customizations->colorMap()) setColorForOEMColorName(defaults, color, name);
            setBxr_watchFaceStoreEnabled(defaults, customizations && customizations->watchFaceStoreEnabled());
            // Posted in a later turn of the main queue, after everything is stored; the strong
            // reference keeps the sender until then.
            mainQueue()->async([sender = strong(&defaults)] {
                NSNotificationCenter::defaultCenter().post(kTessalineWearableSetupCompleteNotification, sender);
            });
        });
}

void bxr_clearOEMCustomizations(NSUserDefaults& defaults) { defaults.removeObject(storedKey); }

UIStatusBarStyle bxr_statusBarStyle(NSUserDefaults& defaults) {
    const auto header = bxr_headerBackgroundColor(defaults);
    const auto parts = header ? header->getHue() : std::nullopt;
    // The limit itself counts as dark. For #80102030 the brightness is its largest part, 0x30 /
    // 255, about 0.19, which gives light text. Without a header colour the default style applies.
    return parts && parts->brightness <= darkestLightBrightness ? UIStatusBarStyleLightContent : UIStatusBarStyleDefault;
}

bool bxr_isWatchFaceStoreEnabled(NSUserDefaults& defaults) { return Value(customizationsDictionary(defaults))[storeEnabledKey].boolean(); }
void setBxr_watchFaceStoreEnabled(NSUserDefaults& defaults, bool enabled) { store(defaults, storeEnabledKey, enabled); }
NSURL bxr_watchFaceStoreURL() { return NSURL::fromString(hosts::https(hosts::staticFiles, "/dulm_ios/watchfaces/")); }

}  // namespace dulm
