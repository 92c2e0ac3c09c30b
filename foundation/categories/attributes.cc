/*
 * Reads and writes dictionaries leniently, and hangs a spare dictionary on objects. Each read goes
 * through `valueOf`, which answers a null value for a missing key, so the conversions of Value
 * decide what absence looks like and a key stored with null counts as absent. One static key leads
 * both accessors of the extra attributes to the same attachment.
 */
#include "foundation/categories/attributes.h"

#include "foundation/categories/collections.h"

namespace dulm {

static const Value& valueOf(const Dictionary& dictionary, std::string_view key) {
    // Static, so that the reference stays good after the return; one to a found value lasts only
    // while its entry does.
    static const Value none;
    auto found = dictionary.find(key);
    return found == dictionary.end() ? none : found->second;
}

bool hasAttribute(const Dictionary& dictionary, std::string_view key) { return !valueOf(dictionary, key).isNull(); }
bool boolValueForKey(const Dictionary& dictionary, std::string_view key) { return valueOf(dictionary, key).boolean(); }
int64_t intValueForKey(const Dictionary& dictionary, std::string_view key) { return int32_t(valueOf(dictionary, key).int64()); }
int64_t longlongValueForKey(const Dictionary& dictionary, std::string_view key) { return valueOf(dictionary, key).int64(); }
float floatValueForKey(const Dictionary& dictionary, std::string_view key) { return float(valueOf(dictionary, key).real()); }
Value stringValueForKey(const Dictionary& dictionary, std::string_view key) { return valueOf(dictionary, key); }

uint64_t uintValueForKey(const Dictionary& dictionary, std::string_view key) {
    const Value& value = valueOf(dictionary, key);
    // A number is read as unsigned at once, so one above the signed 64-bit maximum needn't pass
    // through int64.
    auto* number = value.getIf<Number>();
    return number ? number->uint64() : uint64_t(value.int64());
}

void setValueForKey(Dictionary& dictionary, const std::string& key, Value value) {
    if (value.isNull())
        dictionary.erase(key);
    else
        dictionary[key] = std::move(value);
}

Dictionary dictionaryByMergingWithDictionary(Dictionary dictionary, const Dictionary& other) {
    return dictionaryByAddingEntriesFromDictionary(std::move(dictionary), other);
}

// Its address is the key, not its value, so both functions below must use this one object.
static const char attributesKey = 0;

Dictionary& extraAttributes(NSObject* object) {
    return *std::static_pointer_cast<Dictionary>(object->attachment(&attributesKey, [] { return std::make_shared<Dictionary>(); }));
}

const Dictionary* readOnlyExtraAttributes(const NSObject* object) {
    return std::static_pointer_cast<Dictionary>(object->attachment(&attributesKey)).get();
}

}  // namespace dulm
