/*
 * Builds the dictionaries that go into the event log with the caches' events. The functions share
 * no state; for a transfer, one describes what was asked when the event begins and another the
 * result when it ends.
 */
#include "net/disk_cache/net_log_parameters.h"

#include "net/base/net_errors.h"
#include "platform/base/format.h"

namespace net {

DictValue DiskCacheEntryCreationParams(std::string_view key, bool created) {
    DictValue parameters;
    parameters.Set("key", key);
    parameters.Set("created", created);
    return parameters;
}

DictValue EntryTransferParameters(int stream, int offset, int length, bool truncate) {
    DictValue parameters;
    parameters.Set("index", stream);
    parameters.Set("offset", offset);
    parameters.Set("buf_len", length);
    // Left out when false, so reads, which don't pass it, show no such field.
    if (truncate) parameters.Set("truncate", true);
    return parameters;
}

DictValue EntryTransferResultParameters(int result) {
    DictValue parameters;
    // One number under two names: -4 is logged as net_error, 0 and more as bytes_copied.
    parameters.Set(result < 0 ? "net_error" : "bytes_copied", result);
    return parameters;
}

DictValue SparseTransferParameters(int64_t offset, int length) {
    DictValue parameters;
    // As text, since a JSON number read as a double is exact only up to 2^53.
    parameters.Set("offset", std::to_string(offset));
    parameters.Set("buff_len", length);
    return parameters;
}

DictValue SparseChildParameters(const NetLogSource& child, int length) {
    DictValue parameters;
    child.AddToParameters(parameters);
    parameters.Set("child_len", length);
    return parameters;
}

DictValue SparseRangeLogParameters(int64_t offset, int length_or_error) {
    DictValue parameters;
    // Zero, when nothing was found, goes the other way and is logged as net_error 0.
    if (length_or_error > 0) {
        parameters.Set("length", length_or_error);
        parameters.Set("start", std::to_string(offset));
    } else {
        parameters.Set("net_error", length_or_error);
    }
    return parameters;
}

DictValue SimpleEntryConstructionParameters(uint64_t entry_hash) {
    DictValue parameters;
    // By printf's rules the width of 16 includes the 0x, so 1 becomes 0x00000000000001.
    parameters.Set("entry_hash", dulm::format("%#016llx", entry_hash));
    return parameters;
}

DictValue SimpleEntryCreationParameters(std::string_view key, int result) {
    DictValue parameters;
    parameters.Set("net_error", result);
    if (result == OK) parameters.Set("key", key);
    return parameters;
}

}  // namespace net
