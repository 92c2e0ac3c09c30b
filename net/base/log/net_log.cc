#include "net/base/log/net_log.h"

#include "net/runtime/numbers.h"

namespace net {

static DictValue DescribeNetLogSource(const NetLogSource& source) {
    DictValue value;
    value.Set("type", int32_t(source.type));
    value.Set("id", int32_t(source.id));
    return value;
}

void NetLogSource::AddToParameters(DictValue& parameters) const { parameters.Set("source_dependency", DescribeNetLogSource(*this)); }

std::optional<DictValue> NetLogSource::DependencyParameters() const {
    if (!IsValid()) return std::nullopt;
    DictValue parameters;
    AddToParameters(parameters);
    return parameters;
}

DictValue NetLogEntry::ToValue() const {
    DictValue value;
    value.Set("time", NetLog::TickCountToString(time));
    value.Set("source", DescribeNetLogSource(source));
    value.Set("type", int32_t(type));
    value.Set("phase", int32_t(phase));
    if (auto built = Parameters()) value.Set("params", std::move(*built));
    return value;
}

void NetLog::AttachObserver(NetLogObserverBase* observer, NetLogDetailLevel detail_level) {
    AutoLock guard(lock_);
    observers_.AddObserver(observer);
    observer->net_log_ = this;
    observer->detail_level_ = detail_level;
    is_capturing_ = true;
}

void NetLog::DetachObserver(NetLogObserverBase* observer) {
    AutoLock guard(lock_);
    observers_.RemoveObserver(observer);
    observer->net_log_ = nullptr;
    observer->detail_level_ = NetLogDetailLevel::Default();
    is_capturing_ = !observers_.empty();
}

void NetLog::AddGlobalEvent(NetLogEventType type, const NetLogParametersCallback& parameters) {
    const NetLogSource source{NetLogSourceType::NONE, NextSourceId()};
    if (IsCapturing()) DispatchEntry(type, source, NetLogEventPhase::PHASE_NONE, parameters);
}

uint32_t NetLog::NextSourceId() {
    uint32_t id = 0;
    while (id == 0) id = last_source_id_.fetch_add(1, std::memory_order_relaxed) + 1;  // 0 is no source, also when the count wraps
    return id;
}

void NetLog::DispatchEntry(NetLogEventType type, NetLogSource source, NetLogEventPhase phase, const NetLogParametersCallback& parameters) {
    const TimeTicks now = TimeTicks::Now();
    AutoLock guard(lock_);
    observers_.ForEach([&](NetLogObserverBase& observer) {
        observer.OnAddEntry({type, source, phase, now, parameters ? &parameters : nullptr, observer.detail_level_});
    });
}

std::string NetLog::TickCountToString(TimeTicks time) {
    return std::to_string(Duration::Microseconds(time.InMicroseconds()).InMilliseconds());
}

static DictValue NumberNamesInOrder(std::initializer_list<const char*> names) {
    DictValue codes;
    int32_t code = 0;
    for (const char* name : names) codes.Set(name, code++);
    return codes;
}

DictValue NetLog::GetEventTypesAsValue() {
    return NumberNamesInOrder({
#define NET_LOG_EVENT(name) #name,
#include "net/base/log/net_log_event_list.inc"
#undef NET_LOG_EVENT
    });
}

DictValue NetLog::GetSourceTypesAsValue() {
    return NumberNamesInOrder({
#define NET_LOG_SOURCE(name) #name,
#include "net/base/log/net_log_source_list.inc"
#undef NET_LOG_SOURCE
    });
}

DictValue NetLog::OneParameter(const char* name, Value value) {
    DictValue parameters;
    parameters.SetAtPath(name, std::move(value));
    return parameters;
}

DictValue BytesTransferredParameters(int byte_count, const char* bytes, NetLogDetailLevel detail_level) {
    DictValue parameters;
    parameters.Set("byte_count", byte_count);
    if (byte_count > 0 && detail_level.IncludesSocketBytes())
        parameters.Set("hex_encoded_bytes", EncodeHexUpper({bytes, size_t(byte_count)}));
    return parameters;
}

BoundNetLog BoundNetLog::Create(NetLog* net_log, NetLogSourceType type) {
    BoundNetLog bound;
    if (!net_log) return bound;
    bound.source_ = {type, net_log->NextSourceId()};
    bound.net_log_ = net_log;
    return bound;
}

}  // namespace net
