#pragma once
#include <deque>
#include <map>
#include <mutex>
#include <set>

#include "net/runtime/task_runner.h"
#include "net/runtime/values.h"
#include "platform/dispatch/process.h"

// Who takes how much memory, as a trace can show it four times a second.

namespace net {

/// The memory of one part of the program, named by a path such as "tracing/thread_4".
class AllocatorDump {
public:
    explicit AllocatorDump(std::string absolute_name) : absolute_name(std::move(absolute_name)) {}
    void AddScalar(const std::string& name, const std::string& units, uint64_t value);

    const std::string absolute_name;
    const DictValue& attributes() const { return attributes_; }

private:
    DictValue attributes_;
};

class ProcessDump {
public:
    AllocatorDump& CreateAllocatorDump(const std::string& absolute_name);
    const AllocatorDump* Find(const std::string& absolute_name) const;  // the newest of that name, or null

private:
    std::deque<AllocatorDump> all_;
    std::map<std::string, AllocatorDump*> by_name_;
};

/// Somebody who can tell how much memory he takes.
class DumpProvider {
public:
    virtual ~DumpProvider() = default;
    virtual bool WriteMemoryDump(ProcessDump& dump) = 0;
};

/// Told when tracing begins and ends, on the thread that switched it.
class EnabledStateObserver {
public:
    virtual ~EnabledStateObserver() = default;
    virtual void OnTraceLogEnabled() = 0;
    virtual void OnTraceLogDisabled() = 0;
};

/// Keeps the list of providers, and asks for dumps while the category "disabled-by-default-memory-infra" is traced. Whoever installs a
/// delegate carries them out, and makes this an observer of the trace log; until then, none is asked for. For any thread.
class MemoryDumpManager : public dulm::NSObject, public EnabledStateObserver {
public:
    enum class DumpType { kPeriodic = 2, kPeriodicWithMemoryMaps = 3 };
    using DumpCallback = std::function<void(uint64_t dump_id, bool success)>;
    class DumpDelegate {
    public:
        virtual ~DumpDelegate() = default;
        virtual void HandleDumpRequest(uint64_t dump_id, DumpType type, DumpCallback callback) = 0;
        virtual bool IsCoordinator() const = 0;  // who asks for the periodic ones
    };
    struct Provider {
        std::shared_ptr<TaskRunner> runner;  // where it must be asked; null: anywhere
        DumpProvider* provider;
        friend auto operator<=>(const Provider&, const Provider&) = default;
    };

    static MemoryDumpManager& GetInstance() { return dulm::shared<MemoryDumpManager>(); }
    void RegisterDumpProvider(DumpProvider* provider, std::shared_ptr<TaskRunner> runner);
    void UnregisterDumpProvider(DumpProvider* provider);
    std::set<Provider> EnabledProviders() const;
    void SetDelegate(DumpDelegate* delegate);

    /// Does nothing while memory isn't traced.
    void RequestGlobalDump(DumpType type, DumpCallback callback = {});

    void OnTraceLogEnabled() override;
    void OnTraceLogDisabled() override;

private:
    void PostPeriodicDump(const std::shared_ptr<ThreadTaskRunner>& runner);
    void RequestPeriodicDump();

    mutable std::mutex mutex_;  // a leaf
    std::set<Provider> providers_;
    DumpDelegate* delegate_ = nullptr;
    bool is_tracing_memory_ = false;
    uint64_t last_dump_id_ = 0;
    unsigned periodic_dumps_ = 0;  // on the thread that began to trace
};

}  // namespace net
