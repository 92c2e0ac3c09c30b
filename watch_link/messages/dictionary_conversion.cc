/*
 * Turns a dictionary into a data bundle, moving its images into the data item as assets and
 * leaving their indices in the bundle. A first walk gathers the addresses of images to load; once
 * these are loaded, a second walk builds the fields, going down into nested dictionaries and lists
 * with the same item. Without addresses the second walk runs at once. The outermost function wraps
 * this up by creating the item and storing the finished bundle in it as bytes.
 */
#include "foundation/config/service_locator.h"
#include "foundation/drawing/image_resizing.h"
#include "foundation/logging/log.h"
#include "platform/storage/file_manager.h"
#include "watch_link/data/data_item.h"
#include "watch_link/messages/data_bundle.h"
#include "watch_link/messages/images.h"
#include "watch_link/transport/util.h"

namespace dulm {

using Util = BXRDataBundleUtil;

constexpr const char *assetsByUrl = "assets_by_url", *assetsByName = "assets_by_name";

// Looked up at each use and possibly null; both users check for that.
static std::shared_ptr<BXRBundleImages> images() { return serviceForProtocol<BXRBundleImages>(); }

uint64_t Util::addAssetData(const Data& data, BXRDataItemInternal& item) {
    // The number of assets so far is the next index, and its decimal text is the key: with two
    // assets present the new one gets 2 and "2". This holds as long as keys run from 0 without
    // gaps; after a removal the count could name a key still in use.
    const uint64_t index = item.assets().size();
    item.putAssetWithKey(std::to_string(index), make<BXRAsset>(data, BXRUtil::computeDigest(data)));
    return index;
}

// Which images are needed

static void collectAssetUrls(const Dictionary& dictionary, std::vector<std::string>& urls) {
    // Must visit the same places as buildDataBundleFromDictionary, or an image would be missing
    // there or loaded for nothing. Lists are tested first, so a list under a reserved key is
    // treated like any other list. Repeated addresses are kept, and the loading below depends on
    // that count.
    for (auto& [key, value] : dictionary) {
        if (auto* array = value.getIf<Array>()) {
            for (auto& element : *array)
                if (auto* inner = element.getIf<Dictionary>()) collectAssetUrls(*inner, urls);
        } else if (auto* inner = value.getIf<Dictionary>(); inner && key == assetsByUrl) {
            for (auto& [name, url] : *inner) urls.push_back(url.string());
        } else if (inner && key != assetsByName) {
            collectAssetUrls(*inner, urls);
        }
    }
}

std::vector<std::string> Util::assetUrlsForDictionary(const Dictionary& dictionary) {
    std::vector<std::string> urls;
    collectAssetUrls(dictionary, urls);
    return urls;
}

// One field an entry

static std::optional<Data> namedImage(const std::string& name) {
    const auto source = images();
    const auto path = source ? source->pathOfImageNamed(name) : std::nullopt;
    const auto data = path ? NSFileManager::defaultManager().read(*path) : Result<Data>(Data());
    // A missing source, an unknown name, a failed read and an empty file end alike: the entry is
    // left out and uses up no asset index.
    if (!data || data->empty()) return std::nullopt;
    return resizeImageForWearable(*data);
}

static Util::Field numberField(const std::string& name, const Number& number) {
    if (number.kind() == Number::Float) return Util::buildFloatFieldWithName(name, float(number.real()));
    // Whatever is not of kind Float ends as a 32-bit integer. The double 2.5 becomes 2, and
    // 5000000000 would wrap to 705032704, which is why large numbers need the Long box.
    return Util::buildIntFieldWithName(name, int32_t(number.int64()));
}

static Util::Field objectField(const std::string& name, const Value& value, BXRDataItemInternal& item) {
    if (const auto box = value.object<BXRDictionaryItemBool>()) return Util::buildBooleanFieldWithName(name, box->value);
    if (const auto box = value.object<BXRDictionaryItemLong>()) return Util::buildLongFieldWithName(name, box->value);
    if (const auto image = value.object<UIImage>()) {
        // The asset is added only once the encoding has succeeded, so a failure leaves neither an
        // asset nor a field that points to one.
        if (const auto bytes = image->pngRepresentation())
            return Util::buildAssetIndexFieldWithName(name, Util::addAssetData(*bytes, item));
        else
            logError("An image could not be encoded: %@", bytes.error());
    }
    return nullptr;
}

Util::Bundle Util::buildDataBundleFromDictionary(const Dictionary& dictionary, BXRDataItemInternal& item, const AssetData& assetUrlToData) {
    auto bundle = make<BFZDataBundle>();
    auto add = [&](const Field& field) {
        // Null is how objectField says that a value has no counterpart in a bundle.
        if (field) bundle->fieldArray().add(field);
    };
    auto addAssets = [&](const Dictionary& names, const std::function<std::optional<Data>(const std::string&)>& find) {
        // The entry's name becomes the field name in the enclosing bundle; the reserved key itself
        // gets no field.
        for (auto& [name, where] : names)
            if (const auto data = find(where.string())) add(buildAssetIndexFieldWithName(name, addAssetData(*data, item)));
    };
    auto loaded = [&](const std::string& url) {
        auto found = assetUrlToData.find(url);
        // An address that was not loaded drops its entry. A direct caller who passes an empty map
        // thus gets no images by address.
        return found == assetUrlToData.end() ? std::nullopt : std::optional(found->second);
    };

    for (auto& [key, value] : dictionary) {
        if (auto* array = value.getIf<Array>()) {
            std::vector<Bundle> bundles;
            for (auto& element : *array)
                if (auto* inner = element.getIf<Dictionary>())
                    bundles.push_back(buildDataBundleFromDictionary(*inner, item, assetUrlToData));
            // Added even when the list held no dictionary, so the key is still there for the
            // reader.
            add(buildDataBundleArrayListFieldWithName(key, bundles));
        } else if (auto* inner = value.getIf<Dictionary>()) {
            if (key == assetsByUrl)
                addAssets(*inner, loaded);
            else if (key == assetsByName)
                addAssets(*inner, namedImage);
            else
                add(buildDataBundleFieldWithName(key, *buildDataBundleFromDictionary(*inner, item, assetUrlToData)));
        } else if (auto* text = value.getIf<std::string>()) {
            add(buildStringFieldWithName(key, *text));
        } else if (auto* number = value.getIf<Number>()) {
            add(numberField(key, *number));
        } else {
            add(objectField(key, value, item));
        }
    }
    return bundle;
}

// With images that have to be loaded first

void Util::buildDataBundleFromDictionary(const Dictionary& dictionary, const std::shared_ptr<BXRDataItemInternal>& item,
                                         std::function<void(const Bundle&)> completionHandler) {
    if (!completionHandler) return;
    const auto urls = assetUrlsForDictionary(dictionary);
    // Nothing to wait for, so the handler runs before this function returns.
    if (urls.empty()) return completionHandler(buildDataBundleFromDictionary(dictionary, *item, {}));

    struct Conversion {
        Lock lock;  // images may arrive on any thread
        AssetData loaded;
        size_t answers = 0;
    };
    // Shared by the image handlers, which outlive this call. They also capture copies of the
    // dictionary, the addresses and the completion handler for the same reason.
    const auto conversion = std::make_shared<Conversion>();
    const auto source = images();
    for (auto& url : urls) {
        const bool begun = source && source->fetchImageURL(url, [=](const Result<std::shared_ptr<UIImage>>& image) {
            const auto bytes = image ? (*image)->pngRepresentation() : Result<Data>(image.error());
            {
                std::lock_guard guard(conversion->lock);
                if (bytes) conversion->loaded[url] = *bytes;
                // Failures count as answers too, so the last one always gets past this line. With
                // three addresses the first two answers return here and the third goes on.
                if (++conversion->answers < urls.size()) return;
            }
            // Read without the lock, as the last answer is in and nobody writes any more; this
            // relies on one answer for each fetch. The completion handler also runs outside the
            // lock, on the thread of that last answer.
            const bool complete = conversion->loaded.size() == urls.size();
            completionHandler(complete ? buildDataBundleFromDictionary(dictionary, *item, conversion->loaded) : nullptr);
        });
        if (!begun) return completionHandler(nullptr);  // and never again: one answer will always be missing
    }
}

void Util::buildDataItemFromDictionary(const Dictionary& dictionary, const std::string& path,
                                       std::function<void(const std::shared_ptr<BXRDataItemInternal>&)> completionHandler) {
    if (!completionHandler) return;
    if (dictionary.empty()) return completionHandler(nullptr);
    const auto item = make<BXRDataItemInternal>(path);
    buildDataBundleFromDictionary(dictionary, item, [=](const Bundle& bundle) {
        // The bytes are taken after the walk has finished, when nested fields and asset indices
        // are in place. The assets themselves are already in the item by then.
        if (bundle) item->setData(bundle->data());
        completionHandler(bundle ? item : nullptr);
    });
}

}  // namespace dulm
