#pragma once
#include "platform/base/data.h"
#include "platform/base/object.h"
#include "platform/base/result.h"

namespace dulm {

/// Takes bytes one after the other: `open`, `write` again and again, `close`. For one thread at a time.
class NSOutputStream : public NSObject {
public:
    static std::shared_ptr<NSOutputStream> toFile(const std::string& path, bool append = false);
    static std::shared_ptr<NSOutputStream> toMemory();

    virtual void open() = 0;
    /// How many bytes were taken, in the order given; -1 when the stream isn't open or has failed.
    virtual int64_t write(const void* bytes, size_t count) = 0;
    virtual void close() = 0;
    virtual NSError streamError() const { return {}; }  // why it failed
    virtual Data data() const { return {}; }            // what a stream to memory has taken so far
};

}  // namespace dulm
