#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "message_runtime/coded_input_stream.h"
#include "message_runtime/coded_output_stream.h"
#include "message_runtime/descriptor.h"

namespace dulm {

/// A field that one definition file adds to a message of another. Its value is held as a Value: a Number, a text, Data or a
/// message; of a repeated extension, an Array of them.
struct PBExtensionField : PBValueDescriptor {
    const PBDescriptor* containingType;

    bool isMessageSetItem() const { return flags & PBFieldMessageSetItem; }
    std::string description() const;
    Value defaultValue() const;

    uint64_t computeSerializedSizeIncludingTag(const Value& value) const;
    void writeValueIncludingTagToCodedOutputStream(const Value& value, PBCodedOutputStream& out) const;
    Value readSingleValueFromCodedInputStream(PBCodedInputStream& in, const PBExtensionRegistry* registry) const;
    /// One occurrence, into the message. A second one of a message is merged with the first.
    void mergeFromCodedInputStream(PBCodedInputStream& in, const PBExtensionRegistry* registry, PBGeneratedMessage& message) const;

private:
    uint64_t sizeOfOne(const Value& value) const;  // without a tag
    void writeOne(const Value& value, PBCodedOutputStream& out) const;
    uint64_t payloadSize(const Array& values) const;
};

/// An extension whose type is known: `message->getExtension(W6AudioInfo::audioInfo())` answers a W6AudioInfo. T is what the
/// getter of such a field would answer; a std::vector of it for a repeated extension.
template <class T>
struct PBExtensionOf {
    const PBExtensionField& field;
    operator const PBExtensionField&() const { return field; }
};

/// The extensions that a parse knows, by the message that they extend and their number.
class PBExtensionRegistry {
public:
    PBExtensionRegistry() = default;
    /// What a file declares, then what its imports know. The last one added wins.
    explicit PBExtensionRegistry(const PBFile& file);

    void addExtension(const PBExtensionField& extension);
    void addExtensions(const PBExtensionRegistry& other);
    const PBExtensionField* getExtension(const PBDescriptor& containingType, uint32_t fieldNumber) const;

private:
    std::map<std::pair<const PBDescriptor*, uint32_t>, const PBExtensionField*> extensions_;
};

}  // namespace dulm
