/*
 * Builds the fields of a data bundle, finds and describes them, and composes replies to calls. The
 * builders go through one helper that pairs a type tag with the value slot belonging to it, and
 * list builders reuse the single-value builders for their elements. Reading starts from bytes or
 * from a bundle and finds fields by a linear search in which the first match wins. Replies are
 * ordinary bundles made with the same builders: an invocation id beside a nested result that
 * carries the success bit.
 */
#include "watch_link/messages/data_bundle.h"

#include "foundation/logging/log.h"

namespace dulm {

using Util = BXRDataBundleUtil;
using TypedValue = BFZDataBundle_Field_TypedValue;
using TypedValueValue = BFZDataBundle_Field_TypedValue_Value;
using Type = BFZDataBundle_Field_TypedValue_Type;

// Building

template <class Fill>
static Util::Field field(const std::string& name, Type type, Fill fill) {
    // A field is three objects deep: the name and a typed value, which holds the type and the
    // value proper. The fill function must write the slot that matches the type. fieldDescription
    // picks the slot by the type, while accessors such as longValue read their slot without
    // looking at the type, so a mismatch would go unnoticed and read as the wrong value.
    auto value = make<TypedValueValue>();
    fill(*value);
    auto typedValue = make<TypedValue>();
    typedValue->setType(type);
    typedValue->setValue(value);
    auto field = make<BFZDataBundle_Field>();
    field->setName(name);
    field->setTypedValue(typedValue);
    return field;
}

Util::Field Util::buildByteArrayFieldWithName(const std::string& name, const Data& data) {
    return field(name, Type::ByteArray, [&](auto& value) { value.setValueByteArray(data); });
}
Util::Field Util::buildStringFieldWithName(const std::string& name, const std::string& text) {
    return field(name, Type::String, [&](auto& value) { value.setValueString(text); });
}
Util::Field Util::buildDoubleFieldWithName(const std::string& name, double number) {
    return field(name, Type::Double, [&](auto& value) { value.setValueDouble(number); });
}
Util::Field Util::buildFloatFieldWithName(const std::string& name, float number) {
    return field(name, Type::Float, [&](auto& value) { value.setValueFloat(number); });
}
Util::Field Util::buildLongFieldWithName(const std::string& name, int64_t number) {
    return field(name, Type::Long, [&](auto& value) { value.setValueLong(number); });
}
Util::Field Util::buildIntFieldWithName(const std::string& name, int32_t number) {
    return field(name, Type::Int, [&](auto& value) { value.setValueInt(number); });
}
Util::Field Util::buildBooleanFieldWithName(const std::string& name, bool yes) {
    return field(name, Type::Boolean, [&](auto& value) { value.setValueBoolean(yes); });
}
Util::Field Util::buildAssetIndexFieldWithName(const std::string& name, uint64_t assetIndex) {
    // The slot is signed, so an index keeps its value up to INT64_MAX.
    return field(name, Type::AssetIndex, [&](auto& value) { value.setValueAssetIndex(int64_t(assetIndex)); });
}
Util::Field Util::buildDataBundleFieldWithName(const std::string& name, const BFZDataBundle& bundle) {
    // The nested bundle is stored as its bare list of fields. It is therefore read back with
    // dataBundleFields and not with dataBundleFromData, which wants bytes.
    return field(name, Type::DataBundle, [&](auto& value) { value.setValueDataBundleArray(bundle.fieldArray().vector()); });
}
Util::Field Util::buildStringArrayFieldWithName(const std::string& name, const std::vector<std::string>& strings) {
    return field(name, Type::StringArray, [&](auto& value) { value.setValueStringArrayArray(strings); });
}
Util::Field Util::buildDataBundleArrayListFieldWithName(const std::string& name, const std::vector<Bundle>& bundles) {
    return field(name, Type::ArrayList, [&](auto& value) {
        // List elements are typed values without a name. The builder is borrowed for its typed
        // value, and the field around it, name included, is dropped.
        for (auto& bundle : bundles) value.valueArrayListArray().add(buildDataBundleFieldWithName("", *bundle)->typedValue());
    });
}
Util::Field Util::buildStringArrayListFieldWithName(const std::string& name, const std::vector<std::string>& strings) {
    // Gives a list of separately typed String values, unlike buildStringArrayFieldWithName, which
    // puts the texts into one StringArray value. A reader has to look in the slot for the type
    // that was sent.
    return field(name, Type::ArrayList, [&](auto& value) {
        for (auto& text : strings) value.valueArrayListArray().add(buildStringFieldWithName("", text)->typedValue());
    });
}

// Reading

std::shared_ptr<BFZDataBundle> dataBundleFromData(const Data& data) {
    // Parsing reports malformed bytes by throwing an NSException. It is turned into null here, so
    // callers check a pointer and need no handler of their own.
    try {
        return parseFromData<BFZDataBundle>(data);
    } catch (const NSException& exception) {
        logError("Not a data bundle: %@", exception.reason());
        return nullptr;
    }
}

// The index is a position in fieldArray(). With fields named a, b, a, the name "a" gives 0, "b"
// gives 1 and "c" gives notFound, which is INT64_MAX and must be ruled out before indexing.
int64_t Util::indexOfFieldName(const std::string& name, const BFZDataBundle& bundle) {
    int64_t index = 0;
    for (auto&& field : bundle.fieldArray()) {
        if (field->name() == name) return index;
        ++index;
    }
    return notFound;
}

Util::Field fieldForFieldName(const BFZDataBundle& bundle, const std::string& name) {
    const int64_t index = Util::indexOfFieldName(name, bundle);
    return index == Util::notFound ? nullptr : bundle.fieldArray()[size_t(index)];
}

Util::FieldValue Util::extractFieldFromDataBundle(const BFZDataBundle& bundle, const std::string& fieldName) {
    const auto field = fieldForFieldName(bundle, fieldName);
    // Null keeps a missing field apart from one that holds 0 or false; valueInBundle gives up that
    // difference for convenience.
    return field ? valueOf(*field) : nullptr;
}

Util::FieldValue valueInBundle(const BFZDataBundle& bundle, const std::string& fieldName) {
    const auto value = Util::extractFieldFromDataBundle(bundle, fieldName);
    return value ? value : make<TypedValueValue>();
}

std::vector<std::string> bxr_descriptionArray(const BFZDataBundle& bundle) {
    std::vector<std::string> lines;
    // Keeps the order of the fields, and repeated names give repeated lines.
    for (auto&& field : bundle.fieldArray()) lines.push_back(format("%@: %@", field->name(), fieldDescription(*field)));
    return lines;
}

std::string fieldDescription(const BFZDataBundle_Field& field) {
    switch (field.typedValue()->type()) {
        case Type::ByteArray:
            return Value(byteArrayValue(field)).description();
        case Type::String:
            return stringValue(field);
        case Type::Double:
            return format("%lf", doubleValue(field));
        case Type::Float:
            return format("%f", floatValue(field));
        case Type::Long:
            return format("%lld", longValue(field));
        case Type::Int:
            // The accessor answers unsigned, so the cast back restores the sign: -3 is read as
            // 4294967293 and printed as -3.
            return format("%d", int32_t(uint32Value(field)));
        case Type::Byte:
            return format("%d", byteValue(field));
        case Type::Boolean:
            return boolValue(field) ? "YES" : "NO";
        case Type::AssetIndex:
            return format("%lld", assetIndexValue(field));
        case Type::NullValue:
            return "NULL";
        default:
            // Types without a case of their own, such as nested bundles and lists, use the
            // description of the typed value.
            return field.typedValue()->description();
    }
}

// Replies

Util::Bundle Util::responseForInvocationId(const std::string& invocationId, bool success) {
    return responseWithResultData(nullptr, invocationId, success);
}

Util::Bundle Util::responseWithResultData(const Bundle& resultData, const std::string& invocationId, bool success) {
    // A caller's own bundle is used as it is and keeps the added success field. Give each reply a
    // bundle of its own: on a second use another field of the same name would be appended, and
    // lookups by name would still find the first.
    const Bundle result = resultData ? resultData : make<BFZDataBundle>();
    addSuccessBitToRpcCallbackResult(*result, success);
    auto response = make<BFZDataBundle>();
    response->setFieldArray(
        {buildStringFieldWithName(invocationIdField, invocationId), buildDataBundleFieldWithName(resultField, *result)});
    return response;
}

Util::Bundle Util::dataBundleForRpcCallbackResultSuccessful(bool success) {
    auto result = make<BFZDataBundle>();
    addSuccessBitToRpcCallbackResult(*result, success);
    return result;
}

void Util::addSuccessBitToRpcCallbackResult(const BFZDataBundle& result, bool success) {
    // The reference is const, but the bundle does change: add appends to the list that the bundle
    // itself holds.
    result.fieldArray().add(buildBooleanFieldWithName(successfulField, success));
}

}  // namespace dulm
