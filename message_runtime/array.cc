#include "message_runtime/array.h"

#include "message_runtime/generated_message.h"
#include "platform/base/format.h"
#include "platform/base/text.h"

namespace dulm {

static constexpr const char* valueTypeNames[] = {"Object", "Bool", "Int32", "UInt32", "Int64", "UInt64", "Float", "Double"};

PBMutableArray::PBMutableArray(Elements elements, PBCopy copy) : elements_(std::move(elements)), copy_(copy) {}
PBMutableArray::~PBMutableArray() = default;

uint64_t PBMutableArray::count() const {
    return std::visit([](auto& values) -> uint64_t { return values.size(); }, elements_);
}

uint64_t PBMutableArray::capacity() const {
    return std::visit([](auto& values) -> uint64_t { return values.capacity(); }, elements_);
}

void PBMutableArray::ensureAdditionalCapacity(uint64_t count) {
    if (delegate_) delegate_->pbMutableArrayWillAddElements(*this, count);
    std::visit(
        [&](auto& values) {
            const uint64_t needed = values.size() + count;
            if (values.capacity() >= needed) return;
            try {
                const uint64_t roomy = std::max<uint64_t>(needed, values.capacity() / 2 * 3);  // or adding one by one would be quadratic
                values.reserve(values.capacity() == 0 ? needed : (roomy + 32) / 32 * 32);
            } catch (const std::exception&) {
                throw NSException(prefix() + "ArrayAllocationFailureException",
                                  format("failed to allocate %lu bytes", needed * sizeof(values[0])));
            }
        },
        elements_);
}

void PBMutableArray::appendArray(const PBMutableArray& other) {
    if (other.elements_.index() != elements_.index()) {
        if (other.capacity() == 0) return;
        raiseMismatch("array->_valueType");
    }
    if (other.capacity() == 0) return;
    const uint64_t count = other.count();  // it may be this array
    ensureAdditionalCapacity(count);
    std::visit(
        [&](auto& values) {
            auto& more = std::get<std::decay_t<decltype(values)>>(other.elements_);
            for (uint64_t i = 0; i < count; ++i) values.push_back(more[i]);
        },
        elements_);
}

std::shared_ptr<PBMutableArray> PBMutableArray::mutableCopy() const { return make<PBMutableArray>(elements_, copy_); }

void PBMutableArray::setArray(const PBMutableArray& other) {
    if (&other == this) return;
    removeAllValues();
    appendArray(other);
}

void PBMutableArray::removeAllValues() {
    // The old elements die last: a message among them may be the last owner of something that looks here.
    std::visit([](auto& values) { std::decay_t<decltype(values)>().swap(values); }, elements_);
}

void PBMutableArray::addValue(const Value& value) {
    std::visit(
        [&](auto& values) {
            using Element = typename std::decay_t<decltype(values)>::value_type;
            if constexpr (std::is_same_v<Element, uint8_t>)
                add(fromValue<bool>(value));
            else
                add(fromValue<Element>(value));
        },
        elements_);
}

Value PBMutableArray::valueAtIndex(uint64_t index) const {
    if (index >= count()) raiseRange(index);
    if (auto* bools = std::get_if<std::vector<uint8_t>>(&elements_)) return Value((*bools)[index] != 0);
    return std::visit([&](auto& values) { return Value(values[index]); }, elements_);
}

Array PBMutableArray::array() const {
    Array all;
    for (uint64_t i = 0, n = count(); i < n; ++i) all.push_back(valueAtIndex(i));
    return all;
}

bool PBMutableArray::isEqual(const NSObject& other) const {
    if (this == &other) return true;
    auto* that = dynamic_cast<const PBMutableArray*>(&other);
    if (!that || that->valueType() != valueType() || that->count() != count()) return false;
    if (that->elements_.index() != elements_.index()) return count() == 0;
    return std::visit(
        [&](auto& values) {
            using Vector = std::decay_t<decltype(values)>;
            auto& others = std::get<Vector>(that->elements_);
            // Numbers are compared by their bits, so that an array holding NaN equals itself.
            if constexpr (std::is_arithmetic_v<typename Vector::value_type>)
                return values.empty() || std::memcmp(values.data(), others.data(), values.size() * sizeof(values[0])) == 0;
            else if constexpr (std::is_same_v<typename Vector::value_type, Message>)
                return std::equal(values.begin(), values.end(), others.begin(), [](auto& a, auto& b) { return equal(a, b); });
            else
                return values == others;
        },
        elements_);
}

size_t PBMutableArray::hash() const { return count() + uint32_t(valueType()) * 100000u; }

std::string PBMutableArray::description() const {
    std::string text = format("<%@ %p> { ", isa(), static_cast<const void*>(this));
    for (uint64_t i = 0, n = count(); i < n; ++i) {
        const bool last = i + 1 == n;
        const auto value = valueAtIndex(i);
        if (valueType() == PBArrayValueTypeObject) {
            text += (i == 0 ? "\n\t" : "\t") + replaceAll(value.description(), "\n", "\n\t") + (last ? "\n" : ",\n");
            continue;
        }
        auto& number = *value.getIf<Number>();
        if (number.kind() == Number::Boolean)
            text += number.boolean() ? "YES" : "NO";
        else
            text += number.isInteger() ? number.description() : format("%f", number.real());
        if (!last) text += ", ";
    }
    return text + " }";
}

void PBMutableArray::checkElement(const Message& message) const {
    if (!message && copy_ == PBCopy::Common) throw NSException(NSException::invalidArgument, "Attempting to add nil to a PBArray");
}

void PBMutableArray::raiseMismatch(const Elements& expected) const {
    raiseMismatch(prefix() + "ArrayValueType" + valueTypeNames[PBMutableArray(expected).valueType()]);
}

void PBMutableArray::raiseMismatch(const std::string& expected) const {
    throw NSException(prefix() + "ArrayTypeMismatchException", format("array value type mismatch (expected '%s')", expected));
}

void PBMutableArray::raiseRange(uint64_t index) const {
    throw NSException(NSException::range, format("idx (%lu) beyond bounds (%lu)", index, count()));
}

}  // namespace dulm
