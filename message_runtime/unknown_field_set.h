#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "message_runtime/coded_input_stream.h"
#include "message_runtime/coded_output_stream.h"

namespace dulm {

struct PBField;

/// What a message read and didn't know: fields of other numbers or wire types, and numbers that are no value of their enum.
/// Kept to be written back. A value: copies share nothing.
class PBUnknownFieldSet {
public:
    using Fields = std::map<int32_t, PBField>;

    PBUnknownFieldSet();
    explicit PBUnknownFieldSet(Fields fields);
    PBUnknownFieldSet(const PBUnknownFieldSet&);
    PBUnknownFieldSet(PBUnknownFieldSet&&) noexcept;
    PBUnknownFieldSet& operator=(PBUnknownFieldSet);
    ~PBUnknownFieldSet();

    bool hasField(int32_t number) const { return getField(number); }
    const PBField* getField(int32_t number) const;
    uint64_t countOfFields() const;
    std::vector<const PBField*> sortedFields() const;  // by ascending number

    // Number 0 raises.
    void addField(PBField field);  // in place of one of the same number
    void mergeField(const PBField& field);
    void mergeUnknownFields(const PBUnknownFieldSet& other);
    void mergeVarintField(int32_t number, int32_t value);
    void mergeMessageSetMessage(int32_t typeId, Data data);

    void mergeFromData(const Data& data);
    void mergeFromCodedInputStream(PBCodedInputStream& in);
    /// Reads the field whose tag was just read; false when that was no field.
    bool mergeFieldFrom(uint32_t tag, PBCodedInputStream& in);
    static bool isFieldTag(uint32_t tag) { return (tag & 7) != 4; }

    uint64_t serializedSize() const;
    void writeToCodedOutputStream(PBCodedOutputStream& out) const;
    Data data() const;
    uint64_t serializedSizeAsMessageSet() const;
    void writeAsMessageSetTo(PBCodedOutputStream& out) const;

    std::string description() const;
    size_t hash() const;
    /// A set that never held anything differs from one made of no fields.
    friend bool operator==(const PBUnknownFieldSet& a, const PBUnknownFieldSet& b);

private:
    PBField& fieldOf(int32_t number);
    std::unique_ptr<Fields> fields_;
};

/// The values of one unknown field, by the way in which they came. Each list keeps its order; between the lists there is none.
struct PBField {
    int32_t number = 0;
    std::vector<uint64_t> varintList;
    std::vector<uint32_t> fixed32List;
    std::vector<uint64_t> fixed64List;
    std::vector<Data> lengthDelimitedList;
    std::vector<PBUnknownFieldSet> groupList;

    void mergeFromField(const PBField& other);
    uint64_t serializedSize() const;
    void writeToOutput(PBCodedOutputStream& out) const;
    uint64_t serializedSizeAsMessageSetExtension() const;
    void writeAsMessageSetExtensionToOutput(PBCodedOutputStream& out) const;
    std::string description() const;
    size_t hash() const;
    /// By the values alone.
    friend bool operator==(const PBField& a, const PBField& b);
};

/// An item of a message set: its type and its payload, as `size` bytes that `write` writes.
uint64_t messageSetItemSize(uint32_t typeId, uint64_t size);
template <class W>
void writeMessageSetItem(PBCodedOutputStream& out, uint32_t typeId, uint64_t size, W&& write) {
    out.writeTag(1, 3);
    out.writeTag(2, 0);
    out.writeVarint(typeId);
    out.writeTag(3, 2);
    out.writeVarint(size);
    write();
    out.writeTag(1, 4);
}

}  // namespace dulm
