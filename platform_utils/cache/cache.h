#pragma once
#include "platform/base/value.h"

namespace dulm {

/// Keeps things under keys for as long as it has room for them.
class VRNCache {
public:
    virtual ~VRNCache() = default;
    virtual Value objectForKey(const std::string& key) = 0;  // null: there is none (any more)
    virtual void setObject(const Value& object, const std::string& key) = 0;
    virtual void removeObjectForKey(const std::string& key) = 0;
    virtual void removeAllObjects() = 0;
    void flush() { removeAllObjects(); }
    virtual std::vector<std::string> allKeys() const = 0;  // in no particular order
    virtual uint64_t cacheSize() const = 0;                // in the cache's own unit
    virtual uint64_t count() const = 0;
};

}  // namespace dulm
