/*
 * Finds extensions by message and number, and sizes, writes and reads their values. Writing takes
 * two passes: computeSerializedSizeIncludingTag() measures the messages inside, then the writing
 * methods put out the sizes remembered in measured_, so measuring comes first and nothing may
 * change in between. Reading starts at mergeFromCodedInputStream(), which gets each value from
 * readSingleValueFromCodedInputStream() and hands it to the message. A registry holds plain
 * pointers, so extensions and descriptors must outlive it.
 */
#include "message_runtime/extension.h"

#include "message_runtime/generated_message.h"
#include "message_runtime/wire.h"
#include "platform/base/format.h"

namespace dulm {

PBExtensionRegistry::PBExtensionRegistry(const PBFile& file) {
    for (auto* extension : file.extensions) addExtension(*extension);
    // An import may answer null for its registry and is then skipped. Otherwise its whole map is
    // copied, with what it took from imports of its own.
    for (auto* import : file.imports)
        if (auto* known = import->extensionRegistry()) addExtensions(*known);
}

void PBExtensionRegistry::addExtension(const PBExtensionField& extension) {
    // The key holds the descriptor's address, not its name. The extension isn't copied, so a
    // temporary must not be passed.
    extensions_[{extension.containingType, extension.number}] = &extension;
}

void PBExtensionRegistry::addExtensions(const PBExtensionRegistry& other) {
    for (auto& [key, extension] : other.extensions_) extensions_[key] = extension;
}

const PBExtensionField* PBExtensionRegistry::getExtension(const PBDescriptor& containingType, uint32_t fieldNumber) const {
    auto found = extensions_.find({&containingType, fieldNumber});
    return found == extensions_.end() ? nullptr : found->second;
}

std::string PBExtensionField::description() const {
    return format("<PBExtensionField %p> FieldNumber:%d ContainingType:%@", this, number, containingType->name);
}

Value PBExtensionField::defaultValue() const {
    // The empty message of a singular extension belongs to the one message it is read from, see
    // autocreatedExtension(), so no common default exists. Repeated message extensions pass this
    // check.
    if (isMessage() && !isRepeated()) throw NSException(NSException::internalInconsistency, "-defaultValue called for a message extension");
    return PBValueDescriptor::defaultValue();
}

// The value must be of the kind that the type asks for, as getIf() is dereferenced unchecked. The
// text "a" takes 1 byte of length and 1 of content, so 2.
uint64_t PBExtensionField::sizeOfOne(const Value& value) const {
    if (type == PBTypeString) return varintSize(value.getIf<std::string>()->size()) + value.getIf<std::string>()->size();
    if (type == PBTypeData) return varintSize(value.getIf<Data>()->size()) + value.getIf<Data>()->size();
    if (isMessage()) {
        const uint64_t size = value.object<PBGeneratedMessage>()->measure();
        // A group has no length in front; its end tag closes it.
        return type == PBTypeGroup ? size : varintSize(size) + size;
    }
    return withWire(type, [&](auto wire) { return uint64_t(wire.size(fromValue<typename decltype(wire)::Value>(value))); });
}

void PBExtensionField::writeOne(const Value& value, PBCodedOutputStream& out) const {
    if (type == PBTypeString) return out.writeBytes(*value.getIf<std::string>());
    if (type == PBTypeData) return out.writeBytes(value.getIf<Data>()->view());
    if (isMessage()) {
        auto message = value.object<PBGeneratedMessage>();
        // The length comes from the sizing pass. Measuring again here would repeat the work at
        // every level of nesting.
        if (type == PBTypeMessage) out.writeVarint(message->measured_);
        return message->write(out);
    }
    withWire(type, [&](auto wire) { wire.write(out, fromValue<typename decltype(wire)::Value>(value)); });
}

uint64_t PBExtensionField::payloadSize(const Array& values) const {
    uint64_t size = 0;
    for (auto& value : values) size += sizeOfOne(value);
    return size;
}

uint64_t PBExtensionField::computeSerializedSizeIncludingTag(const Value& value) const {
    // The start and end tags of a group differ only in the wire type, so they are equally long.
    const uint64_t tag = tagSize(number) * (type == PBTypeGroup ? 2 : 1);
    if (auto* values = value.getIf<Array>()) {
        const uint64_t payload = payloadSize(*values);
        // Packed elements share one tag and one length: 1, 2 and 300 under number 103 take 2 + 1 +
        // 4 = 7 bytes. Otherwise each element has its own tag: "a" and "b" under 102 take 2 * 2 +
        // 4 = 8.
        return isPackable() ? tag + varintSize(payload) + payload : tag * values->size() + payload;
    }
    if (isMessageSetItem()) return messageSetItemSize(number, value.object<PBGeneratedMessage>()->measure());
    return tag + sizeOfOne(value);
}

void PBExtensionField::writeValueIncludingTagToCodedOutputStream(const Value& value, PBCodedOutputStream& out) const {
    auto* values = value.getIf<Array>();
    if (values && isPackable()) {
        out.writeTag(number, PBWireLengthDelimited);
        out.writeVarint(payloadSize(*values));
        for (auto& one : *values) writeOne(one, out);
    } else if (values) {
        // One element is no Array, so the call ends in a branch below and writes its own tag.
        for (auto& one : *values) writeValueIncludingTagToCodedOutputStream(one, out);
    } else if (isMessageSetItem()) {
        auto message = value.object<PBGeneratedMessage>();
        writeMessageSetItem(out, number, message->measured_, [&] { message->write(out); });
    } else {
        out.writeTag(number, wireTypeOf(type));
        writeOne(value, out);
        if (type == PBTypeGroup) out.writeTag(number, PBWireEndGroup);
    }
}

Value PBExtensionField::readSingleValueFromCodedInputStream(PBCodedInputStream& in, const PBExtensionRegistry* registry) const {
    if (type == PBTypeString) return in.readString();
    if (type == PBTypeData) return in.readFieldData();
    if (!isMessage()) return withWire(type, [&](auto wire) { return Value(wire.read(in)); });
    auto message = PBGeneratedMessage::newMessage(*msgClass());
    if (type == PBTypeGroup)
        in.readGroup(number, *message, registry);
    else if (!isMessageSetItem())
        in.readMessage(*message, registry);
    else {  // the stream holds the item's message and nothing else
        message->mergeFromCodedInputStream(in, registry);
        // A last tag of 0 means that the data ended; a stray end tag raises.
        in.checkLastTagWas(0);
    }
    return message;
}

void PBExtensionField::mergeFromCodedInputStream(PBCodedInputStream& in, const PBExtensionRegistry* registry,
                                                 PBGeneratedMessage& message) const {
    if (isPackable()) {
        // The old limit must come back afterwards, or the fields behind the packed values would be
        // out of reach.
        const uint64_t oldLimit = in.pushLimit(in.readUInt32());
        while (in.bytesUntilLimit() > 0) message.addExtension(*this, readSingleValueFromCodedInputStream(in, registry));
        in.popLimit(oldLimit);
        return;
    }
    const bool wasMerging = in.isMerging;
    if (isMessage()) {
        // True when the message read now will be merged into one that is there, here or further
        // out. Elements of a repeated extension are new messages, so they turn it off even inside
        // a merge, and payFor() gets their size.
        in.isMerging = !isRepeated() && (wasMerging || message.hasExtension(*this));
        if (!in.isMerging) in.payFor(sizeof(PBGeneratedMessage) + msgClass()->storageSize);
    }
    auto value = readSingleValueFromCodedInputStream(in, registry);
    // Set back before the next field of the enclosing message is read.
    in.isMerging = wasMerging;
    if (isRepeated())
        message.addExtension(*this, std::move(value));
    else
        message.mergeExtension(*this, value);
}

}  // namespace dulm
