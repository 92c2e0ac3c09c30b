#pragma once
#include <cstdint>
#include <string>
#include <vector>

namespace net {

class ProcessDump;

/// Adds up, by name, how much memory tracing itself takes. Belongs to one thread at a time.
class TraceEventMemoryOverhead {
public:
    void Add(const char* name, uint64_t allocated) { Add(name, allocated, allocated); }
    void Add(const char* name, uint64_t allocated, uint64_t resident) { Add({name, 1, allocated, resident}); }
    void AddString(const std::string& text);
    void AddSharedString(const std::string& text);
    void AddSelf();
    void Merge(const TraceEventMemoryOverhead& other);
    /// As one allocator dump for each name, below the given one.
    void WriteInto(const std::string& base_name, ProcessDump& dump) const;

    struct Entry {
        const char* name;  // a literal
        uint64_t count, allocated, resident;
    };
    const std::vector<Entry>& entries() const { return entries_; }

private:
    void Add(const Entry& added);
    std::vector<Entry> entries_;  // a dozen at most
};

}  // namespace net
