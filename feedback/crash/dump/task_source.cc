/*
 * Each round of the loop skips to the next digit and parses one run, so "17.4" gives 17, 4 and 0:
 * once the text is used up, the remaining numbers keep their zero.
 */
#include "feedback/crash/dump/task_source.h"

#include <algorithm>
#include <charconv>

namespace dulm::quemba_shunwick {

SystemVersion SystemVersion::from(std::string_view version, std::string_view build) {
    SystemVersion system;
    // The last byte stays out of the copy, so the zeroed array still ends in NUL.
    build.copy(system.build.data(), system.build.size() - 1);
    const char* at = version.data();
    const char* end = at + version.size();
    for (uint32_t& number : system.numbers) {
        at = std::find_if(at, end, [](char character) { return character >= '0' && character <= '9'; });
        at = std::from_chars(at, end, number).ptr;
    }
    return system;
}

}  // namespace dulm::quemba_shunwick
