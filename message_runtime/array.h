#pragma once
#include <cstdint>
#include <iterator>
#include <memory>
#include <string>
#include <variant>
#include <vector>

#include "message_runtime/descriptor.h"
#include "platform/base/result.h"

namespace dulm {

class PBMutableArray;

enum PBArrayValueType : uint8_t {
    PBArrayValueTypeObject,  // messages, texts or bytes
    PBArrayValueTypeBool,
    PBArrayValueTypeInt32,
    PBArrayValueTypeUInt32,
    PBArrayValueTypeInt64,
    PBArrayValueTypeUInt64,
    PBArrayValueTypeFloat,
    PBArrayValueTypeDouble,
};

/// Hears of elements before they are added, even of none.
class PBMutableArrayDelegate {
public:
    virtual void pbMutableArrayWillAddElements(PBMutableArray& array, uint64_t count) = 0;

protected:
    ~PBMutableArrayDelegate() = default;
};

/// How an array keeps its elements: as they are, but for bools (a vector of bool has no bytes), enums and messages.
template <class T>
struct PBElement {
    using Kept = T;
    static const T& out(const T& kept) { return kept; }
    static T in(T value) { return value; }
};
template <>
struct PBElement<bool> {
    using Kept = uint8_t;
    static bool out(uint8_t kept) { return kept != 0; }
    static uint8_t in(bool value) { return value; }
};
template <class E>
requires std::is_enum_v<E>
struct PBElement<E> {
    using Kept = int32_t;
    static E out(int32_t kept) { return E(kept); }
    static int32_t in(E value) { return int32_t(value); }
};
/// A message class begins with PBGeneratedMessage and has nothing else, so the pointers are the same. Put this way, the
/// class may still be unknown where a field of it is declared.
template <class M>
struct PBElement<std::shared_ptr<M>> {
    using Kept = std::shared_ptr<PBGeneratedMessage>;
    static std::shared_ptr<M> out(const Kept& kept) { return {kept, reinterpret_cast<M*>(kept.get())}; }
    static Kept in(const std::shared_ptr<M>& value) { return {value, reinterpret_cast<PBGeneratedMessage*>(value.get())}; }
};

/// The values of a repeated field, side by side in one block. Belongs to a message, which marks the field as present when
/// the first element comes. Used by one thread at a time. Mostly seen through its typed face, PBArrayOf.
///
/// Every operation names its element type, `array.at<int32_t>(2)`, and raises when the array holds another.
class PBMutableArray : public NSObject {
public:
    using Message = std::shared_ptr<PBGeneratedMessage>;
    using Elements =
        std::variant<std::vector<Message>, std::vector<uint8_t>, std::vector<int32_t>, std::vector<uint32_t>, std::vector<int64_t>,
                     std::vector<uint64_t>, std::vector<float>, std::vector<double>, std::vector<std::string>, std::vector<Data>>;

    explicit PBMutableArray(Elements elements = {}, PBCopy copy = PBCopy::Common);
    ~PBMutableArray() override;

    PBArrayValueType valueType() const {
        return elements_.index() <= PBArrayValueTypeDouble ? PBArrayValueType(elements_.index()) : PBArrayValueTypeObject;
    }
    uint64_t count() const;
    uint64_t capacity() const;

    template <class T>
    const std::vector<typename PBElement<T>::Kept>& values() const {
        auto* values = std::get_if<std::vector<typename PBElement<T>::Kept>>(&elements_);
        if (!values) raiseMismatch(Elements(std::vector<typename PBElement<T>::Kept>()));
        return *values;
    }
    template <class T>
    decltype(auto) at(uint64_t index) const {
        auto& all = values<T>();
        if (index >= all.size()) raiseRange(index);
        return PBElement<T>::out(all[index]);
    }
    template <class T>
    void add(T value) {
        auto& all = mutableValues<T>();
        auto kept = PBElement<T>::in(std::move(value));
        if constexpr (std::is_same_v<decltype(kept), Message>) checkElement(kept);
        ensureAdditionalCapacity(1);
        all.push_back(std::move(kept));
    }
    /// Tells nobody: the field was present already.
    template <class T>
    void replace(uint64_t index, T value) {
        auto& all = mutableValues<T>();
        auto kept = PBElement<T>::in(std::move(value));
        if constexpr (std::is_same_v<decltype(kept), Message>) checkElement(kept);
        if (index >= all.size()) raiseRange(index);
        all[index] = std::move(kept);
    }
    void appendArray(const PBMutableArray& other);
    void setArray(const PBMutableArray& other);
    void removeAllValues();
    /// Makes room: exactly what is asked for at first, later at least half as much again, in multiples of 32.
    void ensureAdditionalCapacity(uint64_t count);

    /// Adds what valueAtIndex would answer.
    void addValue(const Value& value);
    Value valueAtIndex(uint64_t index) const;  // a Number, a text, Data or a message
    Array array() const;
    std::shared_ptr<PBMutableArray> mutableCopy() const;

    PBMutableArrayDelegate* delegate() const { return delegate_; }
    void setDelegate(PBMutableArrayDelegate* delegate) { delegate_ = delegate; }

    bool isEqual(const NSObject& other) const override;
    size_t hash() const override;
    std::string description() const override;

private:
    friend class PBGeneratedMessage;
    template <class T>
    std::vector<typename PBElement<T>::Kept>& mutableValues() {
        return const_cast<std::vector<typename PBElement<T>::Kept>&>(values<T>());
    }
    void checkElement(const Message& message) const;
    [[noreturn]] void raiseMismatch(const Elements& expected) const;
    [[noreturn]] void raiseMismatch(const std::string& expected) const;
    std::string prefix() const { return copy_ == PBCopy::TagManager ? "TAGPB" : "PB"; }
    [[noreturn]] void raiseRange(uint64_t index) const;

    Elements elements_;
    PBCopy copy_;
    PBMutableArrayDelegate* delegate_ = nullptr;  // takes itself away before it goes
};

/// The typed face of a repeated field. Copies of it mean the same array; changing that changes the message:
///
///     for (auto&& name : file->dependencyArray()) …
///     file->dependencyArray().add("x");
///     file->setDependencyArray({"x", "y"});
///
/// A setter takes the array itself: after `b->setXArray(a->xArray())` both messages have the same one, as they would have
/// the same child. `a->xArray().vector()` is a copy.
///
/// T is a number, an enum, std::string, Data or std::shared_ptr<SomeMessage>.
template <class T>
class PBArrayOf {
public:
    PBArrayOf(std::shared_ptr<PBMutableArray> array) : array_(std::move(array)) {}
    PBArrayOf(const std::vector<T>& values = {}) : PBArrayOf(values.begin(), values.end()) {}
    PBArrayOf(std::initializer_list<T> values) : PBArrayOf(values.begin(), values.end()) {}

    size_t size() const { return array_->count(); }
    bool empty() const { return size() == 0; }
    decltype(auto) operator[](size_t index) const { return array_->template at<T>(index); }
    void add(T value) const { array_->template add<T>(std::move(value)); }
    void replace(size_t index, T value) const { array_->template replace<T>(index, std::move(value)); }
    void removeAll() const { array_->removeAllValues(); }
    std::vector<T> vector() const { return {begin(), end()}; }

    /// The array underneath, as the untyped parts of the runtime know it.
    const std::shared_ptr<PBMutableArray>& array() const { return array_; }

    struct Iterator {
        using iterator_category = std::input_iterator_tag;
        using value_type = T;
        using difference_type = ptrdiff_t;
        using pointer = void;
        using reference = T;
        const PBMutableArray* array;
        size_t index;
        decltype(auto) operator*() const { return array->template at<T>(index); }
        Iterator& operator++() {
            ++index;
            return *this;
        }
        Iterator operator++(int) { return {array, index++}; }
        bool operator==(const Iterator& other) const { return index == other.index; }
    };
    Iterator begin() const { return {array_.get(), 0}; }
    Iterator end() const { return {array_.get(), size()}; }

    friend bool operator==(const PBArrayOf& a, const PBArrayOf& b) { return a.array_->isEqual(*b.array_); }

private:
    template <class I>
    PBArrayOf(I from, I to) {
        std::vector<typename PBElement<T>::Kept> values;
        values.reserve(to - from);
        for (; from != to; ++from) values.push_back(PBElement<T>::in(*from));
        array_ = make<PBMutableArray>(std::move(values));
    }
    std::shared_ptr<PBMutableArray> array_;
};

}  // namespace dulm
