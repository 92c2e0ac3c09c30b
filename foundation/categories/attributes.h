#pragma once
#include "platform/base/value.h"

namespace dulm {

// Reading and writing dictionaries whose values may be of another type than expected: a missing key reads as false or 0, and
// text converts.

bool hasAttribute(const Dictionary& dictionary, std::string_view key);
bool boolValueForKey(const Dictionary& dictionary, std::string_view key);
int64_t intValueForKey(const Dictionary& dictionary, std::string_view key);  // cut to 32 bits
uint64_t uintValueForKey(const Dictionary& dictionary, std::string_view key);
int64_t longlongValueForKey(const Dictionary& dictionary, std::string_view key);
float floatValueForKey(const Dictionary& dictionary, std::string_view key);
Value stringValueForKey(const Dictionary& dictionary, std::string_view key);  // whatever stands there

/// Null removes the key.
void setValueForKey(Dictionary& dictionary, const std::string& key, Value value);
/// Where both have a key, `other` wins.
Dictionary dictionaryByMergingWithDictionary(Dictionary dictionary, const Dictionary& other);

/// A dictionary that an object carries for others, made on first use.
Dictionary& extraAttributes(NSObject* object);
const Dictionary* readOnlyExtraAttributes(const NSObject* object);  // null when nobody has made one

}  // namespace dulm
