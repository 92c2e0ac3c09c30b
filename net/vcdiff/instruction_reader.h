#pragma once
#include <cstdint>
#include <memory>

#include "net/vcdiff/chunk.h"
#include "net/vcdiff/code_table.h"

namespace net::vcdiff {

struct VCDiffInstruction {
    // The types of the code table, and these two.
    static constexpr uint8_t kInvalid = 4, kNoMoreData = 5;

    uint8_t type = kNoop;
    uint8_t mode = 0;
    int32_t size = 0;
};

/// Walks the instructions section of a window. An opcode may stand for two instructions; they come one by one. The
/// last instruction can be given back, to be read again when the bytes it needs have come.
class VCDiffInstructionReader {
public:
    /// Begins a window. The section is borrowed, and its position moved.
    void Init(VCDiffChunk& section);

    /// Goes on with more bytes of the same section, now that the chunk has been set to them.
    void Resume() { last_start_ = section_->ParsedSize(); }

    /// For all windows from now on. False for an invalid table, which is not taken.
    void UseDefaultCodeTable() { table_ = &kDefaultCodeTable; }
    bool UseCodeTable(const VCDiffCodeTable& table, uint8_t largest_mode);

    VCDiffInstruction GetNextInstruction();
    void UnGetInstruction();

private:
    static constexpr int kNonePending = 256;

    const VCDiffCodeTable* table_ = &kDefaultCodeTable;
    std::unique_ptr<const VCDiffCodeTable> own_table_;
    VCDiffChunk* section_ = nullptr;
    size_t last_start_ = 0;
    // The opcode whose second instruction comes next, now and before the last instruction was taken.
    int pending_ = kNonePending, last_pending_ = kNonePending;
};

}  // namespace net::vcdiff
