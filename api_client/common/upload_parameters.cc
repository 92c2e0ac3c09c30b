/*
 * Measures and reads the bytes of an upload; where several sources are set, both methods prefer
 * `data` to `fileURL` and that to `fileHandle`.
 */
#include "api_client/common/upload_parameters.h"

#include "platform/storage/file_manager.h"

namespace dulm {

uint64_t UploadParameters::length() const {
    if (data) return data->size();
    if (!fileURL) return fileHandle ? fileHandle->seekToEnd().valueOr(0) : 0;
    const auto attributes = NSFileManager::defaultManager().attributes(fileURL.path());
    return attributes ? attributes->size : 0;
}

Result<Data> UploadParameters::bytes() const {
    if (data) return *data;
    if (!fileHandle || fileURL) return NSFileManager::defaultManager().read(fileURL.path());
    // `length` leaves the handle at its end, and a read would go on from there.
    if (const auto start = fileHandle->seek(0); !start) return start.error();
    return fileHandle->read();
}

}  // namespace dulm
