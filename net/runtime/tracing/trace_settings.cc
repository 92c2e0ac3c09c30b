/*
 * Turns a filter text into four lists of patterns and decides by them whether a category group is
 * traced. InitFromStrings splits the filter, and AddToFilter puts each entry by its form into one
 * list: delay, excluded, off by default, or included. For a group, excluded patterns are consulted
 * only while the included list is empty. Merge joins the lists of two settings under the same
 * reading of an empty included list.
 */
#include "net/runtime/tracing/trace_settings.h"

#include <algorithm>
#include <utility>

#include "net/runtime/strings.h"

namespace net {

constexpr std::string_view kDisabledByDefaultPrefix = "disabled-by-default-";
constexpr std::string_view kDelayPrefix = "DELAY(";
constexpr std::pair<std::string_view, TraceRecordMode> kRecordModeWords[] = {
    {"record-until-full", TraceRecordMode::kUntilFull},
    {"record-continuously", TraceRecordMode::kContinuously},
    {"record-as-much-as-possible", TraceRecordMode::kAsMuchAsPossible},
    {"trace-to-console", TraceRecordMode::kToConsole},
};

static bool MatchesAny(std::string_view category, const std::vector<std::string>& patterns) {
    return std::any_of(patterns.begin(), patterns.end(),
                       [&](const std::string& pattern) { return MatchWildcardPattern(category, pattern); });
}

TraceSettings TraceSettings::FromFilterAndMode(std::string_view filter, TraceRecordMode mode) {
    TraceSettings settings;
    settings.Clear();
    settings.InitFromStrings(filter, {});
    settings.record_mode_ = mode;
    return settings;
}

// Adds to the patterns already there but sets every option anew. An object fresh from its
// constructor therefore keeps its two excluded patterns, while FromFilterAndMode clears them
// first. Of several record modes the last one wins, and unknown words are passed over.
void TraceSettings::InitFromStrings(std::string_view filter, std::string_view options) {
    for (const auto entry : SplitTextAtAnyDelimiter(filter, ",", SplitWhitespace::kTrim, SplitResult::kNonEmpty)) AddToFilter(entry);
    record_mode_ = TraceRecordMode::kUntilFull;
    enables_sampling_ = enables_systrace_ = enables_argument_filter_ = false;
    for (const auto word : SplitTextAtAnyDelimiter(options, ",")) {
        for (const auto& [name, mode] : kRecordModeWords)
            if (word == name) record_mode_ = mode;
        if (word == "enable-sampling") enables_sampling_ = true;
        if (word == "enable-systrace") enables_systrace_ = true;
        if (word == "enable-argument-filter") enables_argument_filter_ = true;
    }
}

void TraceSettings::AddToFilter(std::string_view entry) {
    // front() and back() need a text that isn't empty, which the splitting with kNonEmpty
    // provides.
    if (StartsWithText(entry, kDelayPrefix) && entry.back() == ')') {
        const std::string_view delay = entry.substr(kDelayPrefix.size(), entry.size() - kDelayPrefix.size() - 1);
        // "DELAY(a;0.016)" leaves "a;0.016" here. Without a name, or with nothing after the
        // semicolon, the entry is dropped and doesn't become an included pattern.
        const size_t end_of_name = delay.find(';');
        if (end_of_name != std::string_view::npos && end_of_name > 0 && end_of_name + 1 < delay.size())
            synthetic_delays_.emplace_back(delay);
    } else if (entry.front() == '-') {
        excluded_.emplace_back(entry.substr(1));
    } else if (StartsWithText(entry, kDisabledByDefaultPrefix)) {
        disabled_by_default_.emplace_back(entry);
    } else {
        included_.emplace_back(entry);
    }
}

bool TraceSettings::IsCategoryEnabled(std::string_view category) const {
    if (MatchesAny(category, disabled_by_default_)) return true;
    // The prefix test keeps a broad pattern such as "*" from turning on categories that must be
    // named.
    return !StartsWithText(category, kDisabledByDefaultPrefix) && MatchesAny(category, included_);
}

bool TraceSettings::IsCategoryGroupEnabled(std::string_view group) const {
    const auto categories = SplitTextAtAnyDelimiter(group, ",", SplitWhitespace::kKeep, SplitResult::kNonEmpty);
    const auto any = [&](auto test) { return std::any_of(categories.begin(), categories.end(), test); };
    if (any([&](std::string_view category) { return IsCategoryEnabled(category); })) return true;
    if (!included_.empty()) return false;
    const bool has_one_that_is_on_by_default =
        any([](std::string_view category) { return !StartsWithText(category, kDisabledByDefaultPrefix); });
    const bool has_one_left = any([&](std::string_view category) { return !MatchesAny(category, excluded_); });
    return has_one_that_is_on_by_default && has_one_left;
}

void TraceSettings::Merge(const TraceSettings& other) {
    const auto append = [](std::vector<std::string>& to, const std::vector<std::string>& from) {
        to.insert(to.end(), from.begin(), from.end());
    };
    // An empty list lets through whatever isn't excluded, so one empty side makes the result
    // empty; appending would narrow it to the other side's patterns.
    if (!included_.empty() && !other.included_.empty())
        append(included_, other.included_);
    else
        included_.clear();
    append(disabled_by_default_, other.disabled_by_default_);
    append(excluded_, other.excluded_);
    append(synthetic_delays_, other.synthetic_delays_);
}

void TraceSettings::Clear() {
    *this = TraceSettings();
    // The assignment brings back the constructor's "*Debug" and "*Test", which have to go as well.
    excluded_.clear();
}

}  // namespace net
