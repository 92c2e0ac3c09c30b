#pragma once
#include "platform/base/data.h"
#include "platform/base/object.h"
#include "platform/base/result.h"

namespace dulm {

/// Gives bytes one after the other: `open`, `read` again and again, `close`. For one thread at a time.
class NSInputStream : public NSObject {
public:
    static std::shared_ptr<NSInputStream> fromData(Data data);
    static std::shared_ptr<NSInputStream> fromFile(const std::string& path);

    virtual void open() = 0;
    /// How many bytes were read, 0 at the end; -1 when the stream isn't open or has failed. Waits for bytes if it must.
    virtual int64_t read(void* into, size_t atMost) = 0;
    virtual bool hasBytesAvailable() = 0;  // true also when only a read can tell
    virtual void close() = 0;
    virtual NSError streamError() const { return {}; }  // why it failed
};

}  // namespace dulm
