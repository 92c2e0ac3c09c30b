/*
 * Reads and writes whole buffers and records at an offset of a file, and takes a short transfer
 * for a failure. Records travel as their bytes in memory, so their layout, padding included, is
 * the file format.
 */
#pragma once
#include <string_view>

#include "net/runtime/files/file.h"

namespace net {

// All of it, or false.
inline bool WriteAll(File& file, int64_t offset, std::string_view bytes) {
    return bytes.size() <= INT32_MAX && file.Write(offset, bytes.data(), int(bytes.size())) == int(bytes.size());
}
// The caller sizes the buffer beforehand; that size is the number of bytes wanted.
inline bool ReadAll(File& file, int64_t offset, std::string& bytes) {
    return bytes.size() <= INT32_MAX && file.Read(offset, bytes.data(), int(bytes.size())) == int(bytes.size());
}

template <class Record>
bool WriteRecord(File& file, int64_t offset, const Record& record) {
    return WriteAll(file, offset, {reinterpret_cast<const char*>(&record), sizeof record});
}
template <class Record>
bool ReadRecord(File& file, int64_t offset, Record& record) {
    return file.Read(offset, reinterpret_cast<char*>(&record), sizeof record) == int(sizeof record);
}

}  // namespace net
