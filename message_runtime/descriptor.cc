/*
 * Answers questions about the generator's constant tables: a field's default, whether an enum
 * number is valid, and which entry has a given number or name. Lookups go through the tables in
 * order and return pointers into them, or null when nothing matches, so callers own nothing and
 * needn't free anything.
 */
#include "message_runtime/descriptor.h"

#include <bit>

#include "platform/base/result.h"

namespace dulm {

Value PBValueDescriptor::defaultValue() const {
    // Comes before the message check, so a repeated message field gives null and doesn't raise.
    if (isRepeated()) return {};
    if (isMessage()) throw NSException(NSException::internalInconsistency, "-defaultValue called for a message field");
    switch (type) {
        case PBTypeBool:
            return standard.bits != 0;
        case PBTypeFixed32:
        case PBTypeUInt32:
            return uint32_t(standard.bits);
        case PBTypeFixed64:
        case PBTypeUInt64:
            return standard.bits;
        case PBTypeSFixed64:
        case PBTypeInt64:
        case PBTypeSInt64:
            return int64_t(standard.bits);
        case PBTypeFloat:
            return std::bit_cast<float>(uint32_t(standard.bits));
        case PBTypeDouble:
            return std::bit_cast<double>(standard.bits);
        case PBTypeString:
            // Here bits is the length, so a default may contain zero bytes; a null text stands for
            // an empty one.
            return std::string(standard.text ? standard.text : "", standard.bits);
        case PBTypeData:
            return Data(standard.text ? standard.text : "", standard.bits);
        default:
            // Enums and the signed 32-bit types end up here.
            return int32_t(standard.bits);
    }
}

// Only for enum fields: enumDescriptor() is null for other types.
bool PBFieldDescriptor::isValidEnumValue(int32_t value) const { return enumDescriptor()->isValidValue(value); }

bool PBEnumDescriptor::isValidValue(int32_t number) const {
    if (number < least || number > greatest) return false;
    // With values 0, 1 and 5, the number 3 passes the range check and only the search rejects it.
    // Contiguous enums skip the search.
    return contiguous || enumValueWithNumber(number);
}

const PBEnumValueDescriptor* PBEnumDescriptor::enumValueWithNumber(int32_t number) const {
    for (auto& value : values)
        if (value.number == number) return &value;
    return nullptr;
}

const PBEnumValueDescriptor* PBEnumDescriptor::enumValueWithName(std::string_view full) const {
    if (!full.starts_with(name)) return nullptr;
    // What remains must equal the short name exactly: "BFZBundleField_TypeByteArray" without the
    // enum's name leaves "ByteArray".
    full.remove_prefix(std::string_view(name).size());
    for (auto& value : values)
        if (full == value.shortName) return &value;
    return nullptr;
}

const PBEnumValueDescriptor* PBEnumDescriptor::enumValueWithTextName(std::string_view text) const {
    for (auto& value : values)
        if (text == value.textName) return &value;
    return nullptr;
}

std::optional<std::string> PBEnumDescriptor::textFormatNameForEnumValue(int32_t number) const {
    auto* value = enumValueWithNumber(number);
    return value ? std::optional<std::string>(value->textName) : std::nullopt;
}

const PBFieldDescriptor* PBDescriptor::fieldWithNumber(uint32_t number) const {
    for (auto& field : fields)
        if (field.number == number) return &field;
    return nullptr;
}

const PBFieldDescriptor* PBDescriptor::fieldWithName(std::string_view name) const {
    // Compares the getter's name, not textName.
    for (auto& field : fields)
        if (name == field.name) return &field;
    return nullptr;
}

const PBEnumDescriptor* PBDescriptor::enumWithName(std::string_view name) const {
    for (auto* one : enums)
        if (name == one->name) return one;
    return nullptr;
}

}  // namespace dulm
