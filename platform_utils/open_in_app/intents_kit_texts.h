/*
 * Looks up the kit's texts in its own table and bundle, passing the English wording along.
 */
#pragma once
#include "platform/text/strings_table.h"

namespace dulm {

inline std::string intentsKitText(std::string_view key, std::string_view english) {
    return localizedStringForKey(key, english, "IntentsKit", "IntentsKitResources.bundle");
}

}  // namespace dulm
