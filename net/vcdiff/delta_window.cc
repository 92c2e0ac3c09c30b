/*
 * Decodes one window at a time: DecodeWindow() reads and checks the header, then runs the
 * instructions, which append to the decoded target shared through file_. A standard window has
 * three sections and is opened only when all of it has come. An interleaved one mixes
 * instructions, data and addresses in one stream and may be decoded over many calls, going on
 * where the input ended. Success closes the window and sets the start of the next; kEndOfData asks
 * for more input; after kError the caller has to reset.
 */
#include "net/vcdiff/delta_window.h"

#include <zlib.h>

#include <algorithm>

#include "net/runtime/logging.h"
#include "net/vcdiff/header_parser.h"

namespace net::vcdiff {
namespace {

// 67108864 bytes; a file or window of exactly this size is accepted.
constexpr uint64_t kMaximumTargetFileSize = 64 << 20;
constexpr uint64_t kMaximumTargetWindowSize = 64 << 20;
// A standard window is held until all of it has come. No encoder needs more bytes than twice the text it encodes.
constexpr uint64_t kMaximumHeldWindowSize = 2 * kMaximumTargetWindowSize;

constexpr uint8_t kSourceFromDictionary = 0x01, kSourceFromTarget = 0x02, kHasChecksum = 0x04;
// Covers one bit for each of the three sections; any of them set makes the header fail.
constexpr uint8_t kCompressedSections = 0x07;

}  // namespace

// Closes the window and starts the next one at the present end of the text. The two pointers must
// return to the window's own chunks, because an interleaved window turns both to instructions_.
void VCDiffDeltaFileWindow::Reset() {
    found_header_ = false;
    source_segment_ = {};
    target_start_ = file_.decoded_target.size();
    target_length_ = 0;
    checksum_.reset();
    instructions_ = own_data_ = own_addresses_ = VCDiffChunk();
    data_ = &own_data_;
    addresses_ = &own_addresses_;
    interleaved_bytes_expected_ = 0;
}

int VCDiffDeltaFileWindow::DecodeWindow(VCDiffChunk& input) {
    // Only an interleaved window can be met here with its header already read. A standard one
    // ends, well or badly, in the same call that opens it.
    if (!found_header_) {
        if (const int result = ReadHeader(input); result != kSuccess) return result;
        // The cache starts afresh with each window but must keep its contents when an interleaved
        // window goes on, so this is not done on resuming.
        if (!file_.address_cache->Init()) {
            LogError("Error initializing address cache");
            return kError;
        }
    } else {
        // The chunk of the last call points to input that may be gone by now, so it is replaced
        // before the reader goes on.
        SetInterleavedSection(input);
        reader_.Resume();
    }
    const int result = DecodeBody(input);
    if (result == kSuccess) Reset();
    return result;
}

// Moves input and changes the window only when the header is good and, for a standard window, all
// sections are there. Until then each call parses the header again from its first byte.
int VCDiffDeltaFileWindow::ReadHeader(VCDiffChunk& input) {
    VCDiffHeaderParser parser(input.Unparsed());
    Header header;
    if (const int result = ParseHeader(parser, header); result != kSuccess) return result;

    const bool interleaved = file_.format_version == kExtendedFormat && header.data_length == 0 && header.addresses_length == 0;
    const std::span<const uint8_t> sections = input.Unparsed().subspan(parser.ParsedSize());
    // Asked before waiting, so a header alone cannot make the caller gather more than 128 MiB. An
    // interleaved window is used up as it comes and needs no such limit.
    if (!interleaved && header.SectionsLength() > kMaximumHeldWindowSize) {
        LogError("Length of the delta encoding (" + std::to_string(header.encoding_length) + ") exceeds limit of " +
                 std::to_string(kMaximumHeldWindowSize) + " bytes");
        return kError;
    }
    if (!interleaved && sections.size() < header.SectionsLength()) return kEndOfData;

    input.Advance(parser.ParsedSize());
    if (interleaved) {
        // In an interleaved window this one section holds everything. It may be longer than the
        // input at hand, so the bytes still due are counted.
        interleaved_bytes_expected_ = header.instructions_length;
        SetInterleavedSection(input);
        // Data and addresses now come from the instruction stream itself, and all three share one
        // read position.
        data_ = addresses_ = &instructions_;
    } else {
        // The sections follow each other as data, instructions, addresses.
        own_data_ = VCDiffChunk(sections.first(header.data_length));
        instructions_ = VCDiffChunk(sections.subspan(header.data_length, header.instructions_length));
        own_addresses_ = VCDiffChunk(sections.subspan(header.data_length + header.instructions_length, header.addresses_length));
    }
    reader_.Init(instructions_);

    // With room for the whole window, COPYs can read from the decoded target while they append to it.
    file_.decoded_target.reserve(target_start_ + header.target_length);
    // Must come after the reserve, which may move the text that a source segment from the target
    // points into.
    const auto source = header.indicator & kSourceFromTarget ? AsBytes(file_.decoded_target) : file_.dictionary;
    source_segment_ = source.subspan(header.source_position, header.source_length);
    found_header_ = true;
    target_length_ = header.target_length;
    checksum_ = header.checksum;
    // Counted when the window opens, before its text exists. A total that equals the planned size
    // therefore means a finished table only once the window is closed.
    file_.total_target_window_sizes += header.target_length;
    return kSuccess;
}

int VCDiffDeltaFileWindow::ParseHeader(VCDiffHeaderParser& parser, Header& header) const {
    header.indicator = parser.ParseByte();
    if (header.indicator & (kSourceFromDictionary | kSourceFromTarget)) {
        header.source_length = parser.ParseInt32("source segment length");
        header.source_position = parser.ParseInt32("source segment position");
        if (parser.Result() != kSuccess) return parser.Result();
    }
    // Asked before the remaining fields, so a bad source is refused even when those have not come
    // yet.
    if (!CheckSource(header.indicator, header.source_length, header.source_position)) return kError;

    header.encoding_length = parser.ParseInt32("length of the delta encoding");
    // The encoding length counts from here, behind its own field.
    const uint64_t encoding_start = parser.ParsedSize();
    header.target_length = parser.ParseInt32("size of the target window");
    if (parser.Result() != kSuccess) return parser.Result();
    if (!CheckSizeLimits(header.target_length)) return kError;

    if (parser.ParseByte() & kCompressedSections) {
        LogError("Secondary compression of delta file sections is not supported");
        return kError;
    }
    header.data_length = parser.ParseInt32("length of data for ADDs and RUNs");
    header.instructions_length = parser.ParseInt32("length of instructions section");
    header.addresses_length = parser.ParseInt32("length of addresses for COPYs");
    if (file_.format_version == kExtendedFormat && (header.indicator & kHasChecksum))
        header.checksum = parser.ParseUInt32("Adler32 checksum value");
    if (parser.Result() != kSuccess) return parser.Result();

    // Both sides are the end of the window as an offset from its first byte. With an encoding
    // length of 268435465 that counts from offset 6, and 15 header bytes before sections of
    // 268435456 bytes, both give 268435471.
    if (encoding_start + header.encoding_length == parser.ParsedSize() + header.SectionsLength()) return kSuccess;
    LogError("The length of the delta encoding does not match the size of the header plus the sizes of the data sections");
    return kError;
}

bool VCDiffDeltaFileWindow::CheckSource(uint8_t indicator, uint64_t length, uint64_t position) const {
    const bool from_target = indicator & kSourceFromTarget;
    if (from_target && (indicator & kSourceFromDictionary)) {
        LogError("Win_Indicator must not have both VCD_SOURCE and VCD_TARGET set");
        return false;
    }
    if (from_target && !file_.allow_vcd_target) {
        LogError("Delta file contains VCD_TARGET flag, which is not allowed by current decoder settings");
        return false;
    }
    const uint64_t bound = from_target ? file_.decoded_target.size() : file_.dictionary.size();
    // An empty segment may stand right at the end of its source, a filled one must start before
    // it. With 16 dictionary bytes, position 16 passes with length 0 but not with length 1, and
    // position 1 with length 16 fails because it ends at 17. The 64-bit sum cannot wrap, as both
    // values come from 32-bit fields.
    if (length <= bound && (position < bound || length == 0) && position + length <= bound) return true;

    const std::string boundary =
        std::string(from_target ? "current target position" : "end of dictionary") + " (" + std::to_string(bound) + ")";
    if (length > bound) {
        LogError("Source segment length (" + std::to_string(length) + ") is larger than " + (from_target ? "target file" : "dictionary") +
                 " (" + std::to_string(bound) + ")");
    } else if (position >= bound && length != 0) {
        LogError("Source segment position (" + std::to_string(position) + ") is past " + boundary);
    } else {
        LogError("Source segment end position (" + std::to_string(position + length) + ") is past " + boundary);
    }
    return false;
}

bool VCDiffDeltaFileWindow::CheckSizeLimits(uint64_t target_length) const {
    if (target_length > kMaximumTargetWindowSize) {
        LogError("Length of target window (" + std::to_string(target_length) + ") exceeds limit of " +
                 std::to_string(kMaximumTargetWindowSize) + " bytes");
        return false;
    }
    const uint64_t total = file_.total_target_window_sizes;
    auto exceeds = [&](uint64_t limit, const char* name) {
        // Every window counted in total has passed this check, so total is at most limit and the
        // difference cannot wrap. After 64 MiB it is 0, and only empty windows still fit.
        if (target_length <= limit - total) return false;
        LogError("Length of target window (" + std::to_string(target_length) + " bytes) plus previous windows (" + std::to_string(total) +
                 " bytes) would exceed " + name + " of " + std::to_string(limit) + " bytes");
        return true;
    };
    if (file_.planned_target_size && exceeds(*file_.planned_target_size, "planned size")) return false;
    return !exceeds(kMaximumTargetFileSize, "maximum target file size");
}

// Ends the chunk where the window or the input ends, whichever comes first, so bytes of the next
// window are not taken for instructions.
void VCDiffDeltaFileWindow::SetInterleavedSection(const VCDiffChunk& input) {
    instructions_ = VCDiffChunk(input.Unparsed().first(std::min(input.UnparsedSize(), interleaved_bytes_expected_)));
}

int VCDiffDeltaFileWindow::DecodeBody(VCDiffChunk& input) {
    const int result = DecodeInstructions();
    if (result == kError) return kError;
    if (IsInterleaved()) {
        // Bytes that were used leave the input and the count of those due. An instruction that was
        // cut short stays in the input and comes again with the next piece.
        input.Advance(instructions_.ParsedSize());
        interleaved_bytes_expected_ -= instructions_.ParsedSize();
    }
    // With 5 bytes due and 3 at hand, 2 can still come and the window waits. With all 5 at hand,
    // an ADD of 10 bytes can never be completed and fails.
    if (result == kEndOfData) {
        // An instruction that the end of the section cuts off will never be complete.
        if (IsInterleaved() && interleaved_bytes_expected_ > instructions_.UnparsedSize()) return kEndOfData;
        LogError("End of data reached while decoding VCDIFF delta file");
        return kError;
    }

    if (!CheckChecksum()) return kError;
    // Bytes that are due but have not come count as excess too, so the verdict is the same for all
    // piece sizes.
    if (!instructions_.Empty() || (IsInterleaved() && interleaved_bytes_expected_)) {
        LogError("Excess instructions and sizes left over after decoding target window");
        return kError;
    }
    // Data and addresses shared the instruction chunk, which has just been found empty.
    if (IsInterleaved()) return kSuccess;
    if (!data_->Empty()) {
        LogError("Excess ADD/RUN data left over after decoding target window");
        return kError;
    }
    if (!addresses_->Empty()) {
        LogError("Excess COPY addresses left over after decoding target window");
        return kError;
    }
    // ReadHeader() has already taken the header off the input; the three sections follow here.
    input.Advance(data_->ParsedSize() + instructions_.ParsedSize() + addresses_->ParsedSize());
    return kSuccess;
}

// Appends until the window is full. An instruction is carried out as a whole or not at all:
// missing data or a missing address is noticed before anything is appended, and the instruction
// goes back to the reader for the next call.
int VCDiffDeltaFileWindow::DecodeInstructions() {
    std::string& target = file_.decoded_target;
    while (DecodedSize() < target_length_) {
        const VCDiffInstruction instruction = reader_.GetNextInstruction();
        const size_t size = instruction.size;
        if (instruction.type == VCDiffInstruction::kNoMoreData) return kEndOfData;
        if (instruction.type == VCDiffInstruction::kInvalid) return kError;
        // Compared with the room that is left, so no sum can wrap. This also keeps every append
        // within the space reserved for the window, on which a source segment inside the same
        // string depends.
        if (size > target_length_ - DecodedSize()) {
            LogError(VCDiffInstructionName(instruction.type) + " with size " + std::to_string(size) + " plus existing " +
                     std::to_string(DecodedSize()) + " bytes of target data exceeds length of target window (" +
                     std::to_string(target_length_) + " bytes)");
            return kError;
        }
        int result = kSuccess;
        if (instruction.type == kCopy) {
            result = DecodeCopy(size, instruction.mode);
        } else if (const size_t needed = instruction.type == kAdd ? size : 1; data_->UnparsedSize() < needed) {
            result = kEndOfData;
        } else {
            const char* bytes = reinterpret_cast<const char*>(data_->Unparsed().data());
            if (instruction.type == kAdd)
                target.append(bytes, size);
            else
                target.append(size, *bytes);
            data_->Advance(needed);
        }
        if (result == kEndOfData) reader_.UnGetInstruction();
        if (result != kSuccess) return result;
    }
    return kSuccess;
}

int VCDiffDeltaFileWindow::DecodeCopy(size_t size, uint8_t mode) {
    std::string& target = file_.decoded_target;
    // Addresses run through the source segment and then through this window's output, so the
    // present position is the sum of both sizes.
    const int64_t address = file_.address_cache->DecodeAddress(int64_t(source_segment_.size() + DecodedSize()), mode, *addresses_);
    if (address == kEndOfData) return kEndOfData;
    if (address < 0) {
        LogError("Unable to decode address for COPY");
        return kError;
    }
    size_t from = address;
    // A COPY may start in the source and run on into the output. With 8 source bytes, 10 bytes
    // from address 0 are 8 from here and 2 from the loop below.
    if (from < source_segment_.size()) {
        const std::span<const uint8_t> bytes = source_segment_.subspan(from, std::min(size, source_segment_.size() - from));
        target.append(reinterpret_cast<const char*>(bytes.data()), bytes.size());
        size -= bytes.size();
        from = source_segment_.size();
    }
    // A copy may read what it has just written: it then repeats the bytes between its source and the end.
    from += target_start_ - source_segment_.size();
    // Take 16 source bytes, 12 bytes decoded in the first window and a COPY of 12 from address 24.
    // from becomes 24 - 16 = 8; the first round appends 12 - 8 = 4 bytes, the second 16 - 8 = 8.
    // No round reads past what is already written, so source and destination never overlap within
    // one append.
    while (size > 0) {
        const size_t count = std::min(size, target.size() - from);
        target.append(target.data() + from, count);
        size -= count;
    }
    return kSuccess;
}

bool VCDiffDeltaFileWindow::CheckChecksum() const {
    // A window that carries no checksum passes unchecked.
    if (!checksum_) return true;
    // The format starts both sums from 0, where Adler-32 proper starts the first from 1.
    const std::span<const uint8_t> window = AsBytes(file_.decoded_target).subspan(target_start_);
    if (adler32(0, window.data(), uInt(window.size())) == *checksum_) return true;
    LogError("Target data does not match checksum; this could mean that the wrong dictionary was used");
    return false;
}

}  // namespace net::vcdiff
