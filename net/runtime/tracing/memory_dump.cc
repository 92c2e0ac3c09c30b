/*
 * Keeps the list of memory providers and hands numbered requests for dumps to a delegate. When the
 * trace log is enabled, requests are let through if the category is traced and a delegate is set.
 * If that delegate is the coordinator, a task also starts that requests a dump and posts itself
 * again until tracing is disabled. One mutex guards the providers, the delegate, the flag and the
 * last id; it is released before the delegate or a callback is called.
 */
#include "net/runtime/tracing/memory_dump.h"

#include "net/runtime/tracing/trace_log.h"

namespace net {

constexpr Duration kTimeBetweenDumps = std::chrono::milliseconds(250);
constexpr unsigned kDumpsForEachWithMemoryMaps = 8;

void AllocatorDump::AddScalar(const std::string& name, const std::string& units, uint64_t value) {
    char digits[20];
    // The value goes out as a hexadecimal string, 255 as "ff". 64 bits take at most 16 digits, so
    // the array has room for them and the final null.
    std::snprintf(digits, sizeof digits, "%llx", (unsigned long long)(value));
    DictValue scalar;
    scalar.Set("type", "scalar");
    scalar.Set("units", units);
    scalar.Set("value", digits);
    attributes_.Set(name, std::move(scalar));
}

AllocatorDump& ProcessDump::CreateAllocatorDump(const std::string& absolute_name) {
    // A deque doesn't move its elements when it grows at the end, so the returned reference and
    // the pointers in `by_name_` stay valid. A second dump of the same name leaves the first in
    // `all_`, but takes over the name.
    AllocatorDump& dump = all_.emplace_back(absolute_name);
    by_name_[absolute_name] = &dump;
    return dump;
}

const AllocatorDump* ProcessDump::Find(const std::string& absolute_name) const {
    const auto found = by_name_.find(absolute_name);
    return found == by_name_.end() ? nullptr : found->second;
}

void MemoryDumpManager::RegisterDumpProvider(DumpProvider* provider, std::shared_ptr<TaskRunner> runner) {
    std::lock_guard guard(mutex_);
    providers_.insert({std::move(runner), provider});
}

void MemoryDumpManager::UnregisterDumpProvider(DumpProvider* provider) {
    std::lock_guard guard(mutex_);
    // The set is ordered by runner and provider together, so one provider may be in it under
    // several runners. All of these entries go.
    std::erase_if(providers_, [&](const Provider& known) { return known.provider == provider; });
}

std::set<MemoryDumpManager::Provider> MemoryDumpManager::EnabledProviders() const {
    std::lock_guard guard(mutex_);
    return is_tracing_memory_ ? providers_ : std::set<Provider>();
}

void MemoryDumpManager::SetDelegate(DumpDelegate* delegate) {
    std::lock_guard guard(mutex_);
    delegate_ = delegate;
}

void MemoryDumpManager::RequestGlobalDump(DumpType type, DumpCallback callback) {
    std::unique_lock guard(mutex_);
    if (!is_tracing_memory_) return;
    const uint64_t dump_id = TraceLog::GetInstance().MangleId(++last_dump_id_);
    DumpDelegate* const delegate = delegate_;
    // The delegate or the callback may call the manager again, and this mutex can't be locked
    // twice by one thread.
    guard.unlock();
    if (delegate)
        delegate->HandleDumpRequest(dump_id, type, std::move(callback));
    else if (callback)
        callback(dump_id, false);
}

/// Until memory isn't traced any more.
void MemoryDumpManager::PostPeriodicDump(const std::shared_ptr<ThreadTaskRunner>& runner) {
    runner->PostDelayedTask(dulm::weakly(this,
                                         [=, this] {
                                             {
                                                 // The lock ends with this inner block, since the
                                                 // request below takes the same mutex.
                                                 std::lock_guard guard(mutex_);
                                                 if (!is_tracing_memory_) return;
                                             }
                                             RequestPeriodicDump();
                                             PostPeriodicDump(runner);
                                         }),
                            kTimeBetweenDumps);
}

void MemoryDumpManager::RequestPeriodicDump() {
    // Counts 0, 8, 16 and so on come with memory maps: the first dump of a trace, then one about
    // every two seconds.
    const bool with_memory_maps = periodic_dumps_++ % kDumpsForEachWithMemoryMaps == 0;
    RequestGlobalDump(with_memory_maps ? DumpType::kPeriodicWithMemoryMaps : DumpType::kPeriodic);
}

void MemoryDumpManager::OnTraceLogEnabled() {
    TraceLog& log = TraceLog::GetInstance();
    const bool is_category_enabled = log.GetCategoryEnabledFlag("disabled-by-default-memory-infra").IsTraced();
    log.EnsureThreadBuffer();  // which registers itself, so not under the lock
    std::unique_lock guard(mutex_);
    is_tracing_memory_ = is_category_enabled && delegate_;
    DumpDelegate* const delegate = is_tracing_memory_ ? delegate_ : nullptr;
    guard.unlock();
    const auto runner = GetCurrentThreadTaskRunner();
    if (!delegate || !delegate->IsCoordinator() || !runner) return;
    periodic_dumps_ = 0;
    PostPeriodicDump(runner);
}

void MemoryDumpManager::OnTraceLogDisabled() {
    std::lock_guard guard(mutex_);
    is_tracing_memory_ = false;
}

}  // namespace net
