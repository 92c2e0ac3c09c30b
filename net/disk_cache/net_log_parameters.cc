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

DictValue SparseRangeLogParameters(int64_t offset, int length_or_error) {
    DictValue parameters;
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
