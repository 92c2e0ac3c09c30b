/*
 * Keeps unknown fields in a map from number to PBField, which sorts the values into lists by wire
 * type. Reading takes a tag at a time and appends to the list that its low bits name; groups are
 * sets again, so reading, sizing and writing recurse through them. fieldOf makes the map when the
 * first field comes, and a set without one counts as different from an empty one. Sizes are
 * computed apart from writing, and the two must agree to the byte because data() allots its buffer
 * by them.
 */
#include "message_runtime/unknown_field_set.h"

#include "message_runtime/descriptor.h"
#include "message_runtime/text_form.h"
#include "platform/base/format.h"

namespace dulm {

namespace {

// Only zero is refused: negative numbers occur as types of message set items.
void checkNumber(int32_t number) {
    if (number == 0) throw NSException(NSException::invalidArgument, "Zero is not a valid field number.");
}

// The two lists must be different objects, since insert may not take its range from the vector
// that it grows.
template <class T>
void append(std::vector<T>& to, const std::vector<T>& from) {
    to.insert(to.end(), from.begin(), from.end());
}

// Counts the values without looking at them: three varints give 3 + 5 * 100000 = 500003, whichever
// they are. Equal lists hash alike, which is all that is needed.
template <class T>
size_t hashOfList(const std::vector<T>& list, uint32_t valueType) {
    return list.empty() ? 0 : list.size() + valueType * 100000;
}

}  // namespace

// The special members are defined here because Fields holds PBField, which is still incomplete
// where the class is declared.
PBUnknownFieldSet::PBUnknownFieldSet() = default;
PBUnknownFieldSet::PBUnknownFieldSet(Fields fields) : fields_(new Fields(std::move(fields))) {}
// Copies the whole map, groups included. No map stays no map, or the copy would not equal its
// source.
PBUnknownFieldSet::PBUnknownFieldSet(const PBUnknownFieldSet& other) : fields_(other.fields_ ? new Fields(*other.fields_) : nullptr) {}
PBUnknownFieldSet::PBUnknownFieldSet(PBUnknownFieldSet&&) noexcept = default;
// The parameter is already a copy or a moved value, so assigning a set to itself works, and the
// old map goes when the parameter does.
PBUnknownFieldSet& PBUnknownFieldSet::operator=(PBUnknownFieldSet other) { return fields_.swap(other.fields_), *this; }
PBUnknownFieldSet::~PBUnknownFieldSet() = default;

// The pointer leads into the map. Fields added later don't move it, but assigning to the set or
// destroying it ends its life.
const PBField* PBUnknownFieldSet::getField(int32_t number) const {
    if (!fields_) return nullptr;
    auto found = fields_->find(number);
    return found == fields_->end() ? nullptr : &found->second;
}

// Counts numbers and not values: a field with three varints is one.
uint64_t PBUnknownFieldSet::countOfFields() const { return fields_ ? fields_->size() : 0; }

// The map is ordered by its key, so nothing is sorted here. Negative numbers come first.
std::vector<const PBField*> PBUnknownFieldSet::sortedFields() const {
    std::vector<const PBField*> sorted;
    if (fields_)
        for (auto& [number, field] : *fields_) sorted.push_back(&field);
    return sorted;
}

PBField& PBUnknownFieldSet::fieldOf(int32_t number) {
    // Checked before anything is made, so a refused number leaves the set as it was.
    checkNumber(number);
    if (!fields_) fields_ = std::make_unique<Fields>();
    auto& field = (*fields_)[number];
    // A new entry starts with number 0, but writing takes the tag from the field and not from the
    // map's key.
    field.number = number;
    return field;
}

void PBUnknownFieldSet::addField(PBField field) {
    auto& place = fieldOf(field.number);
    place = std::move(field);
}

void PBUnknownFieldSet::mergeField(const PBField& field) { fieldOf(field.number).mergeFromField(field); }

void PBUnknownFieldSet::mergeUnknownFields(const PBUnknownFieldSet& other) {
    // Merging a set into itself works on a copy, because append can't read from the list it
    // extends. Each list doubles: 2 values become 4.
    if (&other == this) return mergeUnknownFields(PBUnknownFieldSet(other));
    // Returning here keeps a set without a map as it is.
    if (!other.fields_) return;
    for (auto& [number, field] : *other.fields_) mergeField(field);
}

// The sign is spread over 64 bits: -2 becomes 0xFFFFFFFFFFFFFFFE and takes ten bytes when written.
void PBUnknownFieldSet::mergeVarintField(int32_t number, int32_t value) { fieldOf(number).varintList.push_back(uint64_t(int64_t(value))); }

// The payload is kept as a length-delimited value under its type, the one list that
// writeAsMessageSetTo looks at.
void PBUnknownFieldSet::mergeMessageSetMessage(int32_t typeId, Data data) {
    fieldOf(typeId).lengthDelimitedList.push_back(std::move(data));
}

void PBUnknownFieldSet::mergeFromData(const Data& data) {
    PBCodedInputStream in(data);
    mergeFromCodedInputStream(in);
    // The loop also ends at the end tag of a group that was never opened; only 0 means that the
    // data were used up.
    in.checkLastTagWas(0);
}

void PBUnknownFieldSet::mergeFromCodedInputStream(PBCodedInputStream& in) {
    // The tag that ends the loop has been consumed, and the caller has to check which it was.
    for (uint32_t tag = in.readTag(); tag && mergeFieldFrom(tag, in);) tag = in.readTag();
}

bool PBUnknownFieldSet::mergeFieldFrom(uint32_t tag, PBCodedInputStream& in) {
    // The low three bits are the wire type, the others the number: 0x4b is 75, so number 9 and
    // type 3, the start of a group.
    const int32_t number = int32_t(tag >> 3);
    switch (tag & 7) {
        case PBWireVarint:
            // The object of a call is evaluated before its arguments, so number 0 raises before
            // the value is read.
            return fieldOf(number).varintList.push_back(in.readUInt64()), true;
        case PBWireFixed64:
            return fieldOf(number).fixed64List.push_back(in.readFixed64()), true;
        case PBWireLengthDelimited:
            return fieldOf(number).lengthDelimitedList.push_back(in.readFieldData()), true;
        case PBWireFixed32:
            return fieldOf(number).fixed32List.push_back(in.readFixed32()), true;
        case PBWireStartGroup: {
            // The group is read before fieldOf is called, so its number needs this check of its
            // own. A group that raises halfway leaves no entry behind.
            checkNumber(number);
            PBUnknownFieldSet group;
            in.readUnknownGroup(uint32_t(number), group);
            fieldOf(number).groupList.push_back(std::move(group));
            return true;
        }
        // The end of a group, or a wire type that doesn't exist.
        default:
            return false;
    }
}

uint64_t PBUnknownFieldSet::serializedSize() const {
    uint64_t size = 0;
    for (auto* field : sortedFields()) size += field->serializedSize();
    return size;
}

void PBUnknownFieldSet::writeToCodedOutputStream(PBCodedOutputStream& out) const {
    for (auto* field : sortedFields()) field->writeToOutput(out);
}

Data PBUnknownFieldSet::data() const {
    // The size has to be exact: too small and the stream runs out of space, too large and zeros
    // stay at the end.
    std::string bytes(serializedSize(), '\0');
    PBCodedOutputStream out(bytes.data(), bytes.size());
    writeToCodedOutputStream(out);
    return Data(std::move(bytes));
}

// Only length-delimited values count here, as only they are written in this form.
uint64_t PBUnknownFieldSet::serializedSizeAsMessageSet() const {
    uint64_t size = 0;
    for (auto* field : sortedFields()) size += field->serializedSizeAsMessageSetExtension();
    return size;
}

void PBUnknownFieldSet::writeAsMessageSetTo(PBCodedOutputStream& out) const {
    for (auto* field : sortedFields()) field->writeAsMessageSetExtensionToOutput(out);
}

std::string PBUnknownFieldSet::description() const {
    return format("<PBUnknownFieldSet %p>: TextFormat: {\n", this) + unknownFieldSetText(*this, "  ") + "}";
}

// Coarse but consistent: equal sets have equally many fields. An empty map and no map share 0
// although they differ.
size_t PBUnknownFieldSet::hash() const { return countOfFields(); }

bool operator==(const PBUnknownFieldSet& a, const PBUnknownFieldSet& b) {
    if (!a.fields_ || !b.fields_) return !a.fields_ && !b.fields_;
    return *a.fields_ == *b.fields_;
}

// The order within a list counts, and so does the kind: a varint 5 is not a fixed 5. The map
// compares the numbers through its keys.
bool operator==(const PBField& a, const PBField& b) {
    return a.varintList == b.varintList && a.fixed32List == b.fixed32List && a.fixed64List == b.fixed64List &&
           a.lengthDelimitedList == b.lengthDelimitedList && a.groupList == b.groupList;
}

void PBField::mergeFromField(const PBField& other) {
    append(varintList, other.varintList);
    append(fixed32List, other.fixed32List);
    append(fixed64List, other.fixed64List);
    append(lengthDelimitedList, other.lengthDelimitedList);
    append(groupList, other.groupList);
}

uint64_t PBField::serializedSize() const {
    const uint64_t tag = tagSize(number);
    // A value has one tag, a group two, for its start and its end. For number 255 with varints 5
    // and 6 and one fixed32: 3 tags of 2 bytes, 4 bytes fixed and 1 + 1 for the varints make 12.
    uint64_t size = tag * (varintList.size() + fixed32List.size() + fixed64List.size() + lengthDelimitedList.size() + 2 * groupList.size());
    size += 4 * fixed32List.size() + 8 * fixed64List.size();
    for (auto value : varintList) size += varintSize(value);
    for (auto& data : lengthDelimitedList) size += varintSize(data.size()) + data.size();
    for (auto& group : groupList) size += group.serializedSize();
    return size;
}

// Values are written kind by kind, so the way in which kinds alternated in the input is lost.
void PBField::writeToOutput(PBCodedOutputStream& out) const {
    for (auto value : varintList) out.writeTag(number, PBWireVarint), out.writeVarint(value);
    for (auto value : fixed32List) out.writeTag(number, PBWireFixed32), out.writeFixed(value);
    for (auto value : fixed64List) out.writeTag(number, PBWireFixed64), out.writeFixed(value);
    for (auto& data : lengthDelimitedList) out.writeTag(number, PBWireLengthDelimited), out.writeBytes(data.view());
    // A group carries no length; the end tag of the same number closes it.
    for (auto& group : groupList) {
        out.writeTag(number, PBWireStartGroup);
        group.writeToCodedOutputStream(out);
        out.writeTag(number, PBWireEndGroup);
    }
}

uint64_t PBField::serializedSizeAsMessageSetExtension() const {
    uint64_t size = 0;
    for (auto& data : lengthDelimitedList) size += messageSetItemSize(number, data.size());
    return size;
}

void PBField::writeAsMessageSetExtensionToOutput(PBCodedOutputStream& out) const {
    // writeRaw and not writeBytes, because the item has already written the length.
    for (auto& data : lengthDelimitedList) writeMessageSetItem(out, number, data.size(), [&] { out.writeRaw(data.view()); });
}

std::string PBField::description() const {
    std::string text = format("<PBField %p>: Field: %d {\n", this, number);
    for (auto value : varintList) text += format("\t%llu\n", value);
    for (auto value : fixed32List) text += format("\t%u\n", value);
    for (auto value : fixed64List) text += format("\t%llu\n", value);
    for (auto& data : lengthDelimitedList) text += format("\t%@\n", data);
    for (auto& group : groupList) text += "\t" + group.description() + "\n";
    return text + "}";
}

size_t PBField::hash() const {
    // The lists count as the typed arrays of the runtime do: 64-bit, 32-bit, objects.
    size_t hash = 0;
    // The multiplication by 31 makes the place of a list matter, so five varints and five values
    // of 64 bits differ although both use 5. The number is left out, as in operator==.
    for (size_t list : {hashOfList(varintList, 5), hashOfList(fixed32List, 3), hashOfList(fixed64List, 5),
                        hashOfList(lengthDelimitedList, 0), hashOfList(groupList, 0)})
        hash = hash * 31 + list;
    return hash;
}

// The 4 stands for the one-byte tags that writeMessageSetItem writes. Type 100 with 3 bytes of
// payload takes 4 + 1 + 1 + 3 = 9.
uint64_t messageSetItemSize(uint32_t typeId, uint64_t size) { return 4 + varintSize(typeId) + varintSize(size) + size; }

}  // namespace dulm
