#pragma once
#include <cstdint>
#include <string>

namespace net::vcdiff {

/// Version 0 is the standard format, 'S' the extended one.
std::string DeltaFileHeader(char version);

/// Writes one window of a delta file, instruction by instruction; its lengths fit unless a test spoils them.
struct DeltaWindow {
    static constexpr uint8_t kFromDictionary = 1, kFromTarget = 2, kChecksum = 4;

    DeltaWindow& Add(const std::string& text);
    DeltaWindow& Run(size_t size, char byte);
    /// The address counts from the start of the source segment.
    DeltaWindow& Copy(size_t size, uint64_t address, uint8_t mode = 0);

    std::string Bytes() const;

    uint8_t indicator = kFromDictionary;
    uint64_t source_length = 0, source_position = 0;
    uint64_t target_length = 0;
    uint8_t delta_indicator = 0;
    int extra_encoding_length = 0;
    uint32_t checksum = 0;
    bool interleaved = false;
    std::string data, instructions, addresses;
    std::string stream;  // the same, interleaved

private:
    void Put(const std::string& instruction, const std::string& data, const std::string& address);
    std::string EncodeAddress(uint64_t address, uint8_t& mode);

    uint64_t near_[4] = {}, same_[768] = {};
    int next_near_ = 0;
};

}  // namespace net::vcdiff
