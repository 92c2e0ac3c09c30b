#pragma once
#include <atomic>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <map>
#include <memory>
#include <new>
#include <string>

#include "message_runtime/array.h"
#include "message_runtime/descriptor.h"
#include "message_runtime/extension.h"
#include "message_runtime/unknown_field_set.h"
#include "platform/storage/keyed_archive.h"
#include "platform/storage/output_stream.h"

namespace dulm {

/// Where a message is being made. Only the runtime makes one.
struct PBMessagePlace {
    void* memory;
    const PBDescriptor& descriptor;

private:
    PBMessagePlace(void* memory, const PBDescriptor& descriptor) : memory(memory), descriptor(descriptor) {}
    friend class PBGeneratedMessage;
};

/// The base of every message. A generated class adds nothing but typed accessors over the operations at the end; the values
/// lie behind the object, in the same piece of memory, where the class's table says.
///
/// Reading never makes a field present. Reading an unset message or repeated field gives an empty one that becomes the field's
/// value once it is changed, together with all messages around it that came about in the same way:
///
///     auto message = make<BFZMessage>();
///     message->rpcRequest()->setAction("/ping");      // message->hasRpcRequest() from now on
///
/// Any number of threads may read a message; one that changes it must be alone.
class PBGeneratedMessage : public NSObject, public NSCoding, private PBMutableArrayDelegate {
public:
    using Shared = std::shared_ptr<PBGeneratedMessage>;

    explicit PBGeneratedMessage(const PBMessagePlace& place);
    ~PBGeneratedMessage() override;
    static Shared newMessage(const PBDescriptor& descriptor);

    /// A message doesn't know its owner, so strong() and weak() don't take one: whoever keeps a message asks for its shared pointer.
    void weak_from_this() const = delete;

    const PBDescriptor& descriptor() const { return descriptor_; }
    void clear();
    /// Whether every required field is set, here and in all messages inside.
    bool isInitialized() const;

    // Wire format. What can't be read raises, and what was read until then stays.
    Data data() const;
    Data delimitedData() const;  // the length first
    uint64_t serializedSize() const;
    void writeToCodedOutputStream(PBCodedOutputStream& out) const;
    void writeDelimitedToCodedOutputStream(PBCodedOutputStream& out) const;
    void writeToOutputStream(NSOutputStream& stream) const;  // opens and closes it
    void mergeFromData(const Data& data, const PBExtensionRegistry* registry = nullptr);
    void mergeFromCodedInputStream(PBCodedInputStream& in, const PBExtensionRegistry* registry = nullptr);
    void mergeDelimitedFromCodedInputStream(PBCodedInputStream& in, const PBExtensionRegistry* registry = nullptr);

    /// Takes over what the other has set: numbers and texts replace, messages merge, repeated fields append.
    void mergeFrom(const PBGeneratedMessage& other);
    /// Messages inside are shared with the copy, so nobody changes them in place afterwards.
    Shared copy() const;
    bool isEqual(const NSObject& other) const override;
    size_t hash() const override { return isa().hash(); }
    std::string description() const override;
    /// As its bytes; extensions come back as unknown fields. See allowInArchives.
    void encodeWithCoder(NSKeyedArchiver& coder) const override;
    std::string classNameForCoder() const override { return descriptor_.name; }
    static Shared decodeWithCoder(const PBDescriptor& descriptor, NSKeyedUnarchiver& coder);

    const PBUnknownFieldSet* unknownFields() const { return extras_ ? extras_->unknownFields.get() : nullptr; }
    void setUnknownFields(const PBUnknownFieldSet* fields);
    PBUnknownFieldSet& mutableUnknownFields();
    void mergeUnknownFields(const PBUnknownFieldSet* fields);

    // Extensions. Using one on a message of another class raises.
    Value getExtension(const PBExtensionField& extension) const;
    Value getExistingExtension(const PBExtensionField& extension) const;
    bool hasExtension(const PBExtensionField& extension) const;
    void setExtension(const PBExtensionField& extension, Value value);  // null clears
    void setExtension(const PBExtensionField& extension, uint64_t index, Value value);
    void addExtension(const PBExtensionField& extension, Value value);
    void clearExtension(const PBExtensionField& extension);
    std::vector<const PBExtensionField*> sortedExtensionsInUse() const;
    template <class T>
    T getExtension(PBExtensionOf<T> extension) const {
        return typed<T>(getExtension(extension.field));
    }
    /// Null when it isn't set, where getExtension makes an empty message.
    template <class M>
    std::shared_ptr<M> getExistingExtension(PBExtensionOf<std::shared_ptr<M>> extension) const {
        return getExistingExtension(extension.field).template object<M>();
    }
    template <class T>
    void setExtension(PBExtensionOf<T> extension, std::type_identity_t<T> value) {
        setExtension(extension.field, untyped(std::move(value)));
    }
    template <class T>
    void addExtension(PBExtensionOf<std::vector<T>> extension, std::type_identity_t<T> value) {
        addExtension(extension.field, untyped(std::move(value)));
    }

    // Any field by its descriptor, for code that knows the class only at run time. Values as extensions have them; a repeated
    // field's is its PBMutableArray.
    Value valueForField(const PBFieldDescriptor& field) const;
    void setValueForField(const PBFieldDescriptor& field, const Value& value);
    bool hasField(const PBFieldDescriptor& field) const { return hasAt(indexOf(field)); }
    void clearField(const PBFieldDescriptor& field) { setHasAt(indexOf(field), false); }

protected:
    // What generated accessors call: a field by its place in the class's table, and its value by where it lies.
    bool hasAt(uint32_t index) const { return hasWords()[index / 32] >> (index % 32) & 1; }
    void setHasAt(uint32_t index, bool has);  // only false is possible
    template <class T>
    T valueAt(uint32_t index, uint32_t offset, T standard = {}) const {
        return hasAt(index) ? slot<T>(offset) : standard;
    }
    template <class T>
    void setValueAt(uint32_t index, uint32_t offset, T value) {
        slot<T>(offset) = value;
        markPresent(index);
    }
    const std::string& textAt(uint32_t index, uint32_t offset, const std::string& standard = noText) const {
        return hasAt(index) ? slot<std::string>(offset) : standard;
    }
    const Data& dataAt(uint32_t index, uint32_t offset, const Data& standard = noData) const {
        return hasAt(index) ? slot<Data>(offset) : standard;
    }
    void setTextAt(uint32_t index, std::string value);
    void setDataAt(uint32_t index, Data value);
    template <class M>
    std::shared_ptr<M> messageAt(uint32_t index) const {
        return PBElement<std::shared_ptr<M>>::out(childAt(index));
    }
    template <class M>
    void setMessageAt(uint32_t index, const std::shared_ptr<M>& message) {
        setChildAt(index, PBElement<std::shared_ptr<M>>::in(message));
    }
    std::shared_ptr<PBMutableArray> arrayAt(uint32_t index) const;
    void setArrayAt(uint32_t index, std::shared_ptr<PBMutableArray> array);

private:
    struct ByNumber {
        bool operator()(const PBExtensionField* a, const PBExtensionField* b) const {
            return a->number != b->number ? a->number < b->number : a < b;
        }
    };
    struct Extras {  // what few messages have
        std::unique_ptr<PBUnknownFieldSet> unknownFields;
        std::map<const PBExtensionField*, Value, ByNumber> extensions;
    };
    using AutocreatedExtensions = std::map<const PBExtensionField*, Shared>;
    class CreationLock;

    std::byte* storage() const { return reinterpret_cast<std::byte*>(const_cast<PBGeneratedMessage*>(this) + 1); }
    uint32_t* hasWords() const { return reinterpret_cast<uint32_t*>(storage()); }
    template <class T>
    T& slot(uint32_t offset) const {
        return *std::launder(reinterpret_cast<T*>(storage() + offset));
    }
    uint32_t indexOf(const PBFieldDescriptor& field) const { return uint32_t(&field - descriptor_.fields.data()); }
    bool has(const PBFieldDescriptor& field) const { return hasAt(indexOf(field)); }
    void markPresent(uint32_t index) {
        hasWords()[index / 32] |= 1u << index % 32;
        if (autocreator_) attach();
    }
    /// The fields that are set, by ascending number.
    template <class F>
    void forEachPresent(F&& function) const {
        const size_t count = descriptor_.fields.size();
        for (size_t first = 0; first < count; first += 32)
            for (uint32_t set = hasWords()[first / 32]; set; set &= set - 1)
                function(descriptor_.fields[first + size_t(std::countr_zero(set))]);
    }
    void markAbsent(uint32_t index) { hasWords()[index / 32] &= ~(1u << index % 32); }
    /// Makes this message a value of the one that made it on read, that one of its own maker, and so on.
    void attach();
    void forgetAutocreator() { autocreator_ = nullptr; }
    void detachIfAutocreated(const Shared& child) const;
    Extras& extras();
    void release();
    void forgetMadeOnRead();

    static const std::string noText;
    static const Data noData;
    const Shared& childAt(uint32_t index) const;
    void setChildAt(uint32_t index, Shared message);
    /// Null while the field isn't set: another reader may just be making the empty array that is its value then.
    const PBMutableArray* existingArray(const PBFieldDescriptor& field) const {
        return has(field) ? slot<std::shared_ptr<PBMutableArray>>(field.offset).get() : nullptr;
    }
    std::shared_ptr<PBMutableArray> newArray(const PBFieldDescriptor& field) const;
    void makeArray(const PBFieldDescriptor& field) const;  // the empty one of an unset field
    void pbMutableArrayWillAddElements(PBMutableArray& array, uint64_t count) override;

    void readField(uint32_t index, PBCodedInputStream& in, const PBExtensionRegistry* registry);
    std::string readText(PBCodedInputStream& in) const;
    void readRepeated(const PBFieldDescriptor& field, PBCodedInputStream& in, const PBExtensionRegistry* registry);
    static void readChild(Shared& place, const PBFieldDescriptor& field, PBCodedInputStream& in, const PBExtensionRegistry* registry);
    bool parseUnknownField(uint32_t tag, PBCodedInputStream& in, const PBExtensionRegistry* registry);
    void parseMessageSet(PBCodedInputStream& in, const PBExtensionRegistry* registry);

    uint64_t measure() const;  // and remembers it for the writing that follows
    uint64_t sizeOfField(const PBFieldDescriptor& field) const;
    void write(PBCodedOutputStream& out) const;
    void writeField(const PBFieldDescriptor& field, PBCodedOutputStream& out) const;
    friend struct PBExtensionField;

    Shared autocreatedExtension(const PBExtensionField& extension) const;
    void checkExtension(const PBExtensionField& extension) const;
    static void mergeInto(Shared& message, const PBGeneratedMessage& more);
    void mergeExtension(const PBExtensionField& extension, const Value& theirs);
    bool hasEqualField(const PBFieldDescriptor& field, const PBGeneratedMessage& other) const;

    template <class T>
    static Value untyped(T value) {
        if constexpr (std::is_enum_v<T>)
            return int32_t(value);
        else if constexpr (requires { typename T::element_type; })
            return Value(PBElement<T>::in(value));
        else
            return Value(std::move(value));
    }
    template <class T>
    static Value untyped(std::vector<T> values) {
        Array all;
        for (auto& value : values) all.push_back(untyped<T>(std::move(value)));
        return all;
    }
    template <class T>
    static T typed(const Value& value) {
        if constexpr (std::is_enum_v<T>)
            return T(value.int64());
        else if constexpr (requires { typename T::element_type; })
            return value.object<typename T::element_type>();
        else if constexpr (std::is_arithmetic_v<T> || isNativeValue<T>)
            return value.isNull() ? T() : fromValue<T>(value);
        else {
            T all;
            if (auto* values = value.getIf<Array>())
                for (auto& one : *values) all.push_back(typed<typename T::value_type>(one));
            return all;
        }
    }

    const PBDescriptor& descriptor_;
    PBGeneratedMessage* autocreator_ = nullptr;            // the message that made this one on read and doesn't have it as a value yet
    const PBValueDescriptor* autocreatorField_ = nullptr;  // its field or extension that this one is for
    std::unique_ptr<Extras> extras_;
    mutable std::unique_ptr<AutocreatedExtensions> autocreatedExtensions_;
    mutable std::atomic<uint32_t> measured_{0};
    mutable bool madeOnRead_ = false;    // there may be messages and arrays that aren't set
    mutable std::atomic_flag creating_;  // held while an empty message or array is made on read
};

template <class T>
concept PBMessageClass = requires {
    T::descriptorOfClass();
};

/// `make<BFZMessage>()`: an empty message.
template <PBMessageClass T>
std::shared_ptr<T> make() {
    return std::static_pointer_cast<T>(PBGeneratedMessage::newMessage(T::descriptorOfClass()));
}

/// `parseFromData<BFZMessage>(data)`. Raises when the bytes are wrong (NSException::parseError, or invalidArgument for some);
/// extensions that the registry doesn't know become unknown fields.
template <PBMessageClass T>
std::shared_ptr<T> parseFromData(const Data& data, const PBExtensionRegistry* registry = nullptr) {
    auto message = make<T>();
    message->mergeFromData(data, registry);
    return message;
}

template <PBMessageClass T>
std::shared_ptr<T> copyOf(const T& message) {
    return std::static_pointer_cast<T>(message.copy());
}

/// Lets messages of this class come out of archives, under its name and those of older archives. To be called at start.
void allowInArchives(const PBDescriptor& descriptor, std::vector<std::string> formerNames = {});

/// For the tables.
template <class T>
PBGeneratedMessage* constructMessage(const PBMessagePlace& place) {
    static_assert(sizeof(T) == sizeof(PBGeneratedMessage));
    return ::new (place.memory) T(place);
}

}  // namespace dulm
