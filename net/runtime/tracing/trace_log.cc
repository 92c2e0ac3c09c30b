/*
 * Collects trace events from all threads into one buffer of chunks, and passes them to the console
 * or a callback as they come. AddTraceEvent looks at the category's flags, then writes into the
 * calling thread's own chunk without the lock or, if the thread has no message loop, into the
 * shared chunk under it. The handle it returns lets UpdateDuration find the event and close it.
 * Each new buffer raises generation_, by which handles and thread chunks of earlier traces are
 * told apart. A full buffer ends the trace: flags are cleared, metadata is added and observers are
 * told.
 */
#include "net/runtime/tracing/trace_log.h"

#include <unistd.h>

#include <algorithm>
#include <map>
#include <thread>

#include "net/runtime/command_line.h"
#include "net/runtime/message_loop/message_loop.h"
#include "net/runtime/numbers.h"
#include "net/runtime/strings.h"
#include "net/runtime/synthetic_delay.h"
#include "net/runtime/threading/thread.h"
#include "net/runtime/threading/thread_names.h"
#include "platform/base/format.h"

namespace net {

// What a buffer holds, in chunks.
constexpr size_t kRingChunks = 1000;
constexpr size_t kMonitoringRingChunks = 468;
constexpr size_t kConsoleRingChunks = 256;
constexpr size_t kAsManyChunksAsPossible = 8000000;
constexpr size_t kVectorChunks = 4000;

constexpr Duration kTimeBetweenSamples = std::chrono::milliseconds(1);
// Shorter overheads count in the thread's average but get no event of their own.
constexpr Duration kLeastOverheadToReport = std::chrono::microseconds(50);

// The first categories, by their place.
enum { kToplevelCategory, kShutDownCategory, kExhaustedCategory, kMetadataCategory, kOverheadCategory };
// In the order of the enum above, because the constructor fills the table from place 0 and the
// code then looks them up by those numbers: "__metadata" has to be at 3.
constexpr const char* kBuiltInCategories[] = {"toplevel", "tracing already shutdown",
                                              "tracing categories exhausted; must increase MAX_CATEGORY_GROUPS", "__metadata",
                                              "trace_event_overhead"};

/// One step of FNV-1a.
static uint64_t HashOf(pid_t process_id) { return (0xcbf29ce484222325 ^ uint64_t(process_id)) * 0x100000001b3; }

// ---- The console's lines ----

/// Writes events as coloured lines, a colour a thread, indented by the events around them.
class TraceLog::Console {
public:
    /// Names that a thread has had; they are told with the events that come later.
    void AddThreadName(uint32_t thread_id, const std::string& name) {
        std::lock_guard guard(mutex_);
        // Names are added and none is replaced, so a thread that was "a" and then "b" is shown as
        // "a,b".
        auto& names = threads_[thread_id].names;
        if (std::find(names.begin(), names.end(), name) == names.end()) names.push_back(name);
    }
    std::map<uint32_t, std::string> ThreadNames() const {
        std::lock_guard guard(mutex_);
        std::map<uint32_t, std::string> all;
        // Line makes an entry for a thread even if it has no name; such threads are left out here.
        for (const auto& [id, thread] : threads_)
            if (!thread.names.empty()) all[id] = JoinStrings(thread.names, ",");
        return all;
    }

    // The event is null when the buffer had no room or the handle was stale. The line then belongs
    // to the calling thread and shows only its names, the indentation and the duration.
    std::string Line(TraceEvent::Phase phase, TimeTicks timestamp, const TraceEvent* event) {
        std::lock_guard guard(mutex_);
        ThreadOnConsole& thread = threads_[event ? event->thread_id() : CurrentThreadId()];
        std::string duration;
        // An end is taken off before the indentation is written and a begin is put on after it, so
        // both lines of a pair stand at the same depth. A begin at 2000 µs and an end at 3500 µs
        // give " (1.500 ms)". An end without an open begin gets no duration.
        if (phase == TraceEvent::kEnd && !thread.open_events.empty()) {
            duration = dulm::format(" (%.3f ms)", (timestamp - thread.open_events.back()).InMillisecondsF());
            thread.open_events.pop_back();
        }
        const std::string name = JoinStrings(thread.names, ",");
        // Colours go from 1 to 6 in the order in which names turn up, and the seventh name gets 1
        // again. The key is the joined names, so a thread that gains a name may change its colour.
        const size_t colour = colours_.emplace(name, colours_.size() % 6 + 1).first->second;
        std::string line = name + ": \x1b[0;3" + std::to_string(colour) + "m";
        for (size_t i = 0; i < thread.open_events.size(); ++i) line += "| ";
        if (event) event->AppendConsoleText(line);
        line += duration + "\x1b[0;m";
        if (phase == TraceEvent::kBegin) thread.open_events.push_back(timestamp);
        return line;
    }

private:
    struct ThreadOnConsole {
        std::vector<std::string> names;
        // Start times of the events still open, innermost last; their number is the indentation.
        std::vector<TimeTicks> open_events;
    };
    mutable std::mutex mutex_;  // taken after the log's, if both
    std::map<uint32_t, ThreadOnConsole> threads_;
    std::map<std::string, size_t> colours_;
};

// ---- Each thread's own chunk ----

/// From a thread's first event until its message loop ends.
class TraceLog::ThreadEventBuffer : public MessageLoop::DestructionObserver, public DumpProvider {
public:
    // Needs a message loop on the current thread, which EnsureThreadBuffer has checked. The
    // generation is fixed here for good: a new trace needs a new ThreadEventBuffer.
    explicit ThreadEventBuffer(std::shared_ptr<TraceLog> log)
        : log_(std::move(log)), generation_(log_->generation_), loop_(MessageLoop::ForCurrentThread()), thread_id_(CurrentThreadId()) {
        loop_->AddDestructionObserver(this);
        // WriteMemoryDump reads own_ without a lock, so it is registered with this thread's task
        // runner.
        log_->dump_manager_->RegisterDumpProvider(this, GetCurrentThreadTaskRunner());
    }
    // Takes the log's lock, so whoever drops a ThreadEventBuffer must not be holding it.
    ~ThreadEventBuffer() override {
        loop_->RemoveDestructionObserver(this);
        log_->dump_manager_->UnregisterDumpProvider(this);
        std::lock_guard guard(log_->mutex_);
        // Overheads of 10, 20 and 60 µs make an average of 0.03 ms. The event goes into the shared
        // chunk, which is why the lock is taken first.
        if (reported_events_ > 0)
            log_->AddMetadataEvent("overhead", thread_id_, {"average_overhead", overhead_.InMillisecondsF() / double(reported_events_)});
        Flush();
    }

    // False as soon as SwitchToNewBuffer has run; own_ then belongs to a buffer that is gone.
    bool IsCurrent() const { return generation_ == log_->generation_; }

    // The lock is needed only to change chunks. As long as the chunk has room, only this thread
    // writes to it, and the event is had without locking.
    TraceEvent* AddEvent(TraceEventHandle& handle) {
        if (!own_.chunk || own_.chunk->IsFull()) {
            std::unique_lock guard(log_->mutex_);
            if (!IsCurrent()) return nullptr;  // somebody has begun a new trace: this thread joins it with its next event
            TraceEvent* const event = log_->NextEventOf(own_, handle, true);
            // May let go of the lock while observers run. The event stays valid, because its chunk
            // belongs to this thread.
            log_->DisableIfFull(guard);
            return event;
        }
        return &own_.chunk->NextEvent(handle, own_.index, generation_);
    }

    // Null means that the event isn't in the chunk now held, perhaps because that was full and has
    // been returned. UpdateDuration then asks the log under its lock.
    TraceEvent* EventByHandle(const TraceEventHandle& handle) {
        const bool is_mine = own_.chunk && own_.chunk->sequence_number() == handle.chunk_sequence && own_.index == handle.chunk_index &&
                             handle.generation == generation_ && IsCurrent();
        return is_mine ? own_.chunk->EventAt(handle.event_index) : nullptr;
    }

    // Counts the time since `start` as tracing's own work. It calls AddEvent directly and not
    // AddTraceEvent, so reporting an overhead doesn't cause another report.
    void ReportOverhead(TimeTicks start) {
        const TraceCategory& category = log_->categories_[kOverheadCategory];
        if (!category.enabled) return;
        ++reported_events_;
        const Duration overhead = TimeTicks::Now() - start;
        overhead_ += overhead;
        if (overhead < kLeastOverheadToReport) return;
        TraceEventHandle handle;
        TraceEvent* const event = AddEvent(handle);
        if (!event) return;
        event->Fill(thread_id_, start, TraceEvent::kComplete, category, "overhead", 0, {}, 0);
        event->CloseDuration(start + overhead);
    }

    void WillDestroyCurrentLoop() override;
    bool WriteMemoryDump(ProcessDump& dump) override {
        TraceEventMemoryOverhead overhead;
        if (own_.chunk) own_.chunk->EstimateTraceMemoryOverhead(overhead);
        overhead.WriteInto("tracing/thread_" + std::to_string(thread_id_), dump);
        return true;
    }

private:
    void Flush() {  // under the log's lock
        // A chunk of an earlier generation isn't returned, since its index means nothing in the
        // new buffer; it is freed along with this object.
        if (own_.chunk && IsCurrent()) log_->buffer_->ReturnChunk(own_.index, std::move(own_.chunk));
    }

    // Keeps the log alive until the destructor has returned the chunk.
    const std::shared_ptr<TraceLog> log_;
    const uint32_t generation_;
    MessageLoop* const loop_;
    const uint32_t thread_id_;
    SharedChunk own_;
    int64_t reported_events_ = 0;
    Duration overhead_;
};

struct TraceLog::ThreadState {
    std::unique_ptr<ThreadEventBuffer> buffer;
    // The name last given to the console; comparing with it saves taking the console's lock for
    // each event.
    std::string known_name;
    bool is_recording = false;  // whatever is traced meanwhile is tracing's own work
};

TraceLog::ThreadState& TraceLog::CurrentThreadState() { return dulm::Thread::current().local<ThreadState>(); }

// Destroys this very object, so nothing may touch its members afterwards.
void TraceLog::ThreadEventBuffer::WillDestroyCurrentLoop() { CurrentThreadState().buffer = nullptr; }

// Threads without a message loop get no buffer, as nothing would tell them when to give it back.
// Must be called without the log's lock, which the destructor of a stale buffer takes.
void TraceLog::EnsureThreadBuffer() {
    if (!MessageLoop::ForCurrentThread()) return;
    auto& buffer = CurrentThreadState().buffer;
    // The old buffer is destroyed before the new one is made, so the thread never has two of them
    // registered.
    if (buffer && !buffer->IsCurrent()) buffer = nullptr;
    if (!buffer) buffer = std::make_unique<ThreadEventBuffer>(dulm::strong(this));
}

// ---- Sampling ----

/// Looks a thousand times a second at what others say that they are doing.
class TraceLog::SamplingThread : public SimpleThread {
public:
    explicit SamplingThread(TraceLog& log) : SimpleThread("Sampling Thread"), log_(log) { Start(); }
    // Waits for the thread, which may itself be waiting for the log's lock in AddTraceEvent.
    // Destroying it under that lock would hang both.
    ~SamplingThread() override {
        Cancel();
        Join();
    }
    void Cancel() { cancelled_.Signal(); }

private:
    void Run() override {
        // The wait is also the clock: it runs out once a millisecond for a round of samples, and
        // ends the loop when Cancel has signalled.
        while (!cancelled_.TimedWait(kTimeBetweenSamples))
            for (const auto& state : log_.sampling_states_)
                if (const SamplingState* sample = state) TakeSample(*sample);
    }
    void TakeSample(const SamplingState& sample) {
        // Looked up anew for each sample, since the state brings only the group's name.
        const TraceCategory& category = log_.GetCategoryEnabledFlag(sample.category_group);
        log_.AddTraceEvent(TraceEvent::kSample, category, sample.name, 0, CurrentThreadId(), TimeTicks::Now());
    }

    TraceLog& log_;
    SignalEvent cancelled_{SignalEvent::kManual};
};

// ---- Life ----

TraceLog::TraceLog()
    : process_id_hash_(HashOf(getpid())),
      dump_manager_(dulm::strong(&MemoryDumpManager::GetInstance())),
      console_(std::make_unique<Console>()) {
    for (const char* name : kBuiltInCategories) categories_[category_count_++].name = name;
    // There has to be a buffer even if nothing is ever recorded, because WriteMemoryDump uses it
    // unchecked. Hence it also comes before the registration below.
    SwitchToNewBuffer();
    StartFromCommandLine();
    dump_manager_->RegisterDumpProvider(this, nullptr);
}

TraceLog::~TraceLog() { dump_manager_->UnregisterDumpProvider(this); }

void TraceLog::StartFromCommandLine() {
    constexpr const char* name = "trace-to-console";
    const auto* command_line = ProcessCommandLine::Current();
    if (!command_line || !command_line->HasSwitchNamed(name)) return;
    std::string filter = command_line->SwitchValue(name);
    // The two exclusions are always added: "net" becomes "net,-ipc,-task", and no value at all
    // becomes "-ipc,-task".
    filter += filter.empty() ? "-ipc,-task" : ",-ipc,-task";
    LogError(std::string("Start ") + name + " with CategoryFilter '" + filter + "'.");
    Enable(TraceSettings::FromFilterAndMode(filter, TraceRecordMode::kToConsole), kRecording);
}

TraceLog::Mode TraceLog::mode() const {
    std::lock_guard guard(mutex_);
    return mode_;
}

// While a trace is running, this only widens its settings: mode, buffer and console output stay as
// they were.
void TraceLog::Enable(const TraceSettings& settings, Mode mode) {
    std::unique_lock guard(mutex_);
    if (mode_ != kDisabled) {
        settings_.Merge(settings);
        return UpdateCategoryFlags();
    }
    // An observer that enables tracing from within OnTraceLogDisabled is ignored.
    if (is_notifying_) return;
    mode_ = mode;
    settings_ = settings;
    echoes_to_console_ = settings.record_mode() == TraceRecordMode::kToConsole;
    full_since_ = {};
    // Comes after mode_ and settings_, by which CreateBuffer chooses, and before the flags, which
    // let events in.
    SwitchToNewBuffer();
    UpdateCategoryFlags();
    UpdateSyntheticDelays();
    NotifyObservers(guard, &EnabledStateObserver::OnTraceLogEnabled);
    guard.unlock();
    // Reads the caller's settings, as settings_ may have changed once the lock is free.
    if (settings.enables_sampling()) StartSampling();
}

void TraceLog::StartSampling() {
    auto thread = std::make_unique<SamplingThread>(*this);  // and then the one of last time, which is joined when the lock is free
    std::lock_guard guard(mutex_);
    sampling_thread_.swap(thread);
    // Tracing may have been disabled between the end of Enable's lock and this one. That call
    // couldn't cancel a thread it didn't know of, so it is done here.
    if (mode_ == kDisabled) sampling_thread_->Cancel();
}

// full_since_ is set by NextEventOf when the buffer runs full. The caller's lock is held again on
// return, but may have been free in between.
void TraceLog::DisableIfFull(std::unique_lock<std::mutex>& guard) {
    if (full_since_.IsNull() || mode_ == kDisabled) return;
    DisableWhileLocked(guard);
}

void TraceLog::DisableWhileLocked(std::unique_lock<std::mutex>& guard) {
    // Ignored while observers are being told. full_since_ stays set, so a later DisableIfFull
    // tries again.
    if (is_notifying_) return;
    mode_ = kDisabled;
    // It may be the sampling thread itself that has found the buffer full, so nobody waits for it here.
    if (sampling_thread_) sampling_thread_->Cancel();
    settings_.Clear();
    UpdateCategoryFlags();
    // Goes straight into the shared chunk without looking at the flags, so it still gets in after
    // they are cleared. It precedes the observers, who thus find the trace complete.
    AddMetadataEvents();
    NotifyObservers(guard, &EnabledStateObserver::OnTraceLogDisabled);
}

// The lock is released during the calls, so observers may use the log, even to remove themselves:
// the loop runs over a copy of the list. One that is removed meanwhile is still told in this
// round. is_notifying_ keeps tracing from being started or ended until then.
void TraceLog::NotifyObservers(std::unique_lock<std::mutex>& guard, void (EnabledStateObserver::*message)()) {
    is_notifying_ = true;
    const auto observers = observers_;
    guard.unlock();
    for (EnabledStateObserver* observer : observers) (observer->*message)();
    guard.lock();
    is_notifying_ = false;
}

void TraceLog::AddEnabledObserver(EnabledStateObserver* observer) {
    std::lock_guard guard(mutex_);
    observers_.push_back(observer);
}

void TraceLog::RemoveEnabledObserver(EnabledStateObserver* observer) {
    std::lock_guard guard(mutex_);
    std::erase(observers_, observer);
}

void TraceLog::SetEventCallback(const TraceSettings& settings, EventCallback callback) {
    std::lock_guard guard(mutex_);
    callback_settings_ = settings;
    event_callback_ = callback;
    // The callback works without a recording too: its flag depends on its own settings and not on
    // mode_.
    UpdateCategoryFlags();
}

// A specification is a name followed by settings in any order: "x;0.5;static" gives the delay x a
// target of 500000 µs and the static mode. Words that are neither a number nor a known mode are
// passed over.
void TraceLog::UpdateSyntheticDelays() {
    ResetSyntheticDelays();
    for (const std::string& specification : settings_.synthetic_delays()) {
        const auto words = SplitTextIntoPieces(specification, ";");
        SyntheticDelay& delay = SyntheticDelayLookup(words[0]);
        for (size_t i = 1; i < words.size(); ++i) {
            double seconds = 0;
            if (ParseDouble(words[i], seconds)) delay.SetTargetDuration(Duration::Microseconds(int64_t(seconds * 1e6)));
            if (words[i] == "static") delay.SetMode(SyntheticDelay::kStatic);
            if (words[i] == "oneshot") delay.SetMode(SyntheticDelay::kOneShot);
            if (words[i] == "alternating") delay.SetMode(SyntheticDelay::kAlternating);
        }
    }
}

// ---- Categories ----

const TraceCategory& TraceLog::GetCategoryEnabledFlag(std::string_view category_group) {
    // Looks without the lock first, as most calls ask for a known group. The second look under the
    // lock is needed because another thread may have added the same group in between.
    if (const TraceCategory* known = FindCategory(category_group)) return *known;
    std::lock_guard guard(mutex_);
    if (const TraceCategory* known = FindCategory(category_group)) return *known;
    const size_t count = category_count_;
    // When the table is full, all further groups share one category, so callers get a valid
    // reference in any case.
    if (count == kMaxCategoryGroups) return categories_[kExhaustedCategory];
    categories_[count].name = category_group;
    UpdateCategoryFlag(categories_[count]);
    category_count_ = count + 1;  // only now does anybody look at it without the lock
    return categories_[count];
}

TraceCategory* TraceLog::FindCategory(std::string_view category_group) {
    // Reads the count once. Entries below it are complete and keep their names, so they can be
    // compared without the lock.
    const auto end = categories_.begin() + ptrdiff_t(category_count_.load());
    const auto found = std::find_if(categories_.begin(), end, [&](const TraceCategory& known) { return known.name == category_group; });
    return found == end ? nullptr : &*found;
}

// Called under the lock after each change of mode, settings or callback; otherwise threads would
// go on by the old flags.
void TraceLog::UpdateCategoryFlags() {
    for (size_t i = 0; i < category_count_; ++i) UpdateCategoryFlag(categories_[i]);
}

// A group both recorded and wanted by the callback gets 1 | 4 = 5. One that is only monitored gets
// 2, which IsTraced doesn't count: ScopedTrace then adds nothing, while the sampling thread, which
// calls AddTraceEvent directly, is still recorded.
void TraceLog::UpdateCategoryFlag(TraceCategory& category) {
    uint8_t enabled = 0;
    if (mode_ != kDisabled && settings_.IsCategoryGroupEnabled(category.name))
        enabled |= mode_ == kRecording ? TraceCategory::kForRecording : TraceCategory::kForMonitoring;
    if (event_callback_ && callback_settings_.IsCategoryGroupEnabled(category.name)) enabled |= TraceCategory::kForCallback;
    // Stored in one go, because other threads read it without the lock and mustn't see a half-made
    // set.
    category.enabled = enabled;
}

// ---- Buffers ----

void TraceLog::SwitchToNewBuffer() {
    buffer_ = CreateBuffer();
    shared_chunk_ = {};
    ++generation_;
}

std::unique_ptr<TraceBuffer> TraceLog::CreateBuffer() const {
    // The order matters: continuous recording gets its large ring even when it is monitored with
    // sampling. The rings suit traces without an end, while a vector fills up and ends the trace.
    const auto record_mode = settings_.record_mode();
    if (record_mode == TraceRecordMode::kContinuously) return std::make_unique<TraceBufferRingBuffer>(kRingChunks);
    if (settings_.enables_sampling() && mode_ == kMonitoring) return std::make_unique<TraceBufferRingBuffer>(kMonitoringRingChunks);
    if (record_mode == TraceRecordMode::kToConsole) return std::make_unique<TraceBufferRingBuffer>(kConsoleRingChunks);
    return std::make_unique<TraceBufferVector>(record_mode == TraceRecordMode::kAsMuchAsPossible ? kAsManyChunksAsPossible : kVectorChunks);
}

TraceEvent* TraceLog::AddEventToSharedChunk(TraceEventHandle& handle, bool may_end_tracing) {
    return NextEventOf(shared_chunk_, handle, may_end_tracing);
}

/// Null when the buffer has no chunk left.
TraceEvent* TraceLog::NextEventOf(SharedChunk& place, TraceEventHandle& handle, bool may_end_tracing) {
    if (place.chunk && place.chunk->IsFull()) buffer_->ReturnChunk(place.index, std::move(place.chunk));
    if (!place.chunk) {
        place.chunk = buffer_->GetChunk(place.index);
        // Set as soon as the last chunk is handed out, not when a request fails, so that chunk can
        // still be used. Metadata passes false, as it mustn't end a trace.
        if (may_end_tracing && buffer_->IsFull() && full_since_.IsNull()) full_since_ = TimeTicks::Now();
        if (!place.chunk) return nullptr;
    }
    return &place.chunk->NextEvent(handle, place.index, generation_);
}

// Called under the lock. Null means that the event belongs to an earlier trace or its chunk has
// been given to others.
TraceEvent* TraceLog::EventByHandle(const TraceEventHandle& handle) {
    if (handle.generation != generation_) return nullptr;
    // The shared chunk is out of the buffer while it is being filled, so it is checked here. The
    // same index with another sequence number means a later chunk, and the handle is stale.
    if (shared_chunk_.chunk && handle.chunk_index == shared_chunk_.index)
        return handle.chunk_sequence == shared_chunk_.chunk->sequence_number() ? shared_chunk_.chunk->EventAt(handle.event_index) : nullptr;
    return buffer_->EventByHandle(handle);
}

// ---- Events ----

namespace {
// Clears the flag on each way out of the function, exceptions included.
struct RecordingScope {
    bool& flag;
    explicit RecordingScope(bool& f) : flag(f) { flag = true; }
    ~RecordingScope() { flag = false; }
};
}  // namespace

TraceEventHandle TraceLog::AddTraceEvent(TraceEvent::Phase phase, const TraceCategory& category, const char* name, uint64_t id,
                                         uint32_t thread_id, TimeTicks timestamp, Arguments arguments, unsigned flags) {
    ThreadState& thread = CurrentThreadState();
    const uint8_t enabled = category.enabled;
    // The second test stops recursion: events from the callback, from logging or from observers
    // called below are dropped for this thread.
    if (!enabled || thread.is_recording) return {};
    const RecordingScope recording(thread.is_recording);
    if (flags & TraceEvent::kMangleId) id = MangleId(id);
    // An explicit timestamp lies in the past, so the overhead is measured from the present
    // instead.
    const TimeTicks now = flags & TraceEvent::kExplicitTimestamp ? TimeTicks::Now() : timestamp;
    EnsureThreadBuffer();
    const std::string& thread_name = CurrentThreadName();
    // An event may be added on behalf of another thread, which mustn't be given this one's name.
    if (thread_id == CurrentThreadId() && thread_name != thread.known_name)
        console_->AddThreadName(thread_id, thread.known_name = thread_name);

    // The console and the callback hear of a complete event when it starts; UpdateDuration sends
    // them the end.
    const auto phase_on_console = phase == TraceEvent::kComplete ? TraceEvent::kBegin : phase;
    TraceEventHandle handle;
    if (enabled & (TraceCategory::kForRecording | TraceCategory::kForMonitoring)) {
        std::unique_lock guard(mutex_, std::defer_lock);
        // A thread with a buffer of its own goes on without the lock; AddEvent takes it when
        // needed.
        if (!thread.buffer) guard.lock();
        TraceEvent* const event = thread.buffer ? thread.buffer->AddEvent(handle) : AddEventToSharedChunk(handle, true);
        if (event) event->Fill(thread_id, timestamp, phase, category, name, id, arguments, flags);
        const std::string line = echoes_to_console_ ? console_->Line(phase_on_console, timestamp, event) : "";
        if (guard) {
            // Only after Fill and Line are done with the event: this may release the lock, and
            // other threads could then use up and return the shared chunk.
            DisableIfFull(guard);
            guard.unlock();
        }
        // Logged once the lock is free, so that other threads needn't wait for the output.
        if (!line.empty()) LogError(line);
    }
    // Read once, so that the test and the call see the same callback even if SetEventCallback
    // changes it in between.
    const EventCallback callback = event_callback_;
    if (enabled & TraceCategory::kForCallback && callback) callback(timestamp, phase_on_console, category, name, id);
    if (thread.buffer) thread.buffer->ReportOverhead(now);
    return handle;
}

void TraceLog::UpdateDuration(const TraceCategory& category, const char* name, const TraceEventHandle& handle) {
    ThreadState& thread = CurrentThreadState();
    if (thread.is_recording) return;
    const RecordingScope recording(thread.is_recording);
    const uint8_t enabled = category.enabled;
    const TimeTicks now = TimeTicks::Now();
    if (enabled & TraceCategory::kForRecording) {
        std::unique_lock guard(mutex_, std::defer_lock);
        TraceEvent* event = nullptr;
        // A chunk_sequence of 0 stands for no event, and neither place is searched. Otherwise the
        // thread's own chunk comes first, as it needs no lock.
        if (handle.chunk_sequence != 0 && thread.buffer) event = thread.buffer->EventByHandle(handle);
        if (handle.chunk_sequence != 0 && !event) {
            guard.lock();
            event = EventByHandle(handle);
        }
        if (event) event->CloseDuration(now);
        // Written even when the event is no longer found, so that the console's indentation goes
        // back.
        const std::string line = echoes_to_console_ ? console_->Line(TraceEvent::kEnd, now, event) : "";
        if (guard) guard.unlock();
        if (!line.empty()) LogError(line);
    }
    const EventCallback callback = event_callback_;
    if (enabled & TraceCategory::kForCallback && callback) callback(now, TraceEvent::kEnd, category, name, 0);
}

// Called under the lock. If there is no chunk left, the event is dropped without a word.
void TraceLog::AddMetadataEvent(const char* name, uint32_t thread_id, TraceArgument argument) {
    TraceEventHandle handle;
    if (TraceEvent* const event = AddEventToSharedChunk(handle, false))
        event->Fill(thread_id, {}, TraceEvent::kMetadata, categories_[kMetadataCategory], name, 0, {&argument, 1}, 0);
}

void TraceLog::AddMetadataEvents() {
    AddMetadataEvent("num_cpus", 0, {"number", int64_t(std::max(1u, std::thread::hardware_concurrency()))});
    // The names live only as long as this loop. As CopiedText they are copied by Fill even without
    // kCopyStrings.
    for (const auto& [id, names] : console_->ThreadNames())
        AddMetadataEvent("thread_name", id, {"name", TraceArgument::CopiedText{names.c_str()}});
    if (!full_since_.IsNull())
        AddMetadataEvent("trace_buffer_overflowed", CurrentThreadId(), {"overflowed_at_ts", full_since_.InMicroseconds()});
}

bool TraceLog::WriteMemoryDump(ProcessDump& dump) {
    TraceEventMemoryOverhead overhead;
    overhead.Add("TraceLog", sizeof *this);
    {
        // Held only while the buffer is read, since Enable may replace it. Chunks held by threads
        // are reported by their own ThreadEventBuffer.
        std::lock_guard guard(mutex_);
        buffer_->EstimateTraceMemoryOverhead(overhead);
    }
    overhead.AddSelf();
    overhead.WriteInto("tracing/main_trace_log", dump);
    return true;
}

// ---- Scopes ----

ScopedTrace::ScopedTrace(const TraceCategory& category, const char* name, TraceLog::Arguments arguments)
    : category_(category), name_(name) {
    // Leaves log_ null when nothing is traced, so the destructor doesn't close an event that was
    // never begun.
    if (!category.IsTraced() || dulm::Process::current().isEnding()) return;
    log_ = dulm::strong(&TraceLog::GetInstance());
    handle_ = log_->AddTraceEvent(TraceEvent::kComplete, category, name, 0, CurrentThreadId(), TimeTicks::Now(), arguments);
}

ScopedTrace::~ScopedTrace() {
    // If the category has been switched off since, the event stays open, with its duration of -1.
    if (log_ && category_.enabled) log_->UpdateDuration(category_, name_, handle_);
}

}  // namespace net
