#pragma once
#include <atomic>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>

#include "net/runtime/observer_list.h"
#include "net/runtime/threading/lock.h"
#include "net/runtime/time.h"
#include "net/runtime/values.h"

// The one channel through which all parts of the stack tell what they do. Whatever does a long piece of work keeps a BoundNetLog:
//
//     net_log_ = BoundNetLog::Create(net_log, NetLogSourceType::SOCKET);
//     net_log_.LogBeginWithParameters(NetLogEventType::TCP_CONNECT, [&](NetLogDetailLevel) { return DescribeAddresses(); });
//     net_log_.LogEndWithErrorParameter(NetLogEventType::TCP_CONNECT, result);
//
// While nobody observes, that costs the test of a flag: no clock is read, no lock taken, and no parameter built.

namespace net {

enum class NetLogEventType : int32_t {
#define NET_LOG_EVENT(name) name,
#include "net/base/log/net_log_event_list.inc"
#undef NET_LOG_EVENT
};

enum class NetLogSourceType : int32_t {
#define NET_LOG_SOURCE(name) name,
#include "net/base/log/net_log_source_list.inc"
#undef NET_LOG_SOURCE
};

/// A begin and its end have the same type and source; the events of one source nest.
enum class NetLogEventPhase : int32_t { PHASE_NONE, PHASE_BEGIN, PHASE_END };

/// How much an observer may see.
struct NetLogDetailLevel {
    int32_t level = 0;

    static constexpr NetLogDetailLevel Default() { return {0}; }
    static constexpr NetLogDetailLevel WithSocketBytes() { return {2}; }
    constexpr bool IncludesCredentials() const { return level > 0; }  // and cookies
    constexpr bool IncludesSocketBytes() const { return level > 1; }
    friend bool operator==(NetLogDetailLevel, NetLogDetailLevel) = default;
};

/// Builds an entry's parameters, or none. It runs inside the call that adds the entry, once for each observer that asks or not at
/// all, so it may refer to the caller's variables.
using NetLogParametersCallback = std::function<std::optional<DictValue>(NetLogDetailLevel)>;

/// What an entry belongs to: a request, a socket, a job.
struct NetLogSource {
    NetLogSourceType type = NetLogSourceType::NONE;
    uint32_t id = 0;  // unique in its log

    bool IsValid() const { return id != 0; }

    // Parameters that point from an entry of another source to this one.
    void AddToParameters(DictValue& parameters) const;
    std::optional<DictValue> DependencyParameters() const;  // none unless it is valid
    auto MakeParametersCallback() const {
        return [source = *this](NetLogDetailLevel) { return source.DependencyParameters(); };
    }
    friend bool operator==(const NetLogSource&, const NetLogSource&) = default;
};

/// An entry as one observer sees it. Not to be kept: its parameters live on the stack of whoever adds it.
struct NetLogEntry {
    NetLogEventType type;
    NetLogSource source;
    NetLogEventPhase phase;
    TimeTicks time;
    const NetLogParametersCallback* parameters;  // or null
    NetLogDetailLevel detail_level;

    std::optional<DictValue> Parameters() const { return parameters ? (*parameters)(detail_level) : std::nullopt; }
    DictValue ToValue() const;
};

class NetLog;

/// Is called on the thread that adds an entry, under the log's lock: calls never overlap, and it must not call the log. It detaches
/// before it dies.
class NetLogObserverBase {
public:
    virtual ~NetLogObserverBase() = default;
    virtual void OnAddEntry(const NetLogEntry& entry) = 0;

    NetLog* GetNetLog() const { return net_log_; }  // null while it is detached
    NetLogDetailLevel detail_level() const { return detail_level_; }

private:
    friend class NetLog;
    NetLogDetailLevel detail_level_;
    NetLog* net_log_ = nullptr;
};

/// One for each stack. It keeps nothing: entries go straight to its observers. May be used on any thread.
class NetLog {
public:
    NetLog() = default;
    virtual ~NetLog() = default;

    void AttachObserver(NetLogObserverBase* observer, NetLogDetailLevel detail_level);  // again: only the level changes
    void DetachObserver(NetLogObserverBase* observer);
    bool IsCapturing() const { return is_capturing_.load(std::memory_order_relaxed); }

    /// For what belongs to nothing in particular, such as a change of the network.
    void AddGlobalEvent(NetLogEventType type, const NetLogParametersCallback& parameters = nullptr);

    static std::string TickCountToString(TimeTicks time);  // milliseconds, which a Value's integers can't hold
    // From names to codes, for those who read a log.
    static DictValue GetEventTypesAsValue();
    static DictValue GetSourceTypesAsValue();

    // Parameters of one key. What the pointers point to must outlive the callback.
    static auto MakeIntParameterCallback(const char* name, int32_t value) {
        return [=](NetLogDetailLevel) { return OneParameter(name, value); };
    }
    static auto MakeStringParameterCallback(const char* name, const std::string* value) {
        return [=](NetLogDetailLevel) { return OneParameter(name, *value); };
    }

private:
    friend class BoundNetLog;
    static DictValue OneParameter(const char* name, Value value);
    uint32_t NextSourceId();
    void DispatchEntry(NetLogEventType type, NetLogSource source, NetLogEventPhase phase, const NetLogParametersCallback& parameters);

    Lock lock_;
    std::atomic<uint32_t> last_source_id_ = 0;
    std::atomic<bool> is_capturing_ = false;
    ObserverList<NetLogObserverBase> observers_;
};

/// The count, and for observers that may see them the bytes themselves.
DictValue BytesTransferredParameters(int byte_count, const char* bytes, NetLogDetailLevel detail_level);

/// Adds entries under one source. A value; without a log, which must outlive it, it does nothing. `parameters` is anything that could be
/// a NetLogParametersCallback.
class BoundNetLog {
public:
    BoundNetLog() = default;
    static BoundNetLog Create(NetLog* net_log, NetLogSourceType type);

    bool IsCapturing() const { return net_log_ && net_log_->IsCapturing(); }
    const NetLogSource& source() const { return source_; }
    NetLog* net_log() const { return net_log_; }

    void LogEvent(NetLogEventType type) const { AddEntry(type, NetLogEventPhase::PHASE_NONE); }
    void LogBegin(NetLogEventType type) const { AddEntry(type, NetLogEventPhase::PHASE_BEGIN); }
    void LogEnd(NetLogEventType type) const { AddEntry(type, NetLogEventPhase::PHASE_END); }

    void LogEventWithParameters(NetLogEventType type, const auto& parameters) const {
        AddEntryWithParameters(type, NetLogEventPhase::PHASE_NONE, parameters);
    }
    void LogBeginWithParameters(NetLogEventType type, const auto& parameters) const {
        AddEntryWithParameters(type, NetLogEventPhase::PHASE_BEGIN, parameters);
    }
    void LogEndWithParameters(NetLogEventType type, const auto& parameters) const {
        AddEntryWithParameters(type, NetLogEventPhase::PHASE_END, parameters);
    }

    // With "net_error" when the result is one.
    void LogEventWithErrorParameter(NetLogEventType type, int result) const { AddResult(type, NetLogEventPhase::PHASE_NONE, result); }
    void LogEndWithErrorParameter(NetLogEventType type, int result) const { AddResult(type, NetLogEventPhase::PHASE_END, result); }

    void LogBytesTransferred(NetLogEventType type, int byte_count, const char* bytes) const {
        LogEventWithParameters(type, [=](NetLogDetailLevel level) { return BytesTransferredParameters(byte_count, bytes, level); });
    }

    void AddEntry(NetLogEventType type, NetLogEventPhase phase) const {
        if (IsCapturing()) [[unlikely]]
            net_log_->DispatchEntry(type, source_, phase, nullptr);
    }
    template <class Parameters>
    void AddEntryWithParameters(NetLogEventType type, NetLogEventPhase phase, const Parameters& parameters) const {
        if (IsCapturing()) [[unlikely]]
            net_log_->DispatchEntry(type, source_, phase, parameters);
    }

private:
    void AddResult(NetLogEventType type, NetLogEventPhase phase, int result) const {
        if (result < 0)
            AddEntryWithParameters(type, phase, NetLog::MakeIntParameterCallback("net_error", result));
        else
            AddEntry(type, phase);
    }

    NetLogSource source_;
    NetLog* net_log_ = nullptr;
};

}  // namespace net
