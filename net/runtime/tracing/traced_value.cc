#include "net/runtime/tracing/traced_value.h"

namespace net {

void TracedValue::AppendAsTraceFormat(std::string& output) const {
    std::string text;
    WriteValueAsJSON(values_, text);
    output += text;
}

void TracedValue::EstimateTraceMemoryOverhead(TraceEventMemoryOverhead& overhead) const {
    std::string text;
    AppendAsTraceFormat(text);
    overhead.Add("TracedValue", sizeof *this + text.size());  // as long as its text, or nearly so
}

}  // namespace net
