#pragma once
#include <functional>

#include "messages/link/data_bundle.proto.h"
#include "platform/base/value.h"

namespace dulm {

class BXRAsset;
class BXRDataItemInternal;

// A data bundle is the watch's record: named values of many types, in an order of their own. It is the payload of data
// items, of remote procedure calls and of their replies.

/// A dictionary's plain numbers arrive as Int or Float. These two boxes are for values that must arrive as Boolean or Long.
struct BXRDictionaryItemBool : NSObject {
    explicit BXRDictionaryItemBool(bool v) : value(v) {}
    static Value boolWithValue(bool value) { return make<BXRDictionaryItemBool>(value); }
    const bool value;
};
struct BXRDictionaryItemLong : NSObject {
    explicit BXRDictionaryItemLong(int64_t v) : value(v) {}
    static Value longWithValue(int64_t value) { return make<BXRDictionaryItemLong>(value); }
    const int64_t value;
};

/// Builds and reads data bundles.
///
///     auto bundle = make<BFZDataBundle>();
///     bundle->fieldArray().add(BXRDataBundleUtil::buildStringFieldWithName("name", "Ada"));
///     valueInBundle(*bundle, "name")->valueString();
struct BXRDataBundleUtil {
    using Bundle = std::shared_ptr<BFZDataBundle>;
    using Field = std::shared_ptr<BFZDataBundle_Field>;
    using FieldValue = std::shared_ptr<BFZDataBundle_Field_TypedValue_Value>;

    static Field buildByteArrayFieldWithName(const std::string& name, const Data& data);
    static Field buildStringFieldWithName(const std::string& name, const std::string& value);
    static Field buildDoubleFieldWithName(const std::string& name, double value);
    static Field buildFloatFieldWithName(const std::string& name, float value);
    static Field buildLongFieldWithName(const std::string& name, int64_t value);
    static Field buildIntFieldWithName(const std::string& name, int32_t value);
    static Field buildBooleanFieldWithName(const std::string& name, bool value);
    static Field buildAssetIndexFieldWithName(const std::string& name, uint64_t assetIndex);
    static Field buildDataBundleFieldWithName(const std::string& name, const BFZDataBundle& bundle);
    static Field buildDataBundleArrayListFieldWithName(const std::string& name, const std::vector<Bundle>& bundles);
    static Field buildStringArrayFieldWithName(const std::string& name, const std::vector<std::string>& strings);
    static Field buildStringArrayListFieldWithName(const std::string& name, const std::vector<std::string>& strings);

    static constexpr int64_t notFound = INT64_MAX;
    static int64_t indexOfFieldName(const std::string& name, const BFZDataBundle& bundle);
    /// The value of the first field of that name; null when there is none.
    static FieldValue extractFieldFromDataBundle(const BFZDataBundle& bundle, const std::string& fieldName);

    /// Adds an asset to the item and answers its index, for a field of the item's bundle.
    static uint64_t addAssetData(const Data& data, BXRDataItemInternal& item);

    // Dictionaries: texts, numbers, the boxes above, images, and lists and dictionaries of them. Under the keys
    // "assets_by_url" and "assets_by_name" stand dictionaries of images by where they are found. Anything else is left out.
    using AssetData = std::map<std::string, Data>;  // by address
    static std::vector<std::string> assetUrlsForDictionary(const Dictionary& dictionary);
    static Bundle buildDataBundleFromDictionary(const Dictionary& dictionary, BXRDataItemInternal& item, const AssetData& assetUrlToData);
    /// Loads the images first. The handler gets null unless every one arrives, and when an address is named twice.
    static void buildDataBundleFromDictionary(const Dictionary& dictionary, const std::shared_ptr<BXRDataItemInternal>& item,
                                              std::function<void(const Bundle&)> completionHandler);
    static void buildDataItemFromDictionary(const Dictionary& dictionary, const std::string& path,
                                            std::function<void(const std::shared_ptr<BXRDataItemInternal>&)> completionHandler);

    // Replies to remote procedure calls.
    static constexpr const char* invocationIdField = "com.quemba.brisken.tessaline.actions.RpcWithCallback.invocation_id";
    static constexpr const char* resultField = "com.quemba.brisken.tessaline.actions.RpcWithCallback.result";
    static constexpr const char* successfulField = "com.quemba.brisken.tessaline.actions.RpcWithCallback.successful";
    static Bundle responseForInvocationId(const std::string& invocationId, bool success);
    /// The result data gains the success field.
    static Bundle responseWithResultData(const Bundle& resultData, const std::string& invocationId, bool success);
    static Bundle dataBundleForRpcCallbackResultSuccessful(bool success);
    static void addSuccessBitToRpcCallbackResult(const BFZDataBundle& result, bool success);
};

/// Null for bytes that are no bundle; those come from outside. No bytes at all are an empty one.
std::shared_ptr<BFZDataBundle> dataBundleFromData(const Data& data);
/// As `extractFieldFromDataBundle`, but a missing field reads as an empty one: "", 0 and false.
BXRDataBundleUtil::FieldValue valueInBundle(const BFZDataBundle& bundle, const std::string& fieldName);

BXRDataBundleUtil::Field fieldForFieldName(const BFZDataBundle& bundle, const std::string& name);  // null when there is none
std::vector<std::string> bxr_descriptionArray(const BFZDataBundle& bundle);

// The value of a field, read as what its caller expects it to be.
inline BXRDataBundleUtil::FieldValue valueOf(const BFZDataBundle_Field& field) { return field.typedValue()->value(); }
inline bool boolValue(const BFZDataBundle_Field& field) { return valueOf(field)->valueBoolean(); }
inline uint32_t uint32Value(const BFZDataBundle_Field& field) { return uint32_t(valueOf(field)->valueInt()); }
inline int64_t longValue(const BFZDataBundle_Field& field) { return valueOf(field)->valueLong(); }
inline float floatValue(const BFZDataBundle_Field& field) { return valueOf(field)->valueFloat(); }
inline double doubleValue(const BFZDataBundle_Field& field) { return valueOf(field)->valueDouble(); }
inline std::string stringValue(const BFZDataBundle_Field& field) { return valueOf(field)->valueString(); }
inline int32_t byteValue(const BFZDataBundle_Field& field) { return valueOf(field)->valueByte(); }
inline int64_t assetIndexValue(const BFZDataBundle_Field& field) { return valueOf(field)->valueAssetIndex(); }
inline Data byteArrayValue(const BFZDataBundle_Field& field) { return valueOf(field)->valueByteArray(); }
inline PBArrayOf<BXRDataBundleUtil::Field> dataBundleFields(const BFZDataBundle_Field& field) {
    return valueOf(field)->valueDataBundleArray();
}
std::string fieldDescription(const BFZDataBundle_Field& field);

}  // namespace dulm
