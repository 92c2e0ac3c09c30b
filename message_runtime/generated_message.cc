// How a message is made, keeps its values, and makes empty ones on read. Reading and writing are in message_wire.cc, merging,
// copying and comparing in message_operations.cc.
#include "message_runtime/generated_message.h"

#include "message_runtime/wire.h"

namespace dulm {

// A message is one piece of memory: what std::shared_ptr needs, the object, the storage of its values.
//
// Storage starts as zeros. Numbers are then 0, and pointers to messages and arrays null. A text or Data lives in its place
// only while its has bit is set; before that there is just room for one.

namespace {

// A multiple of 8, so the object behind it stays aligned. allocate() checks at compile time that
// the owner's data fits.
constexpr size_t ownerRoom = 40;  // in front of the object

// Owned as void: a message that could be asked for its owner (strong() does) would cost four locked operations more.
struct DestroyOnly {
    // Frees no memory: the owner's data lies in the same piece and is still needed. deallocate()
    // frees it later.
    void operator()(void* message) const { static_cast<PBGeneratedMessage*>(message)->~PBGeneratedMessage(); }
};

// Gives std::shared_ptr the front of the piece for its own data instead of a second allocation.
// The pointer type asks for it under a type of its own, hence the converting constructor.
template <class T>
struct InFrontAllocator {
    using value_type = T;
    void* memory;  // the whole piece
    explicit InFrontAllocator(void* memory) : memory(memory) {}
    template <class U>
    InFrontAllocator(const InFrontAllocator<U>& other) : memory(other.memory) {}
    T* allocate(size_t) {
        static_assert(sizeof(T) <= ownerRoom);
        return static_cast<T*>(memory);
    }
    // This pointer is the start of the piece, so object and storage go with it. While a
    // std::weak_ptr remains, the memory stays although the message is destroyed.
    void deallocate(T* memory, size_t) { ::operator delete(memory); }
    template <class U>
    bool operator==(const InFrontAllocator<U>& other) const {
        return memory == other.memory;
    }
};

}  // namespace

/// Only one thread makes what a reader finds missing. Held for a moment in which nothing can wait.
class PBGeneratedMessage::CreationLock {
public:
    // Acquire pairs with the release below, so the next holder sees what the last one made. A
    // woken thread must try again, as another may have taken the flag first.
    explicit CreationLock(const PBGeneratedMessage& message) : flag_(message.creating_) {
        while (flag_.test_and_set(std::memory_order_acquire)) flag_.wait(true, std::memory_order_relaxed);
    }
    ~CreationLock() {
        // Cleared before the notification; a thread woken earlier would find the flag still set
        // and sleep again.
        flag_.clear(std::memory_order_release);
        flag_.notify_one();
    }

private:
    std::atomic_flag& flag_;
};

PBGeneratedMessage::Shared PBGeneratedMessage::newMessage(const PBDescriptor& descriptor) {
    // The storage begins right behind the object and holds pointers and texts, which need this
    // alignment.
    static_assert(sizeof(PBGeneratedMessage) % 8 == 0);
    auto* memory = static_cast<std::byte*>(::operator new(ownerRoom + sizeof(PBGeneratedMessage) + descriptor.storageSize));
    auto* message = descriptor.construct({memory + ownerRoom, descriptor});
    // The second pointer shares the ownership of the first and only adds the type.
    return Shared(std::shared_ptr<void>(static_cast<void*>(message), DestroyOnly(), InFrontAllocator<std::byte>(memory)), message);
}

PBGeneratedMessage::PBGeneratedMessage(const PBMessagePlace& place) : descriptor_(place.descriptor) {
    // The has bits lie at the start of the storage, so this also marks every field as unset.
    std::memset(storage(), 0, descriptor_.storageSize);
}

PBGeneratedMessage::~PBGeneratedMessage() { release(); }

void PBGeneratedMessage::clear() {
    // Must come first, since it needs the has bits and madeOnRead_ to find what to destroy. The
    // link to a maker stays, so a later change can still attach this message.
    release();
    madeOnRead_ = false;
    autocreatedExtensions_.reset();
    extras_.reset();
    std::memset(storage(), 0, descriptor_.storageSize);
}

/// Ends the life of every value. Messages and arrays that somebody else still holds no longer know this one.
void PBGeneratedMessage::release() {
    // The loop below visits only fields that are set. Empty messages and arrays made on read have
    // no has bit and would never be freed.
    if (madeOnRead_) forgetMadeOnRead();
    // The has bits still stand afterwards although the values are gone, so only the end of the
    // object or the zeroing in clear() may follow.
    forEachPresent([&](auto& field) {
        if (field.isRepeated()) return std::destroy_at(&slot<std::shared_ptr<PBMutableArray>>(field.offset));
        switch (field.type) {
            case PBTypeString:
                return std::destroy_at(&slot<std::string>(field.offset));
            case PBTypeData:
                return std::destroy_at(&slot<Data>(field.offset));
            case PBTypeMessage:
            case PBTypeGroup:
                return std::destroy_at(&slot<Shared>(field.offset));
            default:
                return;
        }
    });
}

// Children and arrays point back with plain pointers, which would dangle if somebody kept them
// longer than this message. Values that are set stay in their slots, because release() destroys
// them next.
void PBGeneratedMessage::forgetMadeOnRead() {
    for (auto& field : descriptor_.fields) {
        if (field.isRepeated()) {
            auto& array = slot<std::shared_ptr<PBMutableArray>>(field.offset);
            if (array && array->delegate() == this) array->setDelegate(nullptr);
            if (!has(field)) array.reset();
        } else if (field.isMessage()) {
            auto& child = slot<Shared>(field.offset);
            detachIfAutocreated(child);
            if (!has(field)) child.reset();
        }
    }
    if (autocreatedExtensions_)
        for (auto& [extension, message] : *autocreatedExtensions_) message->forgetAutocreator();
}

PBGeneratedMessage::Extras& PBGeneratedMessage::extras() {
    if (!extras_) extras_ = std::make_unique<Extras>();
    return *extras_;
}

// A child that a different message made on read keeps its link to that one.
void PBGeneratedMessage::detachIfAutocreated(const Shared& child) const {
    if (child && child->autocreator_ == this) child->forgetAutocreator();
}

// Climbs until a message has no maker. With a->b()->c() both made on read, a change in c sets the
// bit for c in b, then the one for b in a. The parent is read before the link is cut, or the climb
// would end after one step.
void PBGeneratedMessage::attach() {
    for (auto* message = this; auto* parent = message->autocreator_; message = parent) {
        auto* field = message->autocreatorField_;
        message->forgetAutocreator();
        // The has bits take the start of the storage, so no field's value lies at offset 0, and 0
        // marks an extension.
        if (field->offset) {  // it lies in the parent's slot already
            const auto index = parent->indexOf(static_cast<const PBFieldDescriptor&>(*field));
            parent->hasWords()[index / 32] |= 1u << index % 32;
        } else {
            auto* extension = static_cast<const PBExtensionField*>(field);
            // The same object moves from one map to the other, so pointers that readers hold stay
            // good.
            auto made = parent->autocreatedExtensions_->extract(extension);
            parent->extras().extensions[extension] = Value(std::move(made.mapped()));
        }
    }
}

void PBGeneratedMessage::setHasAt(uint32_t index, bool has) {
    if (has) throw NSException(NSException::invalidArgument, "has fields can only be set to NO");
    auto& field = descriptor_.fields[index];
    // An unset repeated field goes on, because its slot may hold an empty array that still reports
    // to this message. An unset child made on read stays where it is.
    if (!hasAt(index) && !field.isRepeated()) return;
    markAbsent(index);
    if (field.isRepeated()) {
        auto& array = slot<std::shared_ptr<PBMutableArray>>(field.offset);
        if (array && array->delegate() == this) array->setDelegate(nullptr);
        array.reset();
    } else if (field.isMessage()) {
        slot<Shared>(field.offset).reset();
    } else if (field.type == PBTypeString) {
        // The has bit is off by now, so the next setTextAt() constructs a new text here instead of
        // assigning to a dead one.
        std::destroy_at(&slot<std::string>(field.offset));
    } else if (field.type == PBTypeData) {
        std::destroy_at(&slot<Data>(field.offset));
    }
}

// Assignment needs a living text. Without the has bit there are only raw bytes, so one is
// constructed in place. setDataAt() follows the same rule.
void PBGeneratedMessage::setTextAt(uint32_t index, std::string value) {
    auto* place = &slot<std::string>(descriptor_.fields[index].offset);
    if (hasAt(index))
        *place = std::move(value);
    else
        ::new (place) std::string(std::move(value));
    markPresent(index);
}

void PBGeneratedMessage::setDataAt(uint32_t index, Data value) {
    auto* place = &slot<Data>(descriptor_.fields[index].offset);
    if (hasAt(index))
        *place = std::move(value);
    else
        ::new (place) Data(std::move(value));
    markPresent(index);
}

// Getters answer references, so an unset field needs an empty value that outlasts the call.
const std::string PBGeneratedMessage::noText;
const Data PBGeneratedMessage::noData;

// A child that is set needs no lock, since nobody may change the message during reads. Otherwise
// the slot is looked at only under the lock: two readers could both find it null and make two
// children. The has bit stays off until attach().
const PBGeneratedMessage::Shared& PBGeneratedMessage::childAt(uint32_t index) const {
    auto& field = descriptor_.fields[index];
    auto& child = slot<Shared>(field.offset);
    if (hasAt(index)) return child;
    CreationLock lock(*this);
    if (!child) {
        madeOnRead_ = true;
        child = newMessage(*field.msgClass());
        child->autocreator_ = const_cast<PBGeneratedMessage*>(this);
        child->autocreatorField_ = &field;
    }
    return child;
}

// Works like childAt(), with a map in place of the slot, as extensions have no room in the
// storage. madeOnRead_ makes release() cut the links of these messages as well.
PBGeneratedMessage::Shared PBGeneratedMessage::autocreatedExtension(const PBExtensionField& extension) const {
    CreationLock lock(*this);
    madeOnRead_ = true;
    if (!autocreatedExtensions_) autocreatedExtensions_ = std::make_unique<AutocreatedExtensions>();
    auto& message = (*autocreatedExtensions_)[&extension];
    if (!message) {
        message = newMessage(*extension.msgClass());
        message->autocreator_ = const_cast<PBGeneratedMessage*>(this);
        message->autocreatorField_ = &extension;
    }
    return message;
}

void PBGeneratedMessage::setChildAt(uint32_t index, Shared message) {
    auto& child = slot<Shared>(descriptor_.fields[index].offset);
    // Otherwise a later change to the old child would set the has bit for whatever lies in the
    // slot by then.
    detachIfAutocreated(child);
    child.swap(message);
    if (child) return markPresent(index);
    markAbsent(index);
    // Taking a child away is a change too, so this message becomes a value of its maker.
    // markPresent() does that itself in the other case.
    if (autocreator_) attach();
}

// The element type of the empty vector fixes what the array holds. For numbers, withWire() turns
// the field's type into a C++ type.
std::shared_ptr<PBMutableArray> PBGeneratedMessage::newArray(const PBFieldDescriptor& field) const {
    const auto copy = descriptor_.copy;
    if (field.type == PBTypeString) return make<PBMutableArray>(std::vector<std::string>(), copy);
    if (field.type == PBTypeData) return make<PBMutableArray>(std::vector<Data>(), copy);
    if (field.isMessage()) return make<PBMutableArray>(std::vector<Shared>(), copy);
    return withWire(field.type, [copy](auto wire) {
        using Value = typename decltype(wire)::Value;
        return make<PBMutableArray>(std::vector<typename PBElement<Value>::Kept>(), copy);
    });
}

std::shared_ptr<PBMutableArray> PBGeneratedMessage::arrayAt(uint32_t index) const {
    auto& field = descriptor_.fields[index];
    auto& array = slot<std::shared_ptr<PBMutableArray>>(field.offset);
    if (hasAt(index)) return array;
    CreationLock lock(*this);
    if (!array) makeArray(field);
    return array;
}

// Overwrites the slot, so the field must be unset and have no array yet. As the delegate, this
// message hears of the first element and can then mark the field as set.
void PBGeneratedMessage::makeArray(const PBFieldDescriptor& field) const {
    auto& array = slot<std::shared_ptr<PBMutableArray>>(field.offset);
    array = newArray(field);
    array->setDelegate(const_cast<PBGeneratedMessage*>(this));
    madeOnRead_ = true;
}

void PBGeneratedMessage::setArrayAt(uint32_t index, std::shared_ptr<PBMutableArray> array) {
    auto& present = slot<std::shared_ptr<PBMutableArray>>(descriptor_.fields[index].offset);
    // The old array may live on elsewhere and must no longer report here.
    if (present && present->delegate() == this) present->setDelegate(nullptr);
    if (array) array->copy_ = descriptor_.copy;  // one made from a list of values couldn't know
    present.swap(array);
    // An array without elements counts as set as well; only null unsets the field.
    if (present) return markPresent(index);
    markAbsent(index);
    if (autocreator_) attach();
}

// Finds the field by the array's address, as the array doesn't know its place. One report is
// enough: once the field is set, further elements change nothing about its presence, so the
// delegate is removed.
void PBGeneratedMessage::pbMutableArrayWillAddElements(PBMutableArray& array, uint64_t) {
    for (auto& field : descriptor_.fields) {
        if (!field.isRepeated() || slot<std::shared_ptr<PBMutableArray>>(field.offset).get() != &array) continue;
        array.setDelegate(nullptr);
        return markPresent(indexOf(field));
    }
    // Reached when no slot holds the array. Descriptors with another kind of copy ignore that.
    if (descriptor_.copy == PBCopy::TagManager) throw NSException(NSException::internalInconsistency, "Unknown array in delegate method.");
}

}  // namespace dulm
