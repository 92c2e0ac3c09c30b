#pragma once
#include <array>
#include <atomic>
#include <memory>
#include <span>
#include <string>
#include <variant>

#include "net/runtime/time.h"
#include "net/runtime/tracing/trace_memory.h"

namespace net {

/// A group of categories, and whether anybody wants its events. Its place in the log never changes.
struct TraceCategory {
    enum Enabled : uint8_t { kForRecording = 1, kForMonitoring = 2, kForCallback = 4, kForExport = 8 };

    std::string name;
    std::atomic<uint8_t> enabled = 0;

    bool IsTraced() const { return enabled.load(std::memory_order_relaxed) & (kForRecording | kForCallback | kForExport); }
};

/// What an event can carry besides numbers and texts.
class TraceArgumentValue {
public:
    virtual ~TraceArgumentValue() = default;
    virtual void AppendAsTraceFormat(std::string& output) const = 0;
    virtual void EstimateTraceMemoryOverhead(TraceEventMemoryOverhead& overhead) const = 0;
};

struct TraceArgument {
    struct CopiedText {
        const char* text;
    };
    /// A plain text is a literal: only its address is kept.
    using Content =
        std::variant<bool, uint64_t, int64_t, double, const void*, const char*, CopiedText, std::shared_ptr<const TraceArgumentValue>>;

    const char* name = nullptr;
    Content value = uint64_t(0);
};

/// Something that happened while tracing was on.
class TraceEvent {
public:
    enum Phase : char {
        kBegin = 'B',     // on the console only, like
        kEnd = 'E',       // this one: events keep one record for both, which is
        kComplete = 'X',  // closed later
        kFlowBegin = 's',
        kFlowEnd = 'f',
        kSample = 'P',
        kMetadata = 'M',
    };
    enum Flags : unsigned {
        kCopyStrings = 1,  // names and texts that don't live as long as the process
        kHasId = 2,
        kMangleId = 4,            // makes the id the process's own
        kExplicitTimestamp = 32,  // the event took place earlier
    };
    static constexpr size_t kMostArguments = 2;

    /// What is more than the most arguments is dropped.
    void Fill(uint32_t thread_id, TimeTicks timestamp, Phase phase, const TraceCategory& category, const char* name, uint64_t id,
              std::span<const TraceArgument> arguments, unsigned flags);
    void CloseDuration(TimeTicks now) { duration_ = now - timestamp_; }

    Phase phase() const { return phase_; }
    const char* name() const { return name_; }
    const TraceCategory* category() const { return category_; }
    uint64_t id() const { return id_; }
    uint32_t thread_id() const { return thread_id_; }
    TimeTicks timestamp() const { return timestamp_; }
    Duration duration() const { return duration_; }  // negative until it is closed
    const std::array<TraceArgument, kMostArguments>& arguments() const { return arguments_; }

    /// `name[category], {argument:value, argument:value}`
    void AppendConsoleText(std::string& output) const;
    static void AppendArgumentValue(const TraceArgument::Content& value, std::string& output);
    void EstimateTraceMemoryOverhead(TraceEventMemoryOverhead& overhead) const;

private:
    void CopyStrings(bool all);

    TimeTicks timestamp_;
    Duration duration_ = Duration::Microseconds(-1);
    uint64_t id_ = 0;
    std::array<TraceArgument, kMostArguments> arguments_;
    const TraceCategory* category_ = nullptr;
    const char* name_ = nullptr;
    std::shared_ptr<const std::string> copied_strings_;  // each ends in a zero; copies of the event share them
    uint32_t thread_id_ = 0;
    Phase phase_ = kBegin;
    unsigned flags_ = 0;
};

}  // namespace net
