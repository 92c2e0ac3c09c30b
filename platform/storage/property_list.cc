#include "platform/storage/property_list.h"

#include <plist/plist.h>

#include "platform/base/text.h"
#include "platform/storage/cocoa_error.h"
#include "platform/storage/file_manager.h"

namespace dulm {

static constexpr int64_t readCorrupt = 3840, writeInvalid = 3851;  // the system's codes
static constexpr int deepest = 512;
static constexpr uint64_t mostMemory = 256 << 20;  // for what one list holds

/// Neither side of the library bears other texts.
static const std::string& checked(const std::string& text) {
    if (text.find('\0') != std::string::npos || !isValidUtf8(text))
        throw std::invalid_argument("a text with a zero byte or that isn’t UTF-8");
    return text;
}

static Date checked(Date date) {
    constexpr Date year10000(252423993600);
    if (!(date >= Date::distantPast() && date < year10000)) throw std::invalid_argument("a date that no calendar has");
    return date;
}

namespace {
struct FreeNode {
    void operator()(void* node) const { plist_free(node); }
};
using Node = std::unique_ptr<void, FreeNode>;
struct FreePlain {
    void operator()(void* memory) const { std::free(memory); }
};
using Plain = std::unique_ptr<void, FreePlain>;  // the library's iterators and texts, whose own functions for it depend on its version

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
    const Plain owner(bytes);
    return size > arrayOfOne.size() + 17 ? std::string(bytes + arrayOfOne.size(), 17) : std::string(17, '\0');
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

/// Calls `visit` with the key and the node of each member.
template <class F>
void eachMember(plist_t dictionary, F visit) {
    plist_dict_iter next = nullptr;
    plist_dict_new_iter(dictionary, &next);
    const Plain owner(next);
    char* key = nullptr;
    for (plist_t item = nullptr; plist_dict_next_item(dictionary, next, &key, &item), item;) {
        const Plain keyOwner(key);
        visit(std::string(key), item);
    }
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
            return checked(Date(std::bit_cast<double>(fromBigEndian(binaryForm(node).substr(1)))));
        case PLIST_STRING: {
            uint64_t size = 0;
            const char* text = plist_get_string_ptr(node, &size);
            return checked(std::string(text ? text : "", size));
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
            const Plain owner(next);
            for (plist_t item = nullptr; plist_array_next_item(node, next, &item), item;) all.push_back(toValue(item, depth + 1));
            return all;
        }
        case PLIST_DICT: {
            Dictionary all;
            eachMember(node, [&](const std::string& key, plist_t item) { all.insert_or_assign(checked(key), toValue(item, depth + 1)); });
            return all;
        }
        default:
            throw std::invalid_argument("a type that has no meaning here");
    }
}
}  // namespace

/// A binary list may name one container in many places, or hide thousands of levels in a few bytes: the library would
/// copy and descend until memory or the stack ends. This walks it as the library will, and says whether that goes well.
static bool isTame(std::string_view list) {
    constexpr size_t trailerSize = 32, nodeSize = 100;
    if (list.size() < trailerSize) return false;
    const std::string_view trailer = list.substr(list.size() - trailerSize);
    const size_t offsetSize = uint8_t(trailer[6]), referenceSize = uint8_t(trailer[7]);
    const uint64_t objects = fromBigEndian(trailer.substr(8)), root = fromBigEndian(trailer.substr(16)),
                   table = fromBigEndian(trailer.substr(24));
    auto number = [&](uint64_t at, size_t size) {
        return size <= 8 && at < list.size() && size <= list.size() - at ? fromBigEndian(list.substr(at, size)) : UINT64_MAX;
    };
    std::vector<std::pair<uint64_t, int>> open{{root, 1}};  // objects and their depth
    uint64_t memory = 0;
    while (!open.empty()) {
        const auto [object, depth] = open.back();
        open.pop_back();
        uint64_t at = object < objects ? number(table + object * offsetSize, offsetSize) : UINT64_MAX;
        if (depth > deepest || at >= list.size()) return false;
        const int kind = uint8_t(list[at]) >> 4;
        uint64_t length = uint8_t(list[at++]) & 15;
        if (kind >= 4 && length == 15) {  // a whole number follows
            const size_t size = size_t(1) << (number(at, 1) & 3);
            length = number(at + 1, size);
            at += 1 + size;
        }
        if (at > list.size() || length > list.size()) return false;
        const uint64_t references = kind == 0xA || kind == 0xC ? length : kind == 0xD ? 2 * length : 0;
        memory += nodeSize + 2 * length;
        if (memory + nodeSize * (open.size() + references) > mostMemory) return false;
        const std::string_view content = list.substr(at, kind == 6 ? 2 * length : length);
        if (kind == 5 && content.find('\0') != std::string_view::npos) return false;  // as a key it would end the program
        for (size_t i = 0; kind == 6 && i + 1 < content.size(); i += 2)
            if (content[i] == 0 && content[i + 1] == 0) return false;
        for (uint64_t i = 0; i < references; ++i) open.emplace_back(number(at + i * referenceSize, referenceSize), depth + 1);
    }
    return true;
}

/// The same for the other form: the library frees a tree by descending into it, also one that it gives up half way. It ends a tag elsewhere
/// than this does where a quote is open or a document type holds declarations, which could hide levels; neither is in any settings list.
static bool isTameText(std::string_view list) {
    if (list.find('\0') != std::string_view::npos) return false;  // a torn file may end in zeros
    struct Markup {
        std::string_view begin, end;
        bool holdsText;
    };
    constexpr Markup kinds[] = {{"<!--", "-->", true}, {"<![CDATA[", "]]>", true}, {"<?", "?>", false}, {"<", ">", false}};
    int depth = 0;
    for (size_t at = list.find('<'); at != std::string_view::npos; at = list.find('<', at)) {
        const Markup& kind =
            *std::find_if(std::begin(kinds), std::end(kinds), [&](auto& one) { return list.substr(at).starts_with(one.begin); });
        const size_t end = list.find(kind.end, at + (kind.holdsText ? kind.begin.size() : 1));
        if (end == std::string_view::npos) return true;
        const std::string_view inside = list.substr(at + 1, end - at - 1);
        if (!kind.holdsText && (std::count(inside.begin(), inside.end(), '"') % 2 || inside.find('[') != std::string_view::npos))
            return false;
        const bool isTag = kind.begin == "<" && !inside.starts_with('!');
        if (isTag && !inside.ends_with('/')) depth += inside.starts_with('/') ? -1 : 1;
        if (depth > deepest + 2) return false;  // with the list's own tag, and a text's
        at = end + kind.end.size();
    }
    return true;
}

Result<Value> valueFromPropertyList(const Data& data) {
    plist_t list = nullptr;
    const std::string_view bytes = data.view();
    const bool binary = bytes.starts_with("bplist");
    const bool whole = binary ? isTame(bytes) : isTameText(bytes);
    if (whole && bytes.size() <= UINT32_MAX) (binary ? plist_from_bin : plist_from_xml)(bytes.data(), uint32_t(bytes.size()), &list);
    if (!list) return cocoaError(readCorrupt, "The data isn’t a property list");
    const Node owner(list);
    try {
        return toValue(list, 1);
    } catch (const std::invalid_argument& exception) {
        return cocoaError(readCorrupt, std::string("The property list can’t be read: ") + exception.what());
    }
}

Result<Dictionary> dictionaryFromPropertyList(const Data& data) {
    auto list = valueFromPropertyList(data);
    if (!list) return list.error();
    if (auto* dictionary = list->getIf<Dictionary>()) return std::move(*dictionary);
    return cocoaError(readCorrupt, "The property list isn’t a dictionary");
}

std::optional<Dictionary> dictionaryFromFile(const std::string& path) {
    auto data = NSFileManager::defaultManager().read(path);
    auto dictionary = data ? dictionaryFromPropertyList(*data) : Result<Dictionary>(data.error());
    if (!dictionary) return std::nullopt;
    return std::move(*dictionary);
}

static Node toNode(const Value& value, int depth) {
    if (depth > deepest) throw std::invalid_argument("nested too deeply");
    if (auto* text = value.getIf<std::string>()) return Node(plist_new_string(checked(*text).c_str()));
    if (auto* data = value.getIf<Data>()) return Node(plist_new_data(data->view().data(), data->size()));
    if (auto* date = value.getIf<Date>())
        return Node(fromBinaryForm('\x33' + bigEndian(std::bit_cast<uint64_t>(checked(*date).sinceReferenceDate()))));
    if (auto* number = value.getIf<Number>()) {
        if (number->kind() == Number::Boolean) return Node(plist_new_bool(number->boolean()));
        if (!number->isInteger()) return Node(plist_new_real(number->real()));
        const uint64_t bits = number->uint64();
        if (bits <= uint64_t(INT64_MAX)) return Node(plist_new_uint(bits));
        return Node(fromBinaryForm((number->kind() == Number::Unsigned ? '\x14' + bigEndian(0) : "\x13") + bigEndian(bits)));
    }
    if (auto* array = value.getIf<Array>()) {
        Node all(plist_new_array());
        for (auto& one : *array) plist_array_append_item(all.get(), toNode(one, depth + 1).release());
        return all;
    }
    if (auto* dictionary = value.getIf<Dictionary>()) {
        Node all(plist_new_dict());
        for (auto& [key, one] : *dictionary) {
            const char* name = checked(key).c_str();  // before there is a node that nobody owns
            plist_dict_set_item(all.get(), name, toNode(one, depth + 1).release());
        }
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
        if (!bytes) return cocoaError(writeInvalid, "The property list can’t be written");
        const Plain owner(bytes);
        return Data(bytes, size);
    } catch (const std::invalid_argument& exception) {
        return cocoaError(writeInvalid, std::string("Not for a property list: ") + exception.what());
    }
}

}  // namespace dulm
