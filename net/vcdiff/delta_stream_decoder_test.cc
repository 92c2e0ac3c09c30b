/*
 * Checks the decoder through its public calls, with deltas put together by DeltaWindow and
 * DeltaFileHeader. Most tests go through the fixture's Decode(), which cuts a delta into pieces
 * and returns the text or nothing, and then compare the text or look for a message in log_text.
 * The same delta is often decoded in several piece sizes, because the result must not depend on
 * them. Some tests skip that helper to see what has been handed over, or which call fails, before
 * decoding ends.
 */
#include "net/vcdiff/delta_stream_decoder.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <zlib.h>

#include <optional>
#include <random>

#include "net/runtime/logging.h"
#include "net/vcdiff/chunk.h"
#include "net/vcdiff/code_table.h"
#include "net/vcdiff/testing/delta_writer.h"

namespace net::vcdiff {
namespace {

using namespace std::string_literals;
using testing::HasSubstr;

constexpr size_t kMebibyte = 1 << 20;

// Gathers the log of all decodings in a test. The fixture empties it at the start; a test that
// must tell decodings apart has to clear it in between.
std::string log_text;

class DeltaStreamDecoderTest : public testing::Test {
protected:
    DeltaStreamDecoderTest() {
        log_text.clear();
        SetLogListener([](const std::string& what) { log_text += what + "\n"; });
    }
    ~DeltaStreamDecoderTest() override { SetLogListener(nullptr); }

    // Gives nothing when a piece or the finish is refused. By default the delta comes in one
    // piece; an empty delta comes in none, so then only start and finish are called.
    std::optional<std::string> Decode(const std::string& dictionary, const std::string& delta, size_t piece_size = std::string::npos) {
        std::string text;
        OutputString output(text);
        decoder_.StartDecoding(AsBytes(dictionary));
        // The step is cut to what is left, as adding npos to the position would wrap around.
        for (size_t at = 0; at < delta.size(); at += std::min(piece_size, delta.size() - at)) {
            const std::string piece = delta.substr(at, piece_size);  // gone after the call, as a network buffer is
            if (!decoder_.DecodePiece(AsBytes(piece), output)) return std::nullopt;
        }
        if (!decoder_.FinishDecoding()) return std::nullopt;
        return text;
    }

    // Serves all decodings of a test, so leftovers of one would show up in the next.
    DeltaStreamDecoder decoder_;
};

const std::string kAlphabet = "abcdefghijklmnop";

// The example that the format's definition works through.
DeltaWindow Example() {
    DeltaWindow window;
    window.source_length = 16;
    // Addresses 0 to 15 are the source, 16 and up the window's own output. The COPYs at 0 and 4
    // take abcd and efgh from the source. Address 24 is output byte 8, where efgh has just been
    // written; only 4 bytes stand there, so a COPY of 12 repeats them three times. With the RUN
    // that makes 28 bytes.
    window.Copy(4, 0).Add("wxyz").Copy(4, 4).Copy(12, 24).Run(4, 'z');
    return window;
}
const std::string kExampleText = "abcdwxyzefghefghefghefghzzzz";

TEST_F(DeltaStreamDecoderTest, DecodesTheSameInPiecesOfAnySize) {
    DeltaWindow second;
    second.indicator = DeltaWindow::kFromTarget;
    second.source_length = 8;
    // The segment is cdwxyzef, 8 bytes from position 2 of the first window's text. The COPY of 10
    // takes these and then the cd that it has just written.
    second.source_position = 2;
    second.Copy(10, 0).Add("!");  // runs over from the source into its own output
    const std::string text = kExampleText + "cdwxyzefcd!";
    for (const char version : {'\0', 'S'}) {
        for (const bool interleaved : {false, true}) {
            // The decoder knows interleaved windows in version S alone.
            if (interleaved && version != 'S') continue;
            std::string delta = DeltaFileHeader(version);
            for (DeltaWindow window : {Example(), second}) {
                window.interleaved = interleaved;
                if (version == 'S') window.indicator |= DeltaWindow::kChecksum;
                // A checksum covers just its own window: 28 bytes from 0 for the first, 11 bytes
                // from 28 for the second. The source position, 0 or 2, tells the two apart.
                window.checksum =
                    uint32_t(adler32(0, AsBytes(text).data() + (window.source_position ? 28 : 0), window.source_position ? 11 : 28));
                delta += window.Bytes();
            }
            // Size 1 stops after each byte, so header fields, instructions, addresses and data are
            // all cut at every possible place.
            for (size_t size = 1; size <= delta.size(); ++size) EXPECT_EQ(Decode(kAlphabet, delta, size), text) << size << log_text;
        }
    }
}

TEST_F(DeltaStreamDecoderTest, HandsOverInterleavedTextWhileItComes) {
    DeltaWindow window = Example();
    std::string text;
    OutputString output(text);
    for (const bool interleaved : {false, true}) {
        window.interleaved = interleaved;
        const std::string delta = DeltaFileHeader('S') + window.Bytes();
        text.clear();
        decoder_.StartDecoding(AsBytes(kAlphabet));
        // The byte held back is, when interleaved, the z that the RUN repeats; otherwise it is the
        // end of the window's last section.
        ASSERT_TRUE(decoder_.DecodePiece(AsBytes(delta).first(delta.size() - 1), output));
        // The instructions before the RUN give 24 of the 28 bytes. A standard window is held until
        // it is complete and gives none.
        EXPECT_EQ(text, interleaved ? "abcdwxyzefghefghefghefgh" : "");
        // Refused as incomplete, but it also resets the decoder, without which the next round
        // could not start.
        EXPECT_FALSE(decoder_.FinishDecoding());
    }
}

TEST_F(DeltaStreamDecoderTest, RebuildsRandomTexts) {
    // A fixed seed gives the same deltas in each run, so a failure can be repeated.
    std::mt19937 random(7);
    std::string dictionary(3000, 0);
    for (char& c : dictionary) c = char('a' + random() % 4);
    for (int round = 0; round < 200; ++round) {
        // Odd rounds may copy from earlier windows. In even rounds the decoder drops the text of
        // each finished window, and the result must be the same. The setting is accepted only
        // between decodings.
        decoder_.SetAllowVcdTarget(round % 2);
        std::string text, delta = DeltaFileHeader('S');
        for (int windows = 1 + random() % 4; windows--;) {
            DeltaWindow window;
            window.interleaved = random() % 2;
            const bool from_target = round % 2 && random() % 2;
            const std::string& whole = from_target ? text : dictionary;
            window.indicator = from_target ? DeltaWindow::kFromTarget : DeltaWindow::kFromDictionary;
            window.source_position = random() % (whole.size() + 1);
            window.source_length = random() % (whole.size() - window.source_position + 1);
            if (!window.source_length) window.source_position = 0;
            // Models the address space of COPY: the source segment first, then the window's
            // output, growing with each instruction.
            std::string known = whole.substr(window.source_position, window.source_length);
            for (int i = random() % 40; i--;) {
                // 1 to 20 bytes in seven of eight cases, else 1 to 400.
                const size_t size = 1 + random() % (random() % 8 ? 20 : 400);
                // Kinds 2 and 3 are COPYs. While nothing is known there is no address to name, and
                // they become ADDs.
                if (const int kind = random() % 4; kind > 1 && !known.empty()) {
                    const size_t from = random() % known.size();
                    // Modes 0 to 8 are all that the default cache sizes offer: two fixed ones, 4
                    // near and 3 same.
                    window.Copy(size, from, uint8_t(random() % 9));
                    // Goes byte by byte because from + j may pass the old end and then reads what
                    // this loop has appended.
                    for (size_t j = 0; j < size; ++j) known += known[from + j];
                } else if (kind == 1) {
                    window.Run(size, 'r');
                    known.append(size, 'r');
                } else {
                    window.Add(dictionary.substr(0, size));
                    known += dictionary.substr(0, size);
                }
            }
            // The source segment is context only; the window's text is what stands behind it.
            text += known.substr(window.source_length);
            delta += window.Bytes();
        }
        ASSERT_EQ(Decode(dictionary, delta), text) << log_text;
        ASSERT_EQ(Decode(dictionary, delta, 1 + random() % 50), text) << log_text;
    }
}

TEST_F(DeltaStreamDecoderTest, TakesBothInstructionsOfAnOpcode) {
    const struct {
        int opcode;
        std::string text;
    } cases[] = {{163, "xabcd"}, {164, "xabcde"},   {174, "xyzvabcdef"}, {180, "xyabcdef"}, {234, "xyzvabcdef"},
                 {235, "xabcd"}, {246, "xyzvabcd"}, {247, "abcdx"},      {255, "abcdx"}};
    for (const auto& [opcode, text] : cases) {
        DeltaWindow window;
        window.interleaved = true;
        window.source_length = kAlphabet.size();
        // The stream is written by hand below, so the length has to be set by hand too.
        window.target_length = text.size();
        // The number of bytes the ADD brings. In xyzvabcdef the a stands at 4, so 4 bytes precede
        // the COPY. In abcdx it stands at 0: the COPY comes first and the ADD brings 1 byte.
        const size_t added = text.find('a') ? text.find('a') : 1;
        const std::string data = text.substr(text.find('x'), added);
        // Address 0 in the mode at hand: the distance back from here for mode 1, else 0.
        const bool from_here = opcode >= 175 && opcode <= 186;
        // For opcode 180 the ADD has written 2 bytes, so the COPY stands at 16 + 2 = 18, and a
        // distance of 18 leads back to address 0.
        const std::string address(1, from_here ? char(kAlphabet.size() + added) : '\0');
        // An interleaved stream holds the operands in the order of execution: the ADD's data first
        // below 247, the COPY's address first from there on.
        window.stream = char(opcode) + (opcode < 247 ? data + address : address + data);
        // Single bytes let the input end between the two instructions, so the second must be
        // remembered until the next call.
        for (const size_t piece : {100, 1}) EXPECT_EQ(Decode(kAlphabet, DeltaFileHeader('S') + window.Bytes(), piece), text) << opcode;
    }
}

TEST_F(DeltaStreamDecoderTest, UsesACustomCodeTableForItsFileOnly) {
    // ADD and RUN change places among the opcodes.
    VCDiffCodeTable table = kDefaultCodeTable;
    // Opcode 0 now means ADD and 1 means RUN.
    std::swap(table.type1[0], table.type1[1]);
    DeltaWindow as_delta;
    as_delta.Add({reinterpret_cast<const char*>(&table), sizeof table});
    // Version 0, indicator 2 for a custom table, then the default cache sizes, 4 near and 3 same.
    const std::string header = "\xD6\xC3\xC4\0\x02\x04\x03"s;
    // The table comes as a complete delta with a file header of its own.
    const std::string encoded_table = DeltaFileHeader('\0') + as_delta.Bytes();
    DeltaWindow window;
    window.Run(20, 'r');
    std::string bytes = window.Bytes();
    ASSERT_EQ(bytes[bytes.size() - 2], '\0');  // the opcode of RUN
    // The window was written for the default table and needs the opcode that RUN has in the
    // swapped one.
    bytes[bytes.size() - 2] = '\x01';
    // In one piece, the window's bytes reach the table's decoder together with the table and have
    // to be given back to the file.
    for (const size_t size : {std::string::npos, size_t(1), size_t(100)}) {
        EXPECT_EQ(Decode("", header + encoded_table + bytes, size), std::string(20, 'r')) << log_text;
    }
    // The same decoder must have returned to the default table, in which opcode 0 is RUN.
    EXPECT_EQ(Decode("", DeltaFileHeader('\0') + window.Bytes()), std::string(20, 'r')) << log_text;

    table.type1[1] = kAdd;  // no RUN of any size is left
    as_delta = {};
    as_delta.Add({reinterpret_cast<const char*>(&table), sizeof table});
    // No window follows: the table is refused as soon as it is complete.
    EXPECT_EQ(Decode("", header + DeltaFileHeader('\0') + as_delta.Bytes()), std::nullopt);
    EXPECT_THAT(log_text, HasSubstr("VCDiff: Bad code table; there is no opcode for inst RUN, size 0,  mode 0"));

    EXPECT_EQ(Decode("", header + header), std::nullopt) << "tables within tables";
    // The bytes 81 48 stand for 1 * 128 + 72 = 200. With the two fixed modes, 200 + 55 slots make
    // 257 modes, one more than a byte can tell apart.
    EXPECT_EQ(Decode("", "\xD6\xC3\xC4\0\x02\x81\x48\x37"s + encoded_table + bytes), std::nullopt) << "200 near and 55 same slots";
}

TEST_F(DeltaStreamDecoderTest, AcceptsEmptyDeltas) {
    EXPECT_EQ(Decode("", ""), "");
    EXPECT_EQ(Decode("", DeltaFileHeader('\0')), "");
    EXPECT_EQ(Decode("", DeltaFileHeader('\0') + DeltaWindow().Bytes()), "");
    EXPECT_EQ(log_text, "");
    // A right beginning is no error while pieces come, so only the finish refuses it.
    EXPECT_EQ(Decode("", "\xD6\xC3"), std::nullopt);
    EXPECT_THAT(log_text, HasSubstr("FinishDecoding() called before parsing entire delta file window"));
}

TEST_F(DeltaStreamDecoderTest, RefusesBadDeltas) {
    // Changes one thing in a window that is otherwise good, so a refusal can be put down to that
    // change.
    auto with = [](auto change) {
        DeltaWindow window = Example();
        change(window);
        return DeltaFileHeader('S') + window.Bytes();
    };
    // The example has 16 source and 28 target bytes. A target length of 27 leaves room for 3 of
    // the RUN's 4 bytes, 29 leaves one byte without an instruction, and 24 leaves the RUN over. A
    // COPY added at the end stands at 16 + 28 = 44 and so cannot read from address 44.
    const struct {
        std::string delta, text;
    } cases[] = {
        {"\xD6\xC3\xC4\x01", "Unrecognized VCDIFF format version"},
        {"\0\0\0S"s, "Did not find VCDIFF header bytes; input is not a VCDIFF delta file"},
        {"\xD6\xC3\xC4S\x01", "Secondary compression is not supported"},
        {with([](auto& w) { w.indicator = 3; }), "Win_Indicator must not have both VCD_SOURCE and VCD_TARGET set"},
        {with([](auto& w) { w.source_length = 17; }), "Source segment length (17) is larger than dictionary (16)"},
        {with([](auto& w) { w.source_position = 16; }), "Source segment position (16) is past end of dictionary (16)"},
        {with([](auto& w) { w.source_position = 1; }), "Source segment end position (17) is past end of dictionary (16)"},
        {with([](auto& w) { w.indicator = DeltaWindow::kFromTarget; }), "Source segment length (16) is larger than target file (0)"},
        {with([](auto& w) { w.delta_indicator = 4; }), "Secondary compression of delta file sections is not supported"},
        {with([](auto& w) { w.extra_encoding_length = 1; }), "The length of the delta encoding does not match the size of the header"},
        {with([](auto& w) { w.extra_encoding_length = -1; }), "The length of the delta encoding does not match the size of the header"},
        {with([](auto& w) { w.indicator |= DeltaWindow::kChecksum; }), "Target data does not match checksum"},
        {with([](auto& w) { w.target_length = 27; }),
         "RUN with size 4 plus existing 24 bytes of target data exceeds length of target window (27 bytes)"},
        {with([](auto& w) { w.target_length = 29; }), "End of data reached while decoding VCDIFF delta file"},
        {with([](auto& w) { w.target_length = 24; }), "Excess instructions and sizes left over after decoding target window"},
        {with([](auto& w) { w.data += "x"; }), "Excess ADD/RUN data left over after decoding target window"},
        {with([](auto& w) { w.addresses += "x"; }), "Excess COPY addresses left over after decoding target window"},
        {with([](auto& w) { w.Copy(4, 44); }), "Decoded address (44) is beyond location in target file (44)"},
        {with([](auto& w) { w.target_length = 64 * kMebibyte + 1; }), "Length of target window (67108865) exceeds limit of 67108864 bytes"},
        {"\xD6\xC3\xC4\0\0"s + "\0\x81\x80\x80\x80\x09\x01\0\x81\x80\x80\x80\0\0\0"s,
         "Length of the delta encoding (268435465) exceeds limit of 134217728 bytes"},
    };
    for (const auto& test : cases) {
        // Else a message from an earlier case could satisfy this one.
        log_text.clear();
        EXPECT_EQ(Decode(kAlphabet, test.delta), std::nullopt);
        EXPECT_THAT(log_text, HasSubstr(test.text));
    }
    EXPECT_EQ(Decode(kAlphabet, DeltaFileHeader('S') + Example().Bytes()), kExampleText) << "the decoder can be used again";
}

// An interleaved window whose last instruction is cut off must not wait for ever, nor may its leftovers pass for the
// next window, whatever the pieces.
TEST_F(DeltaStreamDecoderTest, KeepsInterleavedWindowsWithinTheirLength) {
    DeltaWindow cut;
    cut.interleaved = true;
    cut.Add("0123456789");
    // The section now ends within the ADD, whose ten bytes cannot fit into five.
    cut.stream.resize(5);
    DeltaWindow excess;
    excess.interleaved = true;
    excess.Add("0123456789").Add("a");
    // The first ADD fills the window, which makes the second one excess.
    excess.target_length = 10;
    for (const DeltaWindow& window : {cut, excess}) {
        const std::string delta = DeltaFileHeader('S') + window.Bytes();
        std::string text;
        OutputString output(text);
        for (size_t size = 1; size <= delta.size(); ++size) {
            decoder_.StartDecoding({});
            bool good = true;
            for (size_t at = 0; at < delta.size() && good; at += size) {
                good = decoder_.DecodePiece(AsBytes(delta).subspan(at, std::min(size, delta.size() - at)), output);
            }
            // The refusal has to come from DecodePiece(); FinishDecoding() is not asked here.
            EXPECT_FALSE(good) << size;
        }
    }
}

TEST_F(DeltaStreamDecoderTest, LimitsWindowsAndFiles) {
    DeltaWindow half, whole;
    // A RUN takes a few bytes whatever its size, so these deltas stay tiny.
    half.Run(32 * kMebibyte, 'x');
    whole.Run(64 * kMebibyte, 'x');
    // The text of a finished window is dropped, yet it still counts towards the limit for the
    // file.
    decoder_.SetAllowVcdTarget(false);
    const std::string header = DeltaFileHeader('\0');
    // Exactly 64 MiB is accepted, in one window or in two. Only sizes are compared, and a refusal
    // counts as size 0.
    EXPECT_EQ(Decode("", header + whole.Bytes()).value_or("").size(), 64 * kMebibyte);
    EXPECT_EQ(Decode("", header + half.Bytes() + half.Bytes()).value_or("").size(), 64 * kMebibyte);
    DeltaWindow one;
    one.Add("1");
    // The first window leaves room for 0 bytes, so even a single one is too many.
    EXPECT_EQ(Decode("", header + whole.Bytes() + one.Bytes()), std::nullopt);
    EXPECT_THAT(log_text, HasSubstr("would exceed maximum target file size of 67108864 bytes"));
}

TEST_F(DeltaStreamDecoderTest, TargetWindowsCanBeForbidden) {
    DeltaWindow first, second;
    first.Add("abc");
    second.indicator = DeltaWindow::kFromTarget;
    second.source_length = 3;
    second.Copy(3, 0);
    const std::string delta = DeltaFileHeader('\0') + first.Bytes() + second.Bytes();
    EXPECT_EQ(Decode("", delta), "abcabc");
    decoder_.SetAllowVcdTarget(false);
    // The first window is still good; the second is refused for its source, and with it the whole
    // delta.
    EXPECT_EQ(Decode("", delta), std::nullopt);
    EXPECT_THAT(log_text, HasSubstr("Delta file contains VCD_TARGET flag, which is not allowed by current decoder settings"));
}

TEST_F(DeltaStreamDecoderTest, NeedsAStart) {
    std::string text;
    OutputString output(text);
    EXPECT_FALSE(decoder_.DecodePiece({}, output));
    EXPECT_FALSE(decoder_.FinishDecoding());
    EXPECT_EQ(log_text,
              "DecodePiece() called without StartDecoding()\n"
              "FinishDecoding() called before StartDecoding(), or called after DecodePiece() returned false\n");
}

}  // namespace
}  // namespace net::vcdiff
