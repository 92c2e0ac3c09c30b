#include "platform/storage/property_list.h"

#include <plist/plist.h>

#include "platform/base/text.h"

namespace dulm {

static constexpr int64_t readCorrupt = 3840, writeInvalid = 3851;  // the system's codes
static constexpr int deepest = 512;

static NSError listError(int64_t code, const std::string& what) {
    return NSError("NSCocoaErrorDomain", code, {{NSError::localizedDescriptionKey, what}});
}

namespace {
struct FreeNode {
    void operator()(void* node) const { plist_free(node); }
};
using Node = std::unique_ptr<void, FreeNode>;

// The library's interface has neither a sign for whole numbers nor dates beyond 32 bits of seconds, but its binary form
// has both. So these go through a binary list that holds them alone: "bplist00", an array of one, then the value.
constexpr std::string_view arrayOfOne = "bplist00\xa1\x01";

/// The first byte of the value (its type) and its bytes.
std::string binaryForm(plist_t node) {
    const Node array(plist_new_array());
    plist_array_append_item(array.get(), plist_copy(node));
    char* bytes = nullptr;
    uint32_t size = 0;
    plist_to_bin(array.get(), &bytes, &size);
    std::string form = size > arrayOfOne.size() + 17 ? std::string(bytes + arrayOfOne.size(), 17) : std::string(17, '\0');
    plist_to_bin_free(bytes);
    return form;
}

std::string bigEndian(uint64_t number) {
    std::string bytes(8, '\0');
    for (int i = 7; i >= 0; --i, number >>= 8) bytes[size_t(i)] = char(number);
    return bytes;
}

uint64_t fromBigEndian(std::string_view bytes) {
    uint64_t number = 0;
    for (char byte : bytes.substr(0, 8)) number = number << 8 | uint8_t(byte);
    return number;
}

plist_t fromBinaryForm(const std::string& form) {
    const size_t table = arrayOfOne.size() + form.size();
    std::string list = std::string(arrayOfOne) + form + '\x08' + char(arrayOfOne.size()) + std::string(6, '\0') + "\x01\x01";
    list += bigEndian(2) + bigEndian(0) + bigEndian(table);
    plist_t array = nullptr;
    plist_from_bin(list.data(), uint32_t(list.size()), &array);
    const Node owner(array);
    return plist_copy(plist_array_get_item(array, 0));
}

Value toValue(plist_t node, int depth) {
    if (depth > deepest) throw std::invalid_argument("nested too deeply");
    switch (plist_get_node_type(node)) {
        case PLIST_BOOLEAN:
            return plist_bool_val_is_true(node) != 0;
        case PLIST_UINT: {
            uint64_t number = 0;
            plist_get_uint_val(node, &number);
            const bool unsignedOnly = number > uint64_t(INT64_MAX) && binaryForm(node)[0] == '\x14';
            return unsignedOnly ? Value(number) : Value(int64_t(number));
        }
        case PLIST_REAL: {
            double number = 0;
            plist_get_real_val(node, &number);
            return number;
        }
        case PLIST_DATE:
            return Date(std::bit_cast<double>(fromBigEndian(binaryForm(node).substr(1))));
        case PLIST_STRING: {
            uint64_t size = 0;
            const char* text = plist_get_string_ptr(node, &size);
            return std::string(text ? text : "", size);
        }
        case PLIST_DATA: {
            uint64_t size = 0;
            const char* bytes = plist_get_data_ptr(node, &size);
            return Data(bytes ? bytes : "", size);
        }
        case PLIST_ARRAY: {
            Array all;
            plist_array_iter next = nullptr;
            plist_array_new_iter(node, &next);
            for (plist_t item = nullptr; plist_array_next_item(node, next, &item), item;) all.push_back(toValue(item, depth + 1));
            std::free(next);
            return all;
        }
        case PLIST_DICT: {
            Dictionary all;
            plist_dict_iter next = nullptr;
            plist_dict_new_iter(node, &next);
            char* key = nullptr;
            for (plist_t item = nullptr; plist_dict_next_item(node, next, &key, &item), item;) {
                all.insert_or_assign(key, toValue(item, depth + 1));
                std::free(key);
            }
            std::free(next);
            return all;
        }
        default:
            throw std::invalid_argument("a type that has no meaning here");
    }
}
}  // namespace

Result<Value> valueFromPropertyList(const Data& data) {
    plist_t list = nullptr;
    if (data.size() <= UINT32_MAX) plist_from_memory(reinterpret_cast<const char*>(data.bytes()), uint32_t(data.size()), &list);
    if (!list) return listError(readCorrupt, "The data isn’t a property list");
    const Node owner(list);
    try {
        return toValue(list, 1);
    } catch (const std::invalid_argument& exception) {
        return listError(readCorrupt, std::string("The property list can’t be read: ") + exception.what());
    }
}

static const char* checkedText(const std::string& text) {
    if (text.find('\0') != std::string::npos || !isValidUtf8(text))
        throw std::invalid_argument("a text with a zero byte or that isn’t UTF-8");
    return text.c_str();
}

static Node toNode(const Value& value, int depth) {
    if (depth > deepest) throw std::invalid_argument("nested too deeply");
    if (auto* text = value.getIf<std::string>()) return Node(plist_new_string(checkedText(*text)));
    if (auto* data = value.getIf<Data>()) return Node(plist_new_data(data->view().data(), data->size()));
    if (auto* date = value.getIf<Date>())
        return Node(fromBinaryForm('\x33' + bigEndian(std::bit_cast<uint64_t>(date->sinceReferenceDate()))));
    if (auto* number = value.getIf<Number>()) {
        if (number->kind() == Number::Boolean) return Node(plist_new_bool(number->boolean()));
        if (!number->isInteger()) return Node(plist_new_real(number->real()));
        const bool unsignedOnly = number->kind() == Number::Unsigned && number->uint64() > uint64_t(INT64_MAX);
        return Node(unsignedOnly ? fromBinaryForm('\x14' + bigEndian(0) + bigEndian(number->uint64())) : plist_new_uint(number->uint64()));
    }
    if (auto* array = value.getIf<Array>()) {
        Node all(plist_new_array());
        for (auto& one : *array) plist_array_append_item(all.get(), toNode(one, depth + 1).release());
        return all;
    }
    if (auto* dictionary = value.getIf<Dictionary>()) {
        Node all(plist_new_dict());
        for (auto& [key, one] : *dictionary) plist_dict_set_item(all.get(), checkedText(key), toNode(one, depth + 1).release());
        return all;
    }
    throw std::invalid_argument(value.isNull() ? "a null" : "an object");
}

Result<Data> propertyListFromValue(const Value& value, PropertyListFormat format) {
    try {
        const Node list = toNode(value, 1);
        char* bytes = nullptr;
        uint32_t size = 0;
        (format == PropertyListFormat::Xml ? plist_to_xml : plist_to_bin)(list.get(), &bytes, &size);
        if (!bytes) return listError(writeInvalid, "The property list can’t be written");
        const Data data(bytes, size);
        plist_to_xml_free(bytes);
        return data;
    } catch (const std::invalid_argument& exception) {
        return listError(writeInvalid, std::string("Not for a property list: ") + exception.what());
    }
}

}  // namespace dulm
