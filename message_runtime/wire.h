/*
 * Describes each numeric field type by a struct without state, which names the C++ type and knows
 * how to size, write and read it. withWire turns a type known only at run time into such a struct
 * and passes it to a generic function, which is compiled once for each case. Callers take the
 * struct's type from the argument, as with its Value, and call its static functions.
 */
#pragma once
#include "message_runtime/coded_input_stream.h"
#include "message_runtime/coded_output_stream.h"
#include "message_runtime/descriptor.h"

namespace dulm {

// How each kind of number travels. The code that walks over fields is written once and compiled for each of them.

template <class T, T (PBCodedInputStream::*Read)()>
struct PBFixedWire {
    using Value = T;
    // Not zero, which tells this way from the varints: n values take n * fixedSize bytes without a
    // look at them.
    static constexpr uint32_t fixedSize = sizeof(T);
    static constexpr uint32_t size(T) { return sizeof(T); }
    static void write(PBCodedOutputStream& out, T value) { out.writeFixed(value); }
    static T read(PBCodedInputStream& in) { return (in.*Read)(); }
};

// OnWire turns the value into the bits that are sent. Both size and write go through it, so they
// agree; Read has to undo it.
template <class T, T (PBCodedInputStream::*Read)(), uint64_t (*OnWire)(T)>
struct PBVarintWire {
    using Value = T;
    // Zero means that the size depends on the value.
    static constexpr uint32_t fixedSize = 0;
    static constexpr uint32_t size(T value) { return varintSize(OnWire(value)); }
    static void write(PBCodedOutputStream& out, T value) { out.writeVarint(OnWire(value)); }
    static T read(PBCodedInputStream& in) { return (in.*Read)(); }
};

template <class T>
constexpr uint64_t asItIs(T value) {
    return uint64_t(value);  // a negative number keeps its sign over all 64 bits and takes ten bytes
}
// The cast to 32 bits drops the spread sign: -1 becomes 0xFFFFFFFF, whose 32 bits fill five groups
// of seven.
constexpr uint64_t enumOnWire(int32_t value) { return uint32_t(value); }  // a negative one takes five
// Puts the sign into the lowest bit so that small negative numbers stay short: 0, -1, 1, -2 become
// 0, 1, 2, 3. For -2 it is 0xFFFFFFFC ^ 0xFFFFFFFF = 3. The shift to the left is done unsigned,
// and in 32 bits, before the result is widened.
constexpr uint64_t zigZag32(int32_t value) { return uint32_t(value) << 1 ^ uint32_t(value >> 31); }
// The lowest value gives 0 ^ all ones, the greatest number of 64 bits.
constexpr uint64_t zigZag64(int64_t value) { return uint64_t(value) << 1 ^ uint64_t(value >> 63); }

/// Calls `function` with the way of the type, which is one of numbers, bools or enums.
template <class F>
decltype(auto) withWire(PBType type, F&& function) {
    using In = PBCodedInputStream;
    // The result type is deduced from all cases together, so the function has to return the same
    // type for each of them.
    switch (type) {
        case PBTypeBool:
            return function(PBVarintWire<bool, &In::readBool, asItIs>());
        case PBTypeFixed32:
            return function(PBFixedWire<uint32_t, &In::readFixed32>());
        case PBTypeSFixed32:
            return function(PBFixedWire<int32_t, &In::readSFixed32>());
        case PBTypeFloat:
            return function(PBFixedWire<float, &In::readFloat>());
        case PBTypeFixed64:
            return function(PBFixedWire<uint64_t, &In::readFixed64>());
        case PBTypeSFixed64:
            return function(PBFixedWire<int64_t, &In::readSFixed64>());
        case PBTypeDouble:
            return function(PBFixedWire<double, &In::readDouble>());
        case PBTypeInt32:
            return function(PBVarintWire<int32_t, &In::readInt32, asItIs>());
        case PBTypeInt64:
            return function(PBVarintWire<int64_t, &In::readInt64, asItIs>());
        case PBTypeSInt32:
            return function(PBVarintWire<int32_t, &In::readSInt32, zigZag32>());
        case PBTypeSInt64:
            return function(PBVarintWire<int64_t, &In::readSInt64, zigZag64>());
        case PBTypeUInt32:
            return function(PBVarintWire<uint32_t, &In::readUInt32, asItIs>());
        case PBTypeUInt64:
            return function(PBVarintWire<uint64_t, &In::readUInt64, asItIs>());
        case PBTypeEnum:
            return function(PBVarintWire<int32_t, &In::readEnum, enumOnWire>());
        // Texts, data and messages end up here; callers sort them out first.
        default:
            fail("not a number's type");
    }
}

// Relies on the order of PBType: numbers and bools stand before PBTypeData, and enums, which
// don't, are named apart.
constexpr bool isNumber(PBType type) { return type < PBTypeData || type == PBTypeEnum; }

}  // namespace dulm
