#pragma once
#include "feedback/crash/fixed_string_table.h"
#include "platform/base/value.h"

namespace dulm::quemba_shunwick {

// The file that describes a minidump, and makes it a report that waits. Its records are "key\n<length in bytes>\n<value>\n".

inline constexpr const char* reportConfigPrefix = "Config-";

/// Writes one such file, without the heap.
class ReportConfigWriter {
public:
    struct Moment {  // in seconds
        int64_t since1970, upSeconds;
    };
    /// False when the file is missing or incomplete.
    bool writeFile(const char* directory, const char* minidumpId, const FixedStringTable& table, Moment moment);

private:
    bool writeRecords(const char* directory, const char* minidumpId, const FixedStringTable& table, Moment moment);
    bool writeRecord(std::string_view key, std::string_view value);
    bool writeRecord(std::string_view key, uint64_t number);

    int file_ = -1;
    std::array<char, 1024> path_{};
};

/// Values are texts, or bytes where they aren't UTF-8. What is cut off is left out; a key or a length that isn't ASCII raises.
Dictionary reportConfigFromBytes(std::string_view bytes);

}  // namespace dulm::quemba_shunwick
