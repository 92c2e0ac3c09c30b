#pragma once
#include "platform/base/data.h"
#include "platform/base/object.h"
#include "platform/base/result.h"

namespace dulm {

/// An open file: reads and writes at its position, which moves along. For one thread at a time; closes when it goes away.
class NSFileHandle : public NSObject {
public:
    enum class Open {
        Reading,
        Updating,       // reading and writing; the file exists
        UpdatingOrNew,  // the same; the file is made when it is missing
        Appending,      // writing only, always at the end; made when missing
    };
    /// A new file may be used by its owner alone, unless the mode says otherwise.
    static Result<std::shared_ptr<NSFileHandle>> open(const std::string& path, Open how, unsigned mode = 0600);
    static std::shared_ptr<NSFileHandle> standardOutput();
    static std::shared_ptr<NSFileHandle> standardError();

    NSFileHandle(int descriptor, std::string path, bool closes = true);
    ~NSFileHandle() override;

    /// When it fails, a part may have been written.
    Result<> write(std::string_view bytes);
    Result<> write(const Data& data) { return write(data.view()); }
    Result<Data> read(size_t atMost = SIZE_MAX);  // up to the end of the file; nothing when it is there already
    Result<uint64_t> seek(uint64_t offset);
    Result<uint64_t> seekToEnd();  // the file's length
    Result<uint64_t> offset();
    Result<> truncate(uint64_t length);  // and moves to that offset
    Result<> flush();                    // to the disk
    void close();                        // every call after it fails

private:
    Result<uint64_t> move(int64_t offset, int from);
    int descriptor_;
    const std::string path_;
    const bool closes_;
};

}  // namespace dulm
