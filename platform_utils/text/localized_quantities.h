#pragma once
#include <cstdint>
#include <string>

namespace dulm {

// Texts that hold a number have several forms: a table has "MUTED_APPS.one" and "MUTED_APPS.other", or "PLACE.twoOrd", as far as the
// language needs them. These give the form for a number in the language of the user's locale, else the ".other" or ".otherOrd" form, else
// the key; the caller formats the number into it. Table and folder are those of `localizedStringForKey`. Any thread may ask.

/// A ".zero" form counts for 0 in every language.
std::string localizedQuantityStringForKey(const std::string& key, uint64_t quantity, const std::string& table = "Localizable",
                                          const std::string& folder = "");
std::string vrn_localizedOrdinalStringForKey(const std::string& key, uint64_t ordinal, const std::string& table = "Localizable",
                                             const std::string& folder = "");

}  // namespace dulm
