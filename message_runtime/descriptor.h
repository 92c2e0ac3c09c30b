#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "platform/base/value.h"

namespace dulm {

class PBGeneratedMessage;
class PBExtensionRegistry;
struct PBDescriptor;
struct PBEnumDescriptor;
struct PBExtensionField;
struct PBMessagePlace;

// What the generator writes about a definition file: constant tables that are never built, never freed and may be read by
// any thread. Each table points to the others that it names.

enum PBType : uint8_t {
    PBTypeBool,
    PBTypeFixed32,
    PBTypeSFixed32,
    PBTypeFloat,
    PBTypeFixed64,
    PBTypeSFixed64,
    PBTypeDouble,
    PBTypeInt32,
    PBTypeInt64,
    PBTypeSInt32,
    PBTypeSInt64,
    PBTypeUInt32,
    PBTypeUInt64,
    PBTypeData,
    PBTypeString,
    PBTypeMessage,
    PBTypeGroup,
    PBTypeEnum,
};

enum PBWireType : uint8_t { PBWireVarint, PBWireFixed64, PBWireLengthDelimited, PBWireStartGroup, PBWireEndGroup, PBWireFixed32 };

/// The wire type of a value that isn't packed.
constexpr PBWireType wireTypeOf(PBType type) {
    switch (type) {
        case PBTypeFixed32:
        case PBTypeSFixed32:
        case PBTypeFloat:
            return PBWireFixed32;
        case PBTypeFixed64:
        case PBTypeSFixed64:
        case PBTypeDouble:
            return PBWireFixed64;
        case PBTypeData:
        case PBTypeString:
        case PBTypeMessage:
            return PBWireLengthDelimited;
        case PBTypeGroup:
            return PBWireStartGroup;
        default:
            return PBWireVarint;
    }
}

enum PBFieldFlags : uint8_t {
    PBFieldRequired = 0x2,
    PBFieldRepeated = 0x4,
    PBFieldPackable = 0x8,
    PBFieldOptional = 0x10,
    PBFieldHasDefault = 0x20,
    PBFieldMessageSetItem = 0x40,  // an extension of a message set
};

/// A default of any type: the bits of a number, or the length of `text`.
struct PBDefault {
    uint64_t bits = 0;
    const char* text = nullptr;
};

/// What a field and an extension have in common: how values are written and read.
struct PBValueDescriptor {
    const char* name;      // of a field: the getter's; of an extension: "W6Root_audioInfo"
    const char* textName;  // what the definition calls it
    uint32_t number;
    PBType type;
    uint8_t flags;
    uint32_t tag;                     // number and wire type, as they stand before the value
    uint32_t offset = 0;              // of a field: where its value lies in the message's storage
    const void* reference = nullptr;  // the PBDescriptor or PBEnumDescriptor of its type
    PBDefault standard = {};

    bool isRequired() const { return flags & PBFieldRequired; }
    bool isOptional() const { return flags & PBFieldOptional; }
    bool isRepeated() const { return flags & PBFieldRepeated; }
    bool isPackable() const { return flags & PBFieldPackable; }
    bool hasDefaultValue() const { return flags & PBFieldHasDefault; }
    bool isMessage() const { return type == PBTypeMessage || type == PBTypeGroup; }
    PBWireType wireType() const { return isPackable() ? PBWireLengthDelimited : wireTypeOf(type); }
    const PBDescriptor* msgClass() const { return isMessage() ? static_cast<const PBDescriptor*>(reference) : nullptr; }
    const PBEnumDescriptor* enumDescriptor() const {
        return type == PBTypeEnum ? static_cast<const PBEnumDescriptor*>(reference) : nullptr;
    }
    /// What an unset value reads as: a Number, a text or Data. Raises for a message; null for a repeated field.
    Value defaultValue() const;
};

struct PBFieldDescriptor : PBValueDescriptor {
    std::string textFormatName() const { return textName; }
    bool isValidEnumValue(int32_t value) const;
};

struct PBEnumValueDescriptor {
    const char* shortName;  // "ByteArray"
    const char* textName;   // "BYTE_ARRAY"
    int32_t number;
};

struct PBEnumDescriptor {
    const char* name;
    std::span<const PBEnumValueDescriptor> values;  // as declared
    bool contiguous;                                // the numbers are a range without gaps
    int32_t least, greatest;

    bool isValidValue(int32_t number) const;
    const PBEnumValueDescriptor* enumValueWithNumber(int32_t number) const;       // the first of that number, or null
    const PBEnumValueDescriptor* enumValueWithName(std::string_view full) const;  // "BFZBundleField_TypeByteArray"
    const PBEnumValueDescriptor* enumValueWithTextName(std::string_view text) const;
    std::optional<std::string> textFormatNameForEnumValue(int32_t number) const;
};

/// Numbers from `start` up to, not including, `end` belong to extensions.
struct PBExtensionRange {
    uint32_t start, end;
};

/// The tag manager's messages came with a copy of the runtime, which differs in little: see tag_manager_copy.h.
enum class PBCopy : uint8_t { Common, TagManager };

struct PBDescriptor {
    const char* name;
    std::span<const PBFieldDescriptor> fields;  // by ascending number; a field's place here is also that of its has bit
    std::span<const PBEnumDescriptor* const> enums;
    std::span<const PBExtensionRange> extensionRanges;
    uint32_t storageSize;
    bool isWireFormat;  // a message set
    PBGeneratedMessage* (*construct)(const PBMessagePlace&);
    PBCopy copy = PBCopy::Common;

    const PBFieldDescriptor* fieldWithNumber(uint32_t number) const;
    const PBFieldDescriptor* fieldWithName(std::string_view name) const;
    const PBEnumDescriptor* enumWithName(std::string_view name) const;
};

/// One definition file: its root class's name and what it declares.
struct PBFile {
    const char* root;
    std::span<const PBDescriptor* const> messages;
    std::span<const PBExtensionField* const> extensions;
    std::span<const PBFile* const> imports;
    const PBExtensionRegistry* (*extensionRegistry)();  // null where neither the file nor its imports can have any
};

}  // namespace dulm
