#pragma once
#include <array>
#include <cstdint>
#include <string>

namespace net::vcdiff {

enum VCDiffInstructionType : uint8_t { kNoop, kAdd, kRun, kCopy };

std::string VCDiffInstructionName(uint8_t type);

/// Says which one or two instructions each opcode stands for. A size of 0 means that the size follows the opcode.
/// Files that bring a table of their own transmit it in just this layout.
struct VCDiffCodeTable {
    std::array<uint8_t, 256> type1{}, type2{}, size1{}, size2{}, mode1{}, mode2{};

    /// Logs each fault it finds. `largest_mode` is that of the address cache used along with the table.
    bool Validate(uint8_t largest_mode) const;
};
static_assert(sizeof(VCDiffCodeTable) == 1536);

/// The table of all files that bring none.
extern const VCDiffCodeTable kDefaultCodeTable;

}  // namespace net::vcdiff
