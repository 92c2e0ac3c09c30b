/*
 * Turns wire bytes into messages and back. Reading takes tag after tag, finds the field for it and
 * hands over to readField() or readRepeated(), which come back here through readChild() for
 * messages inside; tags that fit no field go to extensions or to the unknown fields. Writing takes
 * two passes that must not be separated by a change: measure() stores the size of each message in
 * measured_, and write() then puts those sizes in front of the children. sizeOfField() and
 * writeField() have to agree byte for byte, because data() makes its buffer exactly as long as
 * measured.
 */
#include "message_runtime/generated_message.h"
#include "message_runtime/wire.h"

namespace dulm {

// Reading

void PBGeneratedMessage::mergeFromData(const Data& data, const PBExtensionRegistry* registry) {
    PBCodedInputStream in(data);
    mergeFromCodedInputStream(in, registry);
    // The loop also stops at a tag that parseUnknownField() refuses, such as the end of a group.
    // At the top level only the end of the input, tag 0, is a proper end.
    in.checkLastTagWas(0);
}

void PBGeneratedMessage::mergeDelimitedFromCodedInputStream(PBCodedInputStream& in, const PBExtensionRegistry* registry) {
    // A stream that is already at its end adds nothing and isn't an error, so callers can't tell
    // it from an empty message by this call alone.
    if (!in.isAtEnd()) mergeFromData(in.readFieldData(), registry);
}

void PBGeneratedMessage::mergeFromCodedInputStream(PBCodedInputStream& in, const PBExtensionRegistry* registry) {
    const auto fields = descriptor_.fields;
    uint32_t index = 0;
    while (const uint32_t tag = in.readTag()) {
        // Field 1 gives 0. A field number of 0 wraps around to the largest uint32_t, which the
        // bounds check below turns away.
        const uint32_t likely = (tag >> 3) - 1;  // most definitions number their fields 1, 2, 3…
        // The whole tag is compared, wire type included, so a known number with another wire type
        // isn't taken for this field.
        if (likely < fields.size() && fields[likely].tag == tag) {
            index = likely;
        } else {  // and the others' mostly come in order
            // The search starts at the field matched last, so a run of one repeated field costs no
            // steps. With fields 10, 20 and 30, a 20 after a 10 takes one step. After a full round
            // without a match, index is back where it was.
            size_t steps = 0;
            for (; steps < fields.size() && fields[index].tag != tag; ++steps)
                if (++index == fields.size()) index = 0;
            if (steps == fields.size()) {
                // False means that the tag ends this message; the caller checks whether it was the
                // right end.
                if (!parseUnknownField(tag, in, registry)) return;
                continue;
            }
        }
        readField(index, in, registry);
    }
}

void PBGeneratedMessage::readField(uint32_t index, PBCodedInputStream& in, const PBExtensionRegistry* registry) {
    auto& field = descriptor_.fields[index];
    if (field.isRepeated()) return readRepeated(field, in, registry);
    switch (field.type) {
        case PBTypeString:
            // A present string is replaced. An absent one has no string object in its slot to
            // assign to, so one is constructed there; it is marked present only after that, so a
            // failed read leaves the field absent.
            if (hasAt(index)) return setTextAt(index, readText(in));
            ::new (&slot<std::string>(field.offset)) std::string(readText(in));
            return markPresent(index);
        case PBTypeData:
            return setDataAt(index, in.readFieldData());
        case PBTypeMessage:
        case PBTypeGroup: {
            auto& child = slot<Shared>(field.offset);
            // There may be a child without the field being present, as reading a field creates
            // one. New content is read into a separate message first, so that broken input doesn't
            // leave the existing child half changed.
            if (child) {
                Shared more;
                const bool wasMerging = std::exchange(in.isMerging, true);
                readChild(more, field, in, registry);
                in.isMerging = wasMerging;
                return hasAt(index) ? mergeInto(child, *more) : setChildAt(index, std::move(more));
            }
            try {
                readChild(child, field, in, registry);
            } catch (...) {
                // Without this the getter would go on handing out the half-read child.
                child.reset();
                throw;
            }
            return markPresent(index);
        }
        case PBTypeEnum: {
            const int32_t value = in.readEnum();
            // A number that the enum doesn't have leaves the field as it was and is kept among the
            // unknown fields under the field's number, so it isn't lost when the message is
            // written again.
            if (field.isValidEnumValue(value))
                setValueAt(index, field.offset, value);
            else
                mutableUnknownFields().mergeVarintField(field.number, value);
            return;
        }
        default:
            withWire(field.type, [&](auto wire) { setValueAt(index, field.offset, wire.read(in)); });
    }
}

std::string PBGeneratedMessage::readText(PBCodedInputStream& in) const {
    auto text = in.readString();
    // Takes off one mark of three bytes at most; a second one behind it would stay.
    if (descriptor_.copy == PBCopy::TagManager && text.starts_with("\xEF\xBB\xBF")) text.erase(0, 3);
    return text;
}

/// Makes the child where it belongs, which is null so far: moving it there would take longer than one thinks. When this raises, the
/// caller takes away what was read.
void PBGeneratedMessage::readChild(Shared& place, const PBFieldDescriptor& field, PBCodedInputStream& in,
                                   const PBExtensionRegistry* registry) {
    const PBDescriptor& descriptor = *field.msgClass();
    const bool wasMerging = in.isMerging;
    if (field.isRepeated()) in.isMerging = false;  // an element stays, with all that is in it
    // The cost is the object itself plus the storage for its fields. It isn't charged while
    // merging, where the message read is a separate one beside an existing child.
    if (!in.isMerging) in.payFor(sizeof(PBGeneratedMessage) + descriptor.storageSize);
    ::new (&place) Shared(newMessage(descriptor));
    if (field.type == PBTypeGroup)
        in.readGroup(field.number, *place, registry);
    else
        in.readMessage(*place, registry);
    in.isMerging = wasMerging;
}

void PBGeneratedMessage::readRepeated(const PBFieldDescriptor& field, PBCodedInputStream& in, const PBExtensionRegistry* registry) {
    auto& array = slot<std::shared_ptr<PBMutableArray>>(field.offset);
    // Made even if no element follows, as with a packed field of length 0; an empty array is
    // measured as 0 bytes and not written.
    if (!array) makeArray(field);
    // The array grows by small steps for those who add one by one; here half a million elements may follow.
    auto add = [&](auto&& value) -> auto& {
        auto& values = std::get<std::vector<std::decay_t<decltype(value)>>>(array->elements_);
        // Asks for as many places again as there are elements, at least one, so that the number of
        // reallocations grows only with the logarithm of the count.
        if (values.size() == values.capacity()) array->ensureAdditionalCapacity(std::max<size_t>(1, values.size()));
        return values.emplace_back(std::forward<decltype(value)>(value));
    };
    if (field.type == PBTypeString) return void(add(readText(in)));
    if (field.type == PBTypeData) return void(add(in.readFieldData()));
    if (field.isMessage()) {
        // The reference stays good during readChild(), which fills the new message and doesn't add
        // to this array.
        auto& child = add(Shared());
        try {
            return readChild(child, field, in, registry);
        } catch (...) {
            // Takes away only the element that failed; those read before it remain.
            std::get<std::vector<Shared>>(array->elements_).pop_back();
            throw;
        }
    }
    withWire(field.type, [&](auto wire) {
        using Kept = typename PBElement<typename decltype(wire)::Value>::Kept;
        auto readOne = [&] {
            const auto value = wire.read(in);
            // Checked for each element: of 4, 3 and -1 in an enum without 3, the array gets 4 and
            // -1 while the 3 goes to the unknown fields.
            if (field.type == PBTypeEnum && !field.isValidEnumValue(int32_t(value))) {
                mutableUnknownFields().mergeVarintField(field.number, int32_t(value));
                return;
            }
            add(Kept(value));
        };
        if (!field.isPackable()) return readOne();
        const uint32_t length = in.readUInt32();
        const uint64_t oldLimit = in.pushLimit(length);
        // Enum elements go through readOne(), since some may end up outside the array. For other
        // types the count is known beforehand and the room is reserved once: 12 bytes of a
        // four-byte type are 3 values.
        if (field.type == PBTypeEnum) {
            while (in.bytesUntilLimit() > 0) readOne();
        } else if (const uint64_t count = wire.fixedSize ? in.bytesAhead() / wire.fixedSize : in.countVarints()) {
            array->ensureAdditionalCapacity(count);
            auto& values = std::get<std::vector<Kept>>(array->elements_);
            while (in.bytesUntilLimit() > 0) values.push_back(Kept(wire.read(in)));
        } else if (in.bytesUntilLimit() > 0) {
            wire.read(in);  // raises: there is less than one value
        }
        in.popLimit(oldLimit);
    });
}

bool PBGeneratedMessage::parseUnknownField(uint32_t tag, PBCodedInputStream& in, const PBExtensionRegistry* registry) {
    auto* extension = registry ? registry->getExtension(descriptor_, tag >> 3) : nullptr;
    // An extension is used only if its wire type fits; otherwise the field falls through and is
    // kept as unknown.
    if (extension && extension->wireType() == (tag & 7)) {
        extension->mergeFromCodedInputStream(in, registry, *this);
        return true;
    }
    if (descriptor_.isWireFormat && tag == (1 << 3 | PBWireStartGroup)) {
        parseMessageSet(in, registry);
        return true;
    }
    // A tag that isFieldTag() turns down ends the message without a set of unknown fields being
    // asked for.
    return PBUnknownFieldSet::isFieldTag(tag) && mutableUnknownFields().mergeFieldFrom(tag, in);
}

void PBGeneratedMessage::parseMessageSet(PBCodedInputStream& in, const PBExtensionRegistry* registry) {
    uint32_t typeId = 0;
    // Held back until the group ends, because the type id may come after the payload. If either
    // comes twice, the last one counts.
    std::optional<Data> payload;
    for (uint32_t tag = in.readTag(); tag != 0; tag = in.readTag()) {
        if (tag == (2 << 3 | PBWireVarint))
            typeId = in.readUInt32();
        else if (tag == (3 << 3 | PBWireLengthDelimited))
            payload = in.readFieldData();
        else if (!in.skipField(tag))
            break;
    }
    // The end of the input stops the loop as well; here it raises, as the group was never closed.
    in.checkLastTagWas(1 << 3 | PBWireEndGroup);
    // An item without a payload or with type id 0 is dropped and leaves nothing among the unknown
    // fields.
    if (!payload || typeId == 0) return;
    if (auto* extension = registry ? registry->getExtension(descriptor_, typeId) : nullptr) {
        in.enter();
        // The payload has a stream of its own, so it is given the current depth; starting from
        // zero would let nested items get round the recursion limit.
        PBCodedInputStream item(*payload, in.recursionDepth());
        extension->mergeFromCodedInputStream(item, registry, *this);
        in.exit();
    } else {
        mutableUnknownFields().mergeMessageSetMessage(int32_t(typeId), *std::move(payload));
    }
}

// Writing. The size of every message inside is needed in front of it: measure() goes through all of them once and each
// remembers its own, so that writing needn't ask again.

Data PBGeneratedMessage::data() const {
    std::string bytes(measure(), '\0');
    PBCodedOutputStream out(bytes.data(), bytes.size());
    write(out);
    return Data(std::move(bytes));
}

Data PBGeneratedMessage::delimitedData() const {
    const uint64_t size = measure();
    // The varint in front counts too: a message of 300 bytes needs 2 + 300 = 302.
    std::string bytes(varintSize(size) + size, '\0');
    PBCodedOutputStream out(bytes.data(), bytes.size());
    out.writeVarint(size);
    write(out);
    return Data(std::move(bytes));
}

uint64_t PBGeneratedMessage::serializedSize() const { return measure(); }

void PBGeneratedMessage::writeToCodedOutputStream(PBCodedOutputStream& out) const {
    // Called for what it stores, not for its result: write() reads the sizes of the children from
    // measured_.
    measure();
    write(out);
}

void PBGeneratedMessage::writeDelimitedToCodedOutputStream(PBCodedOutputStream& out) const {
    out.writeVarint(measure());
    write(out);
}

void PBGeneratedMessage::writeToOutputStream(NSOutputStream& stream) const {
    stream.open();
    PBCodedOutputStream out([&](std::string_view bytes) { return size_t(stream.write(bytes.data(), bytes.size())); });
    writeToCodedOutputStream(out);
    // Must come before close(), or bytes still waiting in out would not reach the stream.
    out.flush();
    stream.close();
}

uint64_t PBGeneratedMessage::measure() const {
    uint64_t size = 0;
    forEachPresent([&](auto& field) { size += sizeOfField(field); });
    if (extras_) {
        for (auto& [extension, value] : extras_->extensions) size += extension->computeSerializedSizeIncludingTag(value);
        if (auto* unknown = unknownFields())
            size += descriptor_.isWireFormat ? unknown->serializedSizeAsMessageSet() : unknown->serializedSize();
    }
    // Atomic because several threads may write the same unchanged message at once. They store the
    // same number, so relaxed order is enough.
    measured_.store(uint32_t(size), std::memory_order_relaxed);
    return size;
}

namespace {
uint64_t delimitedSize(uint64_t size) { return varintSize(size) + size; }

template <class W, class Values>
uint64_t sizeOfNumbers(W wire, const Values& values) {
    if (wire.fixedSize) return values.size() * wire.fixedSize;
    uint64_t size = 0;
    for (auto value : values) size += wire.size(value);
    return size;
}
}  // namespace

uint64_t PBGeneratedMessage::sizeOfField(const PBFieldDescriptor& field) const {
    // A group has a start and an end tag but no length; other messages have one tag and a length.
    const uint64_t tag = tagSize(field.number) * (field.type == PBTypeGroup ? 2 : 1);
    auto sizeOfMessage = [&](const Shared& message) {
        const uint64_t size = message ? message->measure() : 0;  // the tag manager's arrays may hold null
        return field.type == PBTypeGroup ? size : delimitedSize(size);
    };
    if (!field.isRepeated()) {
        if (field.type == PBTypeString) return tag + delimitedSize(slot<std::string>(field.offset).size());
        if (field.type == PBTypeData) return tag + delimitedSize(slot<Data>(field.offset).size());
        if (field.isMessage()) return tag + sizeOfMessage(slot<Shared>(field.offset));
        return tag + withWire(field.type, [&](auto wire) { return wire.size(slot<typename decltype(wire)::Value>(field.offset)); });
    }
    auto* array = existingArray(field);
    // An empty array takes no bytes, not even a tag; writeField() leaves it out in the same way.
    if (!array || array->count() == 0) return 0;
    uint64_t size = 0;
    if (field.type == PBTypeString) {
        for (auto& text : array->values<std::string>()) size += tag + delimitedSize(text.size());
    } else if (field.type == PBTypeData) {
        for (auto& data : array->values<Data>()) size += tag + delimitedSize(data.size());
    } else if (field.isMessage()) {
        for (auto& message : array->values<Shared>()) size += tag + sizeOfMessage(message);
    } else {
        size = withWire(field.type, [&](auto wire) { return sizeOfNumbers(wire, array->values<typename decltype(wire)::Value>()); });
        // Packed, one tag and one length serve the whole array; otherwise each element has its
        // tag. Three four-byte values with a one-byte tag take 1 + 1 + 12 = 14 bytes packed and 3
        // + 12 = 15 unpacked.
        size = field.isPackable() ? tag + delimitedSize(size) : tag * array->count() + size;
    }
    return size;
}

void PBGeneratedMessage::write(PBCodedOutputStream& out) const {
    if (!extras_) {
        forEachPresent([&](auto& field) { writeField(field, out); });
        return;
    }
    // Each range of extensions comes before the first field whose number isn't below its start.
    auto ranges = descriptor_.extensionRanges;
    // Ranges must be in ascending order; each is dropped from the front once written, so none
    // comes twice. With fields 1 and 50 and extensions from 10 up to but not including 20, these
    // are written just before field 50.
    auto writeRangesUpTo = [&](uint32_t number) {
        for (; !ranges.empty() && ranges.front().start <= number; ranges = ranges.subspan(1))
            for (auto& [extension, value] : extras_->extensions)
                if (extension->number >= ranges.front().start && extension->number < ranges.front().end)
                    extension->writeValueIncludingTagToCodedOutputStream(value, out);
    };
    forEachPresent([&](auto& field) {
        writeRangesUpTo(field.number);
        writeField(field, out);
    });
    // Writes the ranges behind the last present field. Unknown fields follow after everything
    // else.
    writeRangesUpTo(UINT32_MAX);
    if (auto* unknown = unknownFields())
        descriptor_.isWireFormat ? unknown->writeAsMessageSetTo(out) : unknown->writeToCodedOutputStream(out);
}

void PBGeneratedMessage::writeField(const PBFieldDescriptor& field, PBCodedOutputStream& out) const {
    const uint32_t number = field.number;
    auto writeBytes = [&](std::string_view bytes) {
        out.writeTag(number, PBWireLengthDelimited);
        out.writeBytes(bytes);
    };
    auto writeMessage = [&](const Shared& message) {
        out.writeTag(number, field.type == PBTypeGroup ? PBWireStartGroup : PBWireLengthDelimited);
        // The size must come from a measure() made since the last change; a stale one would make
        // readers cut the child in the wrong place.
        if (field.type == PBTypeMessage) out.writeVarint(message ? message->measured_.load(std::memory_order_relaxed) : 0);
        if (message) message->write(out);
        if (field.type == PBTypeGroup) out.writeTag(number, PBWireEndGroup);
    };
    if (!field.isRepeated()) {
        if (field.type == PBTypeString) return writeBytes(slot<std::string>(field.offset));
        if (field.type == PBTypeData) return writeBytes(slot<Data>(field.offset).view());
        if (field.isMessage()) return writeMessage(slot<Shared>(field.offset));
        out.writeTag(number, field.wireType());
        return withWire(field.type, [&](auto wire) { wire.write(out, slot<typename decltype(wire)::Value>(field.offset)); });
    }
    auto* array = existingArray(field);
    if (!array || array->count() == 0) return;
    if (field.type == PBTypeString) {
        for (auto& text : array->values<std::string>()) writeBytes(text);
    } else if (field.type == PBTypeData) {
        for (auto& data : array->values<Data>()) writeBytes(data.view());
    } else if (field.isMessage()) {
        for (auto& message : array->values<Shared>()) writeMessage(message);
    } else {
        withWire(field.type, [&](auto wire) {
            auto& values = array->values<typename decltype(wire)::Value>();
            if (field.isPackable()) {
                out.writeTag(number, PBWireLengthDelimited);
                // Computed again from the values, since only whole messages remember their size.
                out.writeVarint(sizeOfNumbers(wire, values));
            }
            for (auto value : values) {
                if (!field.isPackable()) out.writeTag(number, field.wireType());
                wire.write(out, value);
            }
        });
    }
}

}  // namespace dulm
