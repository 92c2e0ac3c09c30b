/*
 * Checks, merges, copies and compares messages of any class by walking the fields in their
 * descriptor and reading each value at its offset, in the C++ type that belongs to the field's
 * type. Unknown fields and extensions live apart in extras_, which is null until something needs
 * it, so readers test it first. Copies share their child messages with the original; merging
 * therefore copies a child that others hold before changing it. Setters for unknown fields and
 * extensions call attach() once their change is in place.
 */
#include "message_runtime/generated_message.h"
#include "message_runtime/wire.h"
#include "platform/base/format.h"

namespace dulm {

// Goes down through the whole tree: required fields must be there, and every child message that is
// present must be complete in its turn. An optional child that is absent does no harm.
bool PBGeneratedMessage::isInitialized() const {
    for (auto& field : descriptor_.fields) {
        if (field.isRequired() && !has(field)) return false;
        if (!field.isMessage()) continue;
        if (!field.isRepeated()) {
            if (has(field) && !slot<Shared>(field.offset)->isInitialized()) return false;
        } else if (auto* array = existingArray(field)) {
            for (auto& message : array->values<Shared>())
                if (message && !message->isInitialized()) return false;
        }
    }
    if (!extras_) return true;
    // Values that aren't messages count as complete. That includes an array, whose elements are
    // looked at separately below.
    auto initialized = [](const Value& value) {
        auto message = value.object<PBGeneratedMessage>();
        return !message || message->isInitialized();
    };
    for (auto& [extension, value] : extras_->extensions) {
        if (!initialized(value)) return false;
        if (auto* values = value.getIf<Array>(); values && !std::all_of(values->begin(), values->end(), initialized)) return false;
    }
    return true;
}

// Single values are overwritten, arrays appended to and child messages merged in depth; what the
// other message lacks stays as it is here.
void PBGeneratedMessage::mergeFrom(const PBGeneratedMessage& other) {
    // A class is known by the address of its descriptor, so two descriptors with equal contents
    // still count as different classes.
    if (&other.descriptor_ != &descriptor_)
        throw NSException(NSException::invalidArgument, format("Classes must match %@ != %@", descriptor_.name, other.descriptor_.name));
    for (auto& field : descriptor_.fields) {
        const auto index = indexOf(field);
        if (field.isRepeated()) {
            auto* more = other.existingArray(field);
            if (!more || !more->count()) continue;
            const auto array = arrayAt(index);
            // Growth at least doubles the room: with 100 elements in a full array and one more to
            // come, space for 100 is asked for, and the next 99 single merges need no new memory.
            if (array->capacity() < array->count() + more->count())  // many small merges mustn't each copy all that is there
                array->ensureAdditionalCapacity(std::max(array->count(), more->count()));
            array->appendArray(*more);
        } else if (!other.has(field)) {
            continue;
        } else if (field.type == PBTypeString) {
            setTextAt(index, other.slot<std::string>(field.offset));
        } else if (field.type == PBTypeData) {
            setDataAt(index, other.slot<Data>(field.offset));
        } else if (field.isMessage()) {
            auto& theirs = *other.slot<Shared>(field.offset);
            // A child that is missing here starts as a copy, so that later changes to it don't
            // show in the other message. The copy still shares its own children, which mergeInto()
            // sorts out when a merge gets to them.
            if (has(field))
                mergeInto(slot<Shared>(field.offset), theirs);
            else
                setChildAt(index, theirs.copy());
        } else {
            // withWire() calls the function with an object whose type stands for the field's type;
            // its Value is the type to read from the slot.
            withWire(field.type,
                     [&](auto wire) { setValueAt(index, field.offset, other.slot<typename decltype(wire)::Value>(field.offset)); });
        }
    }
    mergeUnknownFields(other.unknownFields());
    // A message merged into itself has to stop here, because mergeExtension() would append to the
    // very arrays it is walking through.
    if (!other.extras_ || &other == this) return;
    for (auto& [extension, theirs] : other.extras_->extensions) mergeExtension(*extension, theirs);
}

/// Messages that others hold too, such as those inside a copy, are never changed. Ours alone is: a message that comes in a
/// thousand parts isn't copied a thousand times.
void PBGeneratedMessage::mergeInto(Shared& message, const PBGeneratedMessage& more) {
    // A count of 1 means that only this slot holds the message. The copy takes the slot's place,
    // and the other holders keep the old one unchanged.
    if (message.use_count() > 1) message = message->copy();
    message->mergeFrom(more);
}

// Follows the rules for ordinary fields: arrays are appended, a message merges into one already
// there, and anything else replaces the old value. A message that is new here is taken over
// shared, not copied, so the next merge into it has to look at the count first.
void PBGeneratedMessage::mergeExtension(const PBExtensionField& extension, const Value& theirs) {
    if (auto* values = theirs.getIf<Array>()) {
        for (auto& value : *values) addExtension(extension, value);
    } else if (auto message = theirs.object<PBGeneratedMessage>(); message && hasExtension(extension)) {
        auto& value = extras_->extensions.at(&extension);
        auto ours = value.object<PBGeneratedMessage>();
        // The stored value and "ours" make two holders, so a third means that the message is
        // shared. Both are then pointed at the copy, and the merge below reaches the one that is
        // stored.
        if (ours.use_count() > 2) value = ours = ours->copy();  // others than these two hold it
        ours->mergeFrom(*message);
    } else {
        setExtension(extension, theirs);
    }
}

// Arrays are copied, but a single child message is shared by its pointer, which makes copying
// cheap even for a deep tree. Code that changes a child in place must therefore first make sure
// that nobody else holds it.
PBGeneratedMessage::Shared PBGeneratedMessage::copy() const {
    auto copy = newMessage(descriptor_);
    for (auto& field : descriptor_.fields) {
        if (!has(field)) continue;
        const auto index = indexOf(field);
        if (field.isRepeated())
            copy->setArrayAt(index, existingArray(field)->mutableCopy());
        else if (field.type == PBTypeString)
            copy->setTextAt(index, slot<std::string>(field.offset));
        else if (field.type == PBTypeData)
            copy->setDataAt(index, slot<Data>(field.offset));
        else if (field.isMessage())
            copy->setChildAt(index, slot<Shared>(field.offset));
        else
            withWire(field.type,
                     [&](auto wire) { copy->setValueAt(index, field.offset, slot<typename decltype(wire)::Value>(field.offset)); });
    }
    if (extras_) {
        // The unknown fields are copied as a set. The extensions' map is copied too, but the
        // messages in it stay shared, as mergeExtension() expects.
        copy->setUnknownFields(unknownFields());
        copy->extras().extensions = extras_->extensions;
    }
    return copy;
}

bool PBGeneratedMessage::isEqual(const NSObject& object) const {
    if (this == &object) return true;
    auto* other = dynamic_cast<const PBGeneratedMessage*>(&object);
    if (!other || &other->descriptor_ != &descriptor_) return false;
    for (auto& field : descriptor_.fields)
        if (!hasEqualField(field, *other)) return false;
    if (!extras_ && !other->extras_) return true;
    // Stands in for missing extras, so that a message without them equals one whose extras are
    // there but empty.
    static const Extras none;
    auto& ours = extras_ ? *extras_ : none;
    auto& theirs = other->extras_ ? *other->extras_ : none;
    if (ours.extensions != theirs.extensions) return false;
    auto* unknown = unknownFields();
    auto* otherUnknown = other->unknownFields();
    const uint64_t count = unknown ? unknown->countOfFields() : 0;
    const uint64_t otherCount = otherUnknown ? otherUnknown->countOfFields() : 0;
    // No set and a set without fields are the same; the sets themselves are compared only if both
    // have fields.
    return count == otherCount && (count == 0 || *unknown == *otherUnknown);
}

bool PBGeneratedMessage::hasEqualField(const PBFieldDescriptor& field, const PBGeneratedMessage& other) const {
    if (field.isRepeated()) {
        auto* ours = existingArray(field);
        auto* theirs = other.existingArray(field);
        // An array that was never made equals an empty one. Both pointers are followed below only
        // when neither side is empty.
        const bool empty = !ours || ours->count() == 0;
        const bool otherEmpty = !theirs || theirs->count() == 0;
        return empty == otherEmpty && (empty || ours->isEqual(*theirs));
    }
    // Presence counts: a message that has the field differs from one that lacks it, even if the
    // value is the default.
    if (has(field) != other.has(field)) return false;
    if (!has(field)) return true;
    auto same = [&](auto& value) { return value == other.slot<std::decay_t<decltype(value)>>(field.offset); };
    if (field.type == PBTypeString) return same(slot<std::string>(field.offset));
    if (field.type == PBTypeData) return same(slot<Data>(field.offset));
    if (field.isMessage()) return equal(slot<Shared>(field.offset), other.slot<Shared>(field.offset));
    return withWire(field.type, [&](auto wire) { return same(slot<typename decltype(wire)::Value>(field.offset)); });
}

// Unknown fields

void PBGeneratedMessage::setUnknownFields(const PBUnknownFieldSet* fields) {
    // Also covers null on a message without unknown fields, which would otherwise get extras for
    // nothing, and a set handed back to its own message.
    if (fields == unknownFields()) return;
    // The message keeps a copy of its own, so the caller's set may change or go away afterwards.
    extras().unknownFields = fields ? std::make_unique<PBUnknownFieldSet>(*fields) : nullptr;
    attach();
}

// Makes the set on first use. The reference belongs to the message and is good only until
// setUnknownFields() replaces the set.
PBUnknownFieldSet& PBGeneratedMessage::mutableUnknownFields() {
    auto& fields = extras().unknownFields;
    if (!fields) {
        fields = std::make_unique<PBUnknownFieldSet>();
        attach();
    }
    return *fields;
}

void PBGeneratedMessage::mergeUnknownFields(const PBUnknownFieldSet* fields) {
    // An empty set is passed over, so that merging doesn't create a set with nothing in it.
    if (fields && fields->countOfFields()) mutableUnknownFields().mergeUnknownFields(*fields);
}

// Extensions

void PBGeneratedMessage::checkExtension(const PBExtensionField& extension) const {
    if (extension.containingType != &descriptor_)
        throw NSException(NSException::invalidArgument, format("Extension %@ used on wrong class (%@ instead of %@)", extension.name,
                                                               descriptor_.name, extension.containingType->name));
}

bool PBGeneratedMessage::hasExtension(const PBExtensionField& extension) const { return extras_ && extras_->extensions.count(&extension); }

// Neither checks the class nor creates anything: an extension that isn't set gives a null Value,
// where getExtension() gives a default or an autocreated message.
Value PBGeneratedMessage::getExistingExtension(const PBExtensionField& extension) const {
    if (!extras_) return {};
    auto found = extras_->extensions.find(&extension);
    return found == extras_->extensions.end() ? Value() : found->second;
}

Value PBGeneratedMessage::getExtension(const PBExtensionField& extension) const {
    checkExtension(extension);
    if (hasExtension(extension)) return getExistingExtension(extension);
    // Only a single message needs an object made for it; arrays and plain values can answer with
    // the default.
    if (extension.isRepeated() || !extension.isMessage()) return extension.defaultValue();
    return autocreatedExtension(extension);
}

void PBGeneratedMessage::setExtension(const PBExtensionField& extension, Value value) {
    // Null means removal, for repeated extensions too, as this comes before the test for them.
    // clearExtension() makes the class check itself.
    if (value.isNull()) return clearExtension(extension);
    checkExtension(extension);
    if (extension.isRepeated()) throw NSException(NSException::invalidArgument, "Must call addExtension() for repeated types.");
    // A message that getExtension() made earlier is taken off the list and told to forget its
    // autocreator, now that a set value takes its place.
    if (autocreatedExtensions_)
        if (auto made = autocreatedExtensions_->extract(&extension)) made.mapped()->forgetAutocreator();
    extras().extensions[&extension] = std::move(value);
    attach();
}

void PBGeneratedMessage::addExtension(const PBExtensionField& extension, Value value) {
    checkExtension(extension);
    if (!extension.isRepeated()) throw NSException(NSException::invalidArgument, "Must call setExtension() for singular types.");
    // try_emplace() leaves an existing array alone, so one line serves the first element and all
    // later ones. The value is sure to be an array, because the setter without an index refuses
    // repeated extensions.
    auto& values = extras().extensions.try_emplace(&extension, Array()).first->second;
    values.getIf<Array>()->push_back(std::move(value));
    attach();
}

void PBGeneratedMessage::setExtension(const PBExtensionField& extension, uint64_t index, Value value) {
    checkExtension(extension);
    if (!extension.isRepeated()) throw NSException(NSException::invalidArgument, "Must call setExtension() for singular types.");
    // With no elements at all, the call does nothing, whatever the index. Once there are some, an
    // index beyond them throws: with three elements, 3 is already too high.
    if (!hasExtension(extension)) return;
    auto& values = *extras_->extensions[&extension].getIf<Array>();
    if (index >= values.size()) throw NSException(NSException::range, format("index %lu beyond bounds (%lu)", index, values.size()));
    values[index] = std::move(value);
    attach();
}

void PBGeneratedMessage::clearExtension(const PBExtensionField& extension) {
    checkExtension(extension);
    // attach() is called only if something was really removed.
    if (extras_ && extras_->extensions.erase(&extension)) attach();
}

// Nothing is sorted here: the order is the one in which the map keeps its keys.
std::vector<const PBExtensionField*> PBGeneratedMessage::sortedExtensionsInUse() const {
    std::vector<const PBExtensionField*> sorted;
    if (extras_)
        for (auto& [extension, value] : extras_->extensions) sorted.push_back(extension);
    return sorted;
}

// Fields by descriptor

Value PBGeneratedMessage::valueForField(const PBFieldDescriptor& field) const {
    const auto index = indexOf(field);
    // Arrays and child messages are answered before the test for presence, through the same
    // accessors whether set or not. The default further down is for plain values, texts and data.
    if (field.isRepeated()) return arrayAt(index);
    if (field.isMessage()) return childAt(index);
    if (!has(field)) return field.defaultValue();
    if (field.type == PBTypeString) return slot<std::string>(field.offset);
    if (field.type == PBTypeData) return slot<Data>(field.offset);
    return withWire(field.type, [&](auto wire) { return Value(slot<typename decltype(wire)::Value>(field.offset)); });
}

void PBGeneratedMessage::setValueForField(const PBFieldDescriptor& field, const Value& value) {
    const auto index = indexOf(field);
    if (value.isNull()) return clearField(field);
    if (field.isRepeated()) {
        auto array = fromValue<std::shared_ptr<PBMutableArray>>(value);
        // A fresh array for the field shows which kind of elements belongs there. Without this
        // check, an array of another kind would be stored and later read as the wrong type.
        if (array->elements_.index() != newArray(field)->elements_.index())
            throw NSException(NSException::invalidArgument, format("Trying to set %@ to an array of another type", field.name));
        return setArrayAt(index, std::move(array));
    }
    if (field.type == PBTypeString) return setTextAt(index, fromValue<std::string>(value));
    if (field.type == PBTypeData) return setDataAt(index, fromValue<Data>(value));
    if (field.isMessage()) {
        auto message = fromValue<Shared>(value);
        // Slots carry no type of their own, so a message of another class has to be turned away
        // before it is stored.
        if (&message->descriptor_ != field.msgClass())
            throw NSException(NSException::invalidArgument, format("Trying to set %@ to a %@", field.name, message->descriptor_.name));
        return setChildAt(index, std::move(message));
    }
    withWire(field.type, [&](auto wire) { setValueAt(index, field.offset, fromValue<typename decltype(wire)::Value>(value)); });
}

}  // namespace dulm
