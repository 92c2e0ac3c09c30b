/*
 * Takes a delta in pieces, keeps what cannot be parsed yet and hands on the text as it becomes
 * known. DecodePiece() passes its input to Decode(), which reads the file header once, then a
 * custom code table if the header asks for one, then window after window. On that path kEndOfData
 * is no failure: the unread bytes wait in unparsed_ and are tried again with the next piece. The
 * window decoder works on the same file_, which holds the decoded text and the size totals.
 * Failing and finishing both lead back to the state before StartDecoding().
 */
#include "net/vcdiff/delta_stream_decoder.h"

#include <cstring>

#include "net/runtime/logging.h"
#include "net/vcdiff/delta_window.h"
#include "net/vcdiff/header_parser.h"

namespace net::vcdiff {
namespace {

constexpr uint8_t kMagic[] = {'V' | 0x80, 'C' | 0x80, 'D' | 0x80};
constexpr size_t kFileHeaderSize = 5;
constexpr uint8_t kSecondaryCompression = 0x01, kCustomCodeTable = 0x02;

}  // namespace

class DeltaStreamDecoderImpl {
public:
    void StartDecoding(std::span<const uint8_t> dictionary);
    bool DecodePiece(std::span<const uint8_t> piece, DeltaOutput& output);
    bool FinishDecoding();
    void SetAllowVcdTarget(bool allow);

private:
    void Reset();
    int Decode(VCDiffChunk& input, DeltaOutput& output);
    int ReadFileHeader(VCDiffChunk& input);
    int ReadCustomCodeTableHeader(VCDiffChunk& input);
    int ReadCustomCodeTable(VCDiffChunk& input);
    // Without a planned size the optional is empty and equals no number, so this is false for an
    // ordinary file.
    bool HasReachedPlannedSize() const { return file_.planned_target_size == file_.total_target_window_sizes; }
    bool IsComplete() const;
    void Flush(DeltaOutput& output);
    void EmitNewOutput(DeltaOutput& output);

    bool started_ = false;
    std::string unparsed_;  // an incomplete header or window
    DeltaFileState file_;
    // Refers to file_, so file_ stands before it and Reset() assigns to file_ in place.
    VCDiffDeltaFileWindow window_{file_};
    size_t output_position_ = 0;  // how much of the decoded target has been handed over

    // A custom code table is itself a delta, against the default one.
    std::unique_ptr<DeltaStreamDecoderImpl> code_table_decoder_;
    std::string code_table_text_;
};

// Carries only the VCD_TARGET setting over. unparsed_ is left alone here; StartDecoding() clears
// it.
void DeltaStreamDecoderImpl::Reset() {
    started_ = false;
    const bool allow_vcd_target = file_.allow_vcd_target;
    file_ = DeltaFileState();
    file_.allow_vcd_target = allow_vcd_target;
    // Has to follow the emptying of file_, because the window takes its start from the length of
    // the decoded target.
    window_.Reset();
    window_.UseDefaultCodeTable();
    code_table_decoder_.reset();
    output_position_ = 0;
}

void DeltaStreamDecoderImpl::StartDecoding(std::span<const uint8_t> dictionary) {
    if (started_) {
        LogError("StartDecoding() called twice without FinishDecoding()");
        return;
    }
    unparsed_.clear();
    Reset();
    file_.dictionary = dictionary;
    started_ = true;
}

bool DeltaStreamDecoderImpl::DecodePiece(std::span<const uint8_t> piece, DeltaOutput& output) {
    if (!started_) {
        LogError("DecodePiece() called without StartDecoding()");
        return false;
    }
    // Held bytes precede the new ones, so both are joined before parsing. With nothing held, the
    // piece is parsed where it lies and just its unread rest is copied.
    const bool continues = !unparsed_.empty();
    if (continues) unparsed_.append(reinterpret_cast<const char*>(piece.data()), piece.size());
    VCDiffChunk input(continues ? AsBytes(unparsed_) : piece);
    if (Decode(input, output) == kError) {
        Reset();
        return false;
    }
    if (continues)
        unparsed_.erase(0, input.ParsedSize());
    else
        unparsed_.assign(reinterpret_cast<const char*>(input.Unparsed().data()), input.UnparsedSize());
    EmitNewOutput(output);
    return true;
}

int DeltaStreamDecoderImpl::Decode(VCDiffChunk& input, DeltaOutput& output) {
    // The address cache is created by the file header, so its presence tells that the header has
    // been read.
    if (!file_.address_cache) {
        if (const int result = ReadFileHeader(input); result != kSuccess) return result;
    }
    if (code_table_decoder_) {
        if (const int result = ReadCustomCodeTable(input); result != kSuccess) return result;
    }
    while (!input.Empty()) {
        if (const int result = window_.DecodeWindow(input); result != kSuccess) return result;
        // Only a code table has a planned size. The bytes behind it belong to the enclosing file
        // and must stay unread.
        if (HasReachedPlannedSize()) break;
        // No later window may refer to this text, so it can be handed over and dropped at once.
        if (!file_.allow_vcd_target) Flush(output);
    }
    return kSuccess;
}

// Version and magic are compared on as many bytes as have come. A wrong start thus fails at once,
// while a right one that is too short asks for more.
int DeltaStreamDecoderImpl::ReadFileHeader(VCDiffChunk& input) {
    const std::span<const uint8_t> bytes = input.Unparsed();
    if (bytes.size() > 3 && bytes[3] != kStandardFormat && bytes[3] != kExtendedFormat) {
        LogError("Unrecognized VCDIFF format version");
        return kError;
    }
    for (size_t i = 0; i < bytes.size() && i < std::size(kMagic); ++i) {
        if (bytes[i] == kMagic[i]) continue;
        LogError("Did not find VCDIFF header bytes; input is not a VCDIFF delta file");
        return kError;
    }
    if (bytes.size() < kFileHeaderSize) return kEndOfData;

    const uint8_t indicator = bytes[4];
    if (indicator & kSecondaryCompression) {
        LogError("Secondary compression is not supported");
        return kError;
    }
    // Parsing goes on in a copy. If the cache sizes are still cut off, input has not moved and the
    // next piece brings another try from the first header byte.
    VCDiffChunk rest = input;
    rest.Advance(kFileHeaderSize);
    if (indicator & kCustomCodeTable) {
        if (const int result = ReadCustomCodeTableHeader(rest); result != kSuccess) return result;
    } else {
        file_.address_cache.emplace();
    }
    file_.format_version = bytes[3];
    input = rest;
    return kSuccess;
}

int DeltaStreamDecoderImpl::ReadCustomCodeTableHeader(VCDiffChunk& input) {
    // Tables within tables would let a few bytes nest decoders until the stack ends.
    if (file_.planned_target_size) {
        LogError("A custom code table must be encoded with the default code table");
        return kError;
    }
    VCDiffHeaderParser parser(input.Unparsed());
    const uint32_t near_size = parser.ParseInt32("size of near cache");
    const uint32_t same_size = parser.ParseInt32("size of same cache");
    if (parser.Result() != kSuccess) return parser.Result();
    input.Advance(parser.ParsedSize());

    file_.address_cache.emplace(int32_t(near_size), int32_t(same_size));
    code_table_text_.clear();
    code_table_decoder_ = std::make_unique<DeltaStreamDecoderImpl>();
    code_table_decoder_->StartDecoding({reinterpret_cast<const uint8_t*>(&kDefaultCodeTable), sizeof kDefaultCodeTable});
    // Set after StartDecoding(), whose Reset() would wipe it. It stops the nested decoder at the
    // end of the table and makes it refuse a further custom table.
    code_table_decoder_->file_.planned_target_size = sizeof(VCDiffCodeTable);
    return kSuccess;
}

// Feeds all input to the nested decoder until its text has the size of a table, then takes back
// what that decoder left unread and puts the table to use.
int DeltaStreamDecoderImpl::ReadCustomCodeTable(VCDiffChunk& input) {
    OutputString text(code_table_text_);
    if (!code_table_decoder_->DecodePiece(input.Unparsed(), text)) return kError;
    if (code_table_text_.size() < sizeof(VCDiffCodeTable)) {
        input.Finish();  // the table's decoder holds what it could not use yet
        return kEndOfData;
    }
    // What follows the table belongs to this file.
    input.FinishExcept(code_table_decoder_->unparsed_.size());
    if (!code_table_decoder_->FinishDecoding()) return kError;
    code_table_decoder_.reset();
    VCDiffCodeTable table;
    std::memcpy(&table, code_table_text_.data(), sizeof table);
    return window_.UseCodeTable(table, uint8_t(file_.address_cache->LargestMode())) ? kSuccess : kError;
}

void DeltaStreamDecoderImpl::Flush(DeltaOutput& output) {
    output.Append(AsBytes(file_.decoded_target).subspan(output_position_));
    file_.decoded_target.clear();
    output_position_ = 0;
    // The finished window has already placed the next start at the old end of the text. With the
    // text cleared, that start must go back to 0.
    window_.Reset();
}

// Hands over what lies behind output_position_ but keeps the text, since later COPYs may still
// read it.
void DeltaStreamDecoderImpl::EmitNewOutput(DeltaOutput& output) {
    const std::span<const uint8_t> bytes = AsBytes(file_.decoded_target).subspan(output_position_);
    if (bytes.empty()) return;
    if (const size_t missing = window_.MissingBytes()) output.ReserveExtra(bytes.size() + missing);
    output.Append(bytes);
    output_position_ = file_.decoded_target.size();
}

// No bytes at all make a complete, empty delta; two bytes of the magic do not. After the header, a
// pending table or an open window is incomplete, and so are held bytes, unless the planned size is
// reached: then they belong to the enclosing file.
bool DeltaStreamDecoderImpl::IsComplete() const {
    if (!file_.address_cache) return unparsed_.empty();
    return !code_table_decoder_ && !window_.IsOpen() && (HasReachedPlannedSize() || unparsed_.empty());
}

bool DeltaStreamDecoderImpl::FinishDecoding() {
    if (!started_) {
        LogWarning("FinishDecoding() called before StartDecoding(), or called after DecodePiece() returned false");
        return false;
    }
    // Asked before Reset(), which clears the state it looks at.
    const bool complete = IsComplete();
    if (!complete) LogError("FinishDecoding() called before parsing entire delta file window");
    Reset();
    return complete;
}

void DeltaStreamDecoderImpl::SetAllowVcdTarget(bool allow) {
    if (started_) {
        LogError("SetAllowVcdTarget() called after StartDecoding()");
        return;
    }
    file_.allow_vcd_target = allow;
}

DeltaStreamDecoder::DeltaStreamDecoder() : impl_(std::make_unique<DeltaStreamDecoderImpl>()) {}
DeltaStreamDecoder::~DeltaStreamDecoder() = default;

void DeltaStreamDecoder::StartDecoding(std::span<const uint8_t> dictionary) { impl_->StartDecoding(dictionary); }
bool DeltaStreamDecoder::DecodePiece(std::span<const uint8_t> piece, DeltaOutput& output) { return impl_->DecodePiece(piece, output); }
bool DeltaStreamDecoder::FinishDecoding() { return impl_->FinishDecoding(); }
void DeltaStreamDecoder::SetAllowVcdTarget(bool allow) { impl_->SetAllowVcdTarget(allow); }

}  // namespace net::vcdiff
