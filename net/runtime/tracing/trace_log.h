#pragma once
#include <atomic>
#include <initializer_list>
#include <mutex>

#include "net/runtime/tracing/memory_dump.h"
#include "net/runtime/tracing/trace_buffer.h"
#include "net/runtime/tracing/trace_settings.h"

namespace net {

/// What a sampling thread finds a thread doing: set on the way in, put back on the way out.
struct SamplingState {
    const char* category_group;
    const char* name;
};

/// Records what the process's threads do, when somebody wants to know. In this program that is whoever starts it with the switch
/// "trace-to-console", perhaps with categories (see TraceSettings): each event is then a line among the developers' ones, too.
///
///     const TraceCategory& category = TraceLog::GetInstance().GetCategoryEnabledFlag("toplevel");  // once; then, each time:
///     ScopedTrace trace(category, "Painting");                                                     // costs the test of a byte
///
/// For any thread. A thread with a message loop writes into a chunk of its own, without a lock.
class TraceLog : public dulm::NSObject, public DumpProvider {
public:
    enum Mode { kDisabled, kRecording, kMonitoring };
    using Arguments = std::initializer_list<TraceArgument>;
    using EventCallback = void (*)(TimeTicks time, TraceEvent::Phase phase, const TraceCategory& category, const char* name, uint64_t id);

    static TraceLog& GetInstance() { return dulm::shared<TraceLog>(); }
    TraceLog();
    ~TraceLog() override;

    /// After a hundred groups, all further ones share one.
    const TraceCategory& GetCategoryEnabledFlag(std::string_view category_group);

    /// Of a complete event, the handle closes it. What tracing itself does leaves no event.
    TraceEventHandle AddTraceEvent(TraceEvent::Phase phase, const TraceCategory& category, const char* name, uint64_t id,
                                   uint32_t thread_id, TimeTicks timestamp, Arguments arguments = {}, unsigned flags = 0);
    void UpdateDuration(const TraceCategory& category, const char* name, const TraceEventHandle& handle);

    /// While it is on, this adds to what is recorded; how it is recorded stays. It ends by itself when a buffer is full that keeps the
    /// first events.
    void Enable(const TraceSettings& settings, Mode mode);
    Mode mode() const;
    void AddEnabledObserver(EnabledStateObserver* observer);
    void RemoveEnabledObserver(EnabledStateObserver* observer);
    void SetEventCallback(const TraceSettings& settings, EventCallback callback);  // null: none

    uint64_t MangleId(uint64_t id) const { return id ^ process_id_hash_; }  // so that no other process has it
    void EnsureThreadBuffer();                                              // of a thread with a message loop
    std::atomic<const SamplingState*>& sampling_state(size_t bucket) { return sampling_states_[bucket]; }  // of three
    bool WriteMemoryDump(ProcessDump& dump) override;

private:
    class ThreadEventBuffer;
    class SamplingThread;
    class Console;
    struct ThreadState;
    struct SharedChunk {
        std::unique_ptr<TraceBufferChunk> chunk;
        size_t index = 0;
    };
    static constexpr size_t kMaxCategoryGroups = 100;

    static ThreadState& CurrentThreadState();
    void StartFromCommandLine();
    void StartSampling();
    TraceCategory* FindCategory(std::string_view category_group);

    // All under the lock.
    void UpdateCategoryFlags();
    void UpdateCategoryFlag(TraceCategory& category);
    void SwitchToNewBuffer();
    std::unique_ptr<TraceBuffer> CreateBuffer() const;
    void UpdateSyntheticDelays();
    TraceEvent* AddEventToSharedChunk(TraceEventHandle& handle, bool may_end_tracing);
    TraceEvent* NextEventOf(SharedChunk& place, TraceEventHandle& handle, bool may_end_tracing);
    TraceEvent* EventByHandle(const TraceEventHandle& handle);
    void AddMetadataEvent(const char* name, uint32_t thread_id, TraceArgument argument);
    void AddMetadataEvents();

    void DisableIfFull(std::unique_lock<std::mutex>& guard);
    void DisableWhileLocked(std::unique_lock<std::mutex>& guard);
    void NotifyObservers(std::unique_lock<std::mutex>& guard, void (EnabledStateObserver::*message)());

    const uint64_t process_id_hash_;
    const std::shared_ptr<MemoryDumpManager> dump_manager_;
    std::array<TraceCategory, kMaxCategoryGroups> categories_;
    std::atomic<size_t> category_count_ = 0;
    std::atomic<EventCallback> event_callback_ = nullptr;
    std::array<std::atomic<const SamplingState*>, 3> sampling_states_{};
    std::atomic<uint32_t> generation_ = 0;  // of the buffer
    std::atomic<bool> echoes_to_console_ = false;
    const std::unique_ptr<Console> console_;

    mutable std::mutex mutex_;  // guards what follows; held for no call that waits or posts
    Mode mode_ = kDisabled;
    TraceSettings settings_, callback_settings_;
    std::unique_ptr<TraceBuffer> buffer_;
    SharedChunk shared_chunk_;  // of threads without a message loop
    TimeTicks full_since_;
    std::vector<EnabledStateObserver*> observers_;
    bool is_notifying_ = false;
    std::unique_ptr<SamplingThread> sampling_thread_;
};

/// An event as long as the scope.
class ScopedTrace {
public:
    ScopedTrace(const TraceCategory& category, const char* name, TraceLog::Arguments arguments = {});
    ~ScopedTrace();
    ScopedTrace(const ScopedTrace&) = delete;

private:
    const TraceCategory& category_;
    const char* const name_;
    std::shared_ptr<TraceLog> log_;  // null when nothing is traced
    TraceEventHandle handle_;
};

}  // namespace net
