#pragma once
#include "net/runtime/tracing/trace_event.h"
#include "net/runtime/values.h"

namespace net {

/// Nested values as one argument of a trace event: `std::make_shared<TracedValue>(values)`. Its text is JSON.
class TracedValue : public TraceArgumentValue {
public:
    explicit TracedValue(DictValue values) : values_(std::move(values)) {}
    const DictValue& ToValue() const { return values_; }
    void AppendAsTraceFormat(std::string& output) const override;
    void EstimateTraceMemoryOverhead(TraceEventMemoryOverhead& overhead) const override;

private:
    const DictValue values_;
};

}  // namespace net
