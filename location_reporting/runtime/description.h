#pragma once
#include "platform/base/format.h"
#include "platform/location/location.h"
#include "platform/location/motion.h"

namespace dulm {

// How the location library shows things in its log: over several lines, and nested by tabs, so that a dictionary of arrays of locations
// prints as one tree. For any thread.

std::string ulrEntabbedString(std::string text);  // every line but the first one tab deeper
inline const char* ulrYesOrNo(bool flag) { return flag ? "YES" : "NO"; }

/// Also of dates ("2015-06-03 12:00:00.000", in the phone's time zone), fixes, arrays, dictionaries and any object.
std::string ulrDescription(const Value& value);
std::string ulrDescription(const CMMotionActivity& activity);
std::string ulrSetDescription(const Array& members);

template <class T>
std::string ulrDescription(const std::vector<T>& elements) {
    return ulrDescription(Value(Array(elements.begin(), elements.end())));
}

template <class T>
std::string ulrEntabbedDescription(const T& thing) {
    return ulrEntabbedString(ulrDescription(thing));
}

/// With what is archived in its values in place of the bytes.
std::string ulrKeychainMetadataDescription(Dictionary metadata);
/// The keychain's constants are spelled like their names, so an entry is readable as it is.
inline std::string ulrKeychainEntryDescription(const Dictionary& entry) { return ulrDescription(entry); }

inline std::string ulrEntabbedKeychainMetadataDescription(const Dictionary& metadata) {
    return ulrEntabbedString(ulrKeychainMetadataDescription(metadata));
}
inline std::string ulrEntabbedKeychainEntryDescription(const Dictionary& entry) {
    return ulrEntabbedString(ulrKeychainEntryDescription(entry));
}

}  // namespace dulm
