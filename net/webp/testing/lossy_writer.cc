/*
 * Makes random VP8 key frames straight from syntax elements, without a source picture. FrameWriter
 * writes the headers and the modes of the macroblocks into one bool-coded partition and the
 * coefficients into one or more others, chosen by row. The contexts a reader would derive from
 * neighbors are tracked in Edge records, one above each column and one to the left, so the
 * probabilities on both sides agree. Write finishes the partitions after the last macroblock and
 * joins them behind the frame's tag and size.
 */
#include "net/webp/testing/lossy_writer.h"

#include <array>

#include "net/webp/testing/lossless_writer.h"

namespace net::webp {
namespace {

/// A way through a tree: the number of each branch's probability, then the bit taken there.
using Path = std::vector<std::pair<int, bool>>;

// By PredictionMode.
const Path kSubBlockPaths[10] = {{{0, 0}},
                                 {{0, 1}, {1, 0}},
                                 {{0, 1}, {1, 1}, {2, 0}},
                                 {{0, 1}, {1, 1}, {2, 1}, {3, 0}, {4, 0}},
                                 {{0, 1}, {1, 1}, {2, 1}, {3, 0}, {4, 1}, {5, 0}},
                                 {{0, 1}, {1, 1}, {2, 1}, {3, 0}, {4, 1}, {5, 1}},
                                 {{0, 1}, {1, 1}, {2, 1}, {3, 1}, {6, 0}},
                                 {{0, 1}, {1, 1}, {2, 1}, {3, 1}, {6, 1}, {7, 0}},
                                 {{0, 1}, {1, 1}, {2, 1}, {3, 1}, {6, 1}, {7, 1}, {8, 0}},
                                 {{0, 1}, {1, 1}, {2, 1}, {3, 1}, {6, 1}, {7, 1}, {8, 1}}};
// These start with a true at branch 0, because a false there announces a mode for each sub-block
// instead.
const Path kLumaPaths[4] = {{{0, 1}, {1, 0}, {2, 0}}, {{0, 1}, {1, 1}, {3, 1}}, {{0, 1}, {1, 0}, {2, 1}}, {{0, 1}, {1, 1}, {3, 0}}};
const Path kChromaPaths[4] = {{{0, 0}}, {{0, 1}, {1, 1}, {2, 1}}, {{0, 1}, {1, 0}}, {{0, 1}, {1, 1}, {2, 0}}};
constexpr uint8_t kLumaProbabilities[] = {145, 156, 163, 128}, kChromaProbabilities[] = {142, 114, 183};
// 1, 2, 3, and the first category; behind "not the end".
const Path kValuePaths[4] = {
    {{1, 1}, {2, 0}}, {{1, 1}, {2, 1}, {3, 0}, {4, 0}}, {{1, 1}, {2, 1}, {3, 0}, {4, 1}, {5, 0}}, {{1, 1}, {2, 1}, {3, 1}, {6, 0}, {7, 0}}};
constexpr int kSkipProbability = 200;

// The branch number picks the probability, so a path works with whichever table belongs to its
// tree.
void Follow(BoolWriter& writer, const Path& path, const uint8_t* probabilities) {
    for (const auto& [branch, bit] : path) writer.Write(bit, probabilities[branch]);
}

// Highest bit first, each at even odds.
void PutNumber(BoolWriter& writer, uint32_t value, int bits) {
    while (bits--) writer.Write(value >> bits & 1, 128);
}

class FrameWriter {
public:
    FrameWriter(const LossyWriterOptions& options, std::mt19937& random) : options_(options), random_(random) {}
    std::string Write();

private:
    struct Edge {
        std::array<int, 4> modes{};
        std::array<bool, 9> coded{};  // four of luma, two of U, two of V, the second order
    };
    // With detail 0 this returns 0 and draws nothing, so modes, levels and quantisers all take
    // their first value.
    int Below(int bound) { return options_.detail ? int(random_() % bound) : 0; }
    void WriteHeaders();
    void WriteMacroblock(BoolWriter& tokens, Edge& top, Edge& left);
    void WriteBlock(BoolWriter& tokens, BlockType type, bool& top, bool& left);

    // The options are copied, while the generator is the caller's and moves on with each draw.
    const LossyWriterOptions options_;
    std::mt19937& random_;
    BoolWriter modes_;
};

void FrameWriter::WriteHeaders() {
    PutNumber(modes_, 0, 2);
    PutNumber(modes_, options_.segments, 1);
    if (options_.segments) {
        // The segment map is sent, the values are sent, and they are absolute.
        PutNumber(modes_, 0b111, 3);
        // Nine bits each: a flag for present, seven bits of value and a sign of 0.
        for (int i = 0; i < 4; ++i) PutNumber(modes_, 1 << 8 | Below(40) << 1, 9);  // quantisers
        for (int i = 0; i < 4; ++i) PutNumber(modes_, 1 << 7 | Below(64) << 1, 8);  // filter levels
        // None of the three probabilities of the segment map is sent, so they stay at 255, which
        // WriteMacroblock uses.
        PutNumber(modes_, 0, 3);
    }
    PutNumber(modes_, options_.filter == Vp8Headers::kSimpleFilter, 1);
    PutNumber(modes_, options_.filter == Vp8Headers::kNoFilter ? 0 : 10 + Below(50), 6);
    PutNumber(modes_, Below(8) << 1, 4);  // sharpness; no adjustments
    PutNumber(modes_, options_.partition_bits, 2);
    // Seven bits of quantiser, five absent deltas and a last flag of 0.
    PutNumber(modes_, Below(30) << 6, 7 + 5 + 1);  // the quantiser, without deltas
    // A false for each entry keeps the default probabilities, on which WriteBlock relies.
    for (const auto& type : kCoefficientUpdateProbabilities)
        for (const auto& band : type)
            for (const auto& context : band)
                for (const uint8_t probability : context) modes_.Write(false, probability);
    PutNumber(modes_, 1 << 8 | kSkipProbability, 9);
}

void FrameWriter::WriteMacroblock(BoolWriter& tokens, Edge& top, Edge& left) {
    for (int i = 0; i < 2 && options_.segments; ++i) modes_.Write(Below(2), 255);
    const bool is_skipped = Below(5) == 1, uses_4x4 = Below(2);
    modes_.Write(is_skipped, kSkipProbability);
    if (uses_4x4) modes_.Write(false, kLumaProbabilities[0]);
    const int whole_mode = Below(4);
    if (!uses_4x4) Follow(modes_, kLumaPaths[whole_mode], kLumaProbabilities);
    // A whole mode is also entered for the sixteen sub-blocks, as neighbors with sub-block modes
    // take their context from it. Block 6 has column 2 and row 1, so it looks at top.modes[2] and
    // left.modes[1].
    for (int i = 0; i < 16; ++i) {
        const int mode = uses_4x4 ? Below(10) : whole_mode;
        if (uses_4x4) Follow(modes_, kSubBlockPaths[mode], kSubBlockModeProbabilities[top.modes[i % 4]][left.modes[i / 4]]);
        top.modes[i % 4] = left.modes[i / 4] = mode;
    }
    Follow(modes_, kChromaPaths[Below(4)], kChromaProbabilities);

    if (is_skipped) {
        // With sub-block modes there is no second-order block, so its flag at index 8 keeps the
        // value of an earlier macroblock.
        for (Edge* edge : {&top, &left}) std::fill_n(edge->coded.begin(), uses_4x4 ? 8 : 9, false);
        return;
    }
    if (!uses_4x4) WriteBlock(tokens, kSecondOrder, top.coded[8], left.coded[8]);
    for (int i = 0; i < 16; ++i) WriteBlock(tokens, uses_4x4 ? kLumaWithDc : kLumaWithoutDc, top.coded[i % 4], left.coded[i / 4]);
    for (const int plane : {4, 6})
        for (int i = 0; i < 4; ++i) WriteBlock(tokens, kChroma, top.coded[plane + i % 2], left.coded[plane + i / 2]);
}

// Writes one block and leaves in top and left whether it has coefficients. A block that reaches
// position 16 needs no end mark.
void FrameWriter::WriteBlock(BoolWriter& tokens, BlockType type, bool& top, bool& left) {
    // The first coefficient of such a block travels in the second-order block.
    int position = type == kLumaWithoutDc;
    const auto probabilities = [&](int context) { return kDefaultCoefficientProbabilities[type][kBands[position]][context]; };
    // The first context is the number of neighbors with coefficients, 0 to 2, so it must be read
    // before the flags change.
    const uint8_t* p = probabilities(top + left);
    top = left = Below(100) < options_.detail;
    for (bool more = top; position < 16; more = Below(3)) {
        tokens.Write(more, p[0]);
        if (!more) return;
        // No end may follow a zero, so the end branch is not written again in this loop. Stopping
        // at 15 leaves room for the nonzero value that closes the run.
        while (position < 15 && Below(3) == 0) {
            tokens.Write(false, p[1]);
            ++position;
            p = probabilities(0);
        }
        const int size = Below(2) ? 0 : Below(4);
        Follow(tokens, kValuePaths[size], p);
        // The extra bit of the first category chooses between 5 and 6.
        if (size == 3) tokens.Write(Below(2), kCategories[0].probabilities[0]);
        tokens.Write(Below(2), 128);
        ++position;
        // The context is 1 after a one and 2 after a larger value. Behind the last coefficient
        // position is 16, so kBands must have an entry there too.
        p = probabilities(size ? 2 : 1);
    }
}

std::string FrameWriter::Write() {
    WriteHeaders();
    std::vector<BoolWriter> partitions(size_t(1) << options_.partition_bits);
    std::vector<Edge> tops(size_t(options_.width + 15) / 16);
    for (size_t row = 0; row < size_t(options_.height + 15) / 16; ++row) {
        // Starts afresh in each row, while tops carries over from the row above.
        Edge left;
        for (Edge& top : tops) WriteMacroblock(partitions[row % partitions.size()], top, left);
    }
    const auto text = [](BoolWriter& writer) {
        const std::vector<uint8_t> bytes = writer.Finish();
        return std::string(bytes.begin(), bytes.end());
    };
    const std::string first = text(modes_);
    std::string sizes, tokens;
    for (BoolWriter& partition : partitions) {
        const std::string bytes = text(partition);
        // The last partition has no size, since it runs to the end of the frame.
        if (&partition != &partitions.back()) sizes += LittleEndian(bytes.size(), 3);
        tokens += bytes;
    }
    constexpr uint32_t kShown = 1 << 4;
    // The tag has 0 in its lowest bit for a key frame, the shown flag at bit 4 and the size of the
    // first partition from bit 5.
    return LittleEndian(kShown | first.size() << 5, 3) + "\x9d\x01\x2a" + LittleEndian(options_.width, 2) +
           LittleEndian(options_.height, 2) + first + sizes + tokens;
}

}  // namespace

std::string WriteLossy(const LossyWriterOptions& options, std::mt19937& random) { return FrameWriter(options, random).Write(); }

std::string WrapLossyInRiff(const std::string& frame, const std::string& alpha) {
    if (alpha.empty()) return RiffChunk("RIFF", "WEBP" + RiffChunk("VP8 ", frame));
    // Width and height stand at bytes 6 and 8, behind three bytes of tag and three of start code.
    // The extended header stores them less one: 16 becomes 0f 00 00.
    const auto less_one = [&](size_t at) { return LittleEndian(uint8_t(frame[at]) + 256 * uint8_t(frame[at + 1]) - 1, 3); };
    constexpr uint32_t kHasAlpha = 0x10;
    const std::string extended = RiffChunk("VP8X", LittleEndian(kHasAlpha, 4) + less_one(6) + less_one(8));
    return RiffChunk("RIFF", "WEBP" + extended + RiffChunk("ALPH", alpha) + RiffChunk("VP8 ", frame));
}

}  // namespace net::webp
