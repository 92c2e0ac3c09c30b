#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string>

#include "net/vcdiff/address_cache.h"
#include "net/vcdiff/instruction_reader.h"

namespace net::vcdiff {

class VCDiffHeaderParser;

/// Versions of the format. The extended one has checksums and interleaved windows.
inline constexpr uint8_t kStandardFormat = 0x00, kExtendedFormat = 'S';

/// What the windows of one delta file share with each other and with the decoder that feeds them.
struct DeltaFileState {
    std::span<const uint8_t> dictionary;
    uint8_t format_version = 0;
    bool allow_vcd_target = true;
    std::optional<VCDiffAddrCache> address_cache;  // there once the file header has been read

    /// What has been decoded, as far as output or later COPYs need it.
    std::string decoded_target;

    std::optional<uint64_t> planned_target_size;
    uint64_t total_target_window_sizes = 0;
};

/// The window of a delta file that is being decoded, or the next one. Standard windows are decoded when all their
/// bytes are there. Interleaved ones, which only the extended format has, are decoded as their bytes come.
class VCDiffDeltaFileWindow {
public:
    explicit VCDiffDeltaFileWindow(DeltaFileState& file) : file_(file) {}

    /// Makes ready for the next window.
    void Reset();

    void UseDefaultCodeTable() { reader_.UseDefaultCodeTable(); }
    bool UseCodeTable(const VCDiffCodeTable& table, uint8_t largest_mode) { return reader_.UseCodeTable(table, largest_mode); }

    /// Appends to the decoded target. kEndOfData: call again with what is left unparsed of the input and more.
    int DecodeWindow(VCDiffChunk& input);

    bool IsOpen() const { return found_header_; }
    size_t MissingBytes() const { return found_header_ ? target_length_ - DecodedSize() : 0; }

private:
    struct Header {
        uint8_t indicator = 0;
        uint64_t source_length = 0, source_position = 0, encoding_length = 0, target_length = 0;
        uint64_t data_length = 0, instructions_length = 0, addresses_length = 0;
        std::optional<uint32_t> checksum;
        uint64_t SectionsLength() const { return data_length + instructions_length + addresses_length; }
    };
    int ReadHeader(VCDiffChunk& input);
    int ParseHeader(VCDiffHeaderParser& parser, Header& header) const;
    bool CheckSource(uint8_t indicator, uint64_t length, uint64_t position) const;
    bool CheckSizeLimits(uint64_t target_length) const;
    int DecodeBody(VCDiffChunk& input);
    int DecodeInstructions();
    int DecodeCopy(size_t size, uint8_t mode);
    bool CheckChecksum() const;
    void SetInterleavedSection(const VCDiffChunk& input);

    bool IsInterleaved() const { return addresses_ == &instructions_; }
    size_t DecodedSize() const { return file_.decoded_target.size() - target_start_; }

    DeltaFileState& file_;
    bool found_header_ = false;
    std::span<const uint8_t> source_segment_;
    size_t target_start_ = 0;  // in the decoded target
    size_t target_length_ = 0;
    std::optional<uint32_t> checksum_;

    // An interleaved window has one section for all.
    VCDiffChunk instructions_, own_data_, own_addresses_;
    VCDiffChunk* data_ = &own_data_;
    VCDiffChunk* addresses_ = &own_addresses_;
    size_t interleaved_bytes_expected_ = 0;
    VCDiffInstructionReader reader_;
};

}  // namespace net::vcdiff
