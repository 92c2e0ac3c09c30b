#pragma once
#include <string>
#include <string_view>
#include <vector>

namespace net {

enum class TraceRecordMode { kUntilFull, kContinuously, kAsMuchAsPossible, kToConsole };

/// What a trace is to record: which categories, and what becomes of the events. Categories are chosen by a text of patterns between commas:
///
///     net*                          only these
///     -ipc                          all but these; counts as long as no pattern without a minus is given
///     disabled-by-default-memory    these too, which are off unless named
///     DELAY(name;0.016;static)      sets a synthetic delay
class TraceSettings {
public:
    TraceSettings() : excluded_{"*Debug", "*Test"} {}
    static TraceSettings FromFilterAndMode(std::string_view filter, TraceRecordMode mode);
    /// The options are words between commas: a record mode such as "record-continuously", "enable-sampling", "enable-argument-filter".
    void InitFromStrings(std::string_view filter, std::string_view options);

    /// A group is a list of categories between commas.
    bool IsCategoryGroupEnabled(std::string_view group) const;
    void Merge(const TraceSettings& other);  // its categories, not its options; the broader choice wins
    void Clear();

    TraceRecordMode record_mode() const { return record_mode_; }
    bool enables_sampling() const { return enables_sampling_; }
    bool enables_systrace() const { return enables_systrace_; }
    bool enables_argument_filter() const { return enables_argument_filter_; }
    const std::vector<std::string>& synthetic_delays() const { return synthetic_delays_; }  // "name;option;option"

private:
    bool IsCategoryEnabled(std::string_view category) const;
    void AddToFilter(std::string_view entry);

    TraceRecordMode record_mode_ = TraceRecordMode::kUntilFull;
    bool enables_sampling_ = false, enables_systrace_ = false, enables_argument_filter_ = false;
    std::vector<std::string> included_, disabled_by_default_, excluded_, synthetic_delays_;  // patterns
};

}  // namespace net
