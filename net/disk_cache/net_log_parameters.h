#pragma once
#include <cstdint>
#include <string_view>

#include "net/base/log/net_log.h"

// How the caches' entries show in the event log, the same at every level of detail:
//
//     net_log_.LogBeginWithParameters(type, [&](NetLogDetailLevel) { return SimpleEntryConstructionParameters(hash_); });

namespace net {

DictValue DiskCacheEntryCreationParams(std::string_view key, bool created);  // not created: opened

DictValue EntryTransferParameters(int stream, int offset, int length, bool truncate = false);  // of a read or write
DictValue EntryTransferResultParameters(int result);
DictValue SparseTransferParameters(int64_t offset, int length);
DictValue SparseChildParameters(const NetLogSource& child, int length);  // the part of it that falls to one child
DictValue SparseRangeLogParameters(int64_t offset, int length_or_error);

DictValue SimpleEntryConstructionParameters(uint64_t entry_hash);
DictValue SimpleEntryCreationParameters(std::string_view key, int result);  // of opening or creating

}  // namespace net
