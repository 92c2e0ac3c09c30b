/*
 * Turns opcodes into single instructions by table lookup. Init binds a section; each
 * GetNextInstruction first remembers where it stands, then takes the waiting second half of an
 * opcode or a new byte. UnGetInstruction goes back to that remembered place, so only one step can
 * be undone.
 */
#include "net/vcdiff/instruction_reader.h"

#include "net/runtime/logging.h"

namespace net::vcdiff {

void VCDiffInstructionReader::Init(VCDiffChunk& section) {
    section_ = &section;
    last_start_ = section.ParsedSize();
    pending_ = last_pending_ = kNonePending;
}

bool VCDiffInstructionReader::UseCodeTable(const VCDiffCodeTable& table, uint8_t largest_mode) {
    if (!table.Validate(largest_mode)) return false;
    // Keeps its own copy, so the caller's table may go away; a refused one leaves the current
    // table in place.
    own_table_ = std::make_unique<VCDiffCodeTable>(table);
    table_ = own_table_.get();
    return true;
}

VCDiffInstruction VCDiffInstructionReader::GetNextInstruction() {
    if (!section_) {
        LogError("Internal error: GetNextInstruction() called before Init()");
        return {VCDiffInstruction::kInvalid};
    }
    last_start_ = section_->ParsedSize();
    // The position alone would not do: a second half takes no opcode byte, so going back must also
    // bring back pending_.
    last_pending_ = pending_;

    VCDiffInstruction instruction;
    do {
        if (pending_ != kNonePending) {
            instruction = {table_->type2[pending_], table_->mode2[pending_], table_->size2[pending_]};
            pending_ = kNonePending;
        } else {
            if (section_->Empty()) return {VCDiffInstruction::kNoMoreData};
            const uint8_t opcode = section_->Unparsed().front();
            section_->Advance(1);
            if (table_->type2[opcode] != kNoop) pending_ = opcode;
            instruction = {table_->type1[opcode], table_->mode1[opcode], table_->size1[opcode]};
        }
    } while (instruction.type == kNoop);

    if (instruction.size == 0) {
        const int64_t size = ReadBigEndianVarint32(*section_);
        if (size == kError) {
            LogError("Instruction size is not a valid variable-length integer");
            return {VCDiffInstruction::kInvalid};
        }
        if (size == kEndOfData) {
            // Without this the opcode would be lost, and a retry would take size bytes for an
            // opcode.
            UnGetInstruction();
            return {VCDiffInstruction::kNoMoreData};
        }
        instruction.size = int32_t(size);
    }
    return instruction;
}

void VCDiffInstructionReader::UnGetInstruction() {
    section_->SetPosition(last_start_);
    pending_ = last_pending_;
}

}  // namespace net::vcdiff
