/*
 * Keeps a small tally of memory by name and turns it into allocator dumps. Every contribution,
 * whether a text, the tally itself or another tally, goes through the private Add, which either
 * starts an entry or sums into the one of that name. WriteInto then makes one dump per entry, and
 * no two entries share a name.
 */
#include "net/runtime/tracing/trace_memory.h"

#include <algorithm>

#include "net/runtime/tracing/memory_dump.h"

namespace net {

// What a text's buffer takes: allocators give out multiples of 16 bytes, and nothing below 32.
static uint64_t BufferSize(const std::string& text) { return std::max<uint64_t>((text.capacity() + 15) / 16 * 16, 32); }

void TraceEventMemoryOverhead::AddString(const std::string& text) { Add("std::string", BufferSize(text) + sizeof text); }

void TraceEventMemoryOverhead::AddSharedString(const std::string& text) {
    Add("RefCountedString", sizeof text);
    AddString(text);
}

// The size is worked out before Add runs, so an entry that this very call creates is not in it.
void TraceEventMemoryOverhead::AddSelf() { Add("TraceEventMemoryOverhead", sizeof *this + entries_.size() * sizeof(Entry)); }

void TraceEventMemoryOverhead::Merge(const TraceEventMemoryOverhead& other) {
    for (const Entry& entry : other.entries_) Add(entry);
}

void TraceEventMemoryOverhead::Add(const Entry& added) {
    // Compared as text, since equal literals may have different addresses.
    const auto found =
        std::find_if(entries_.begin(), entries_.end(), [&](const Entry& entry) { return std::string_view(entry.name) == added.name; });
    if (found == entries_.end()) return entries_.push_back(added);
    found->count += added.count;
    found->allocated += added.allocated;
    found->resident += added.resident;
}

void TraceEventMemoryOverhead::WriteInto(const std::string& base_name, ProcessDump& dump) const {
    for (const Entry& entry : entries_) {
        AllocatorDump& allocator = dump.CreateAllocatorDump(base_name + "/" + entry.name);
        allocator.AddScalar("size", "bytes", entry.allocated);
        allocator.AddScalar("resident_size", "bytes", entry.resident);
        allocator.AddScalar("objects_count", "objects", entry.count);
    }
}

}  // namespace net
