/*
 * Checks the minidump of a made-up task, byte for byte in the first test and field by field in the
 * others. The fixture fills in the task's facts, memory regions, images and registers; a test then
 * alters just the part it is about, runs a generator and looks at the resulting file. Records are
 * addressed by their size and the offsets within them: a thread takes 48 bytes and a module 108,
 * behind a count that is padded to 8 bytes.
 */
#include "feedback/crash/dump/minidump_generator.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "feedback/crash/testing/dump_reader.h"
#include "feedback/crash/testing/made_up_image.h"
#include "feedback/crash/testing/made_up_task.h"
#include "platform/base/encoding.h"
#include "platform/storage/testing/folder.h"
#include "platform/system/security.h"

namespace dulm::quemba_shunwick {
namespace {

// Indexes among the registers of a ThreadState, after the 31 general ones at 0 to 30.
constexpr size_t sp = 31, pc = 32;
constexpr uint64_t programAddress = 0x100004000;

// The values are copied as they lie in memory, so the expected bytes are little-endian only on a
// little-endian machine.
std::string words(std::initializer_list<uint32_t> values) { return {reinterpret_cast<const char*>(values.begin()), 4 * values.size()}; }
std::string longs(std::initializer_list<uint64_t> values) { return {reinterpret_cast<const char*>(values.begin()), 8 * values.size()}; }
std::string zeros(size_t count) { return std::string(count, '\0'); }

/// Thread 7 runs the program, and thread 9 writes the dump.
struct Minidump : testing::Test {
    TemporaryFolder folder;
    const std::string path = folder.path + "/a.dmp";
    const std::string program = MadeUpImage{.fileType = 2}.segment("__TEXT", 0x100000000, 0x200).uuid("0123456789abcdef").bytes(0x200);
    MadeUpTask task;

    Minidump() {
        task.known = {.now = 1'500'000'000, .startTime = 1'400'000'000, .processId = 42, .userSeconds = 3, .kernelSeconds = 4};
        task.known.processors = 2;
        task.known.mostMegahertz = 1400;
        task.known.megahertz = 600;
        task.known.system = SystemVersion::from("8.4b1", "1H");
        // The stack pointer 0x100A points 10 bytes into this region, just behind "below it: ". The
        // stack goes on through the adjoining 4 bytes at 0x1010 and ends at 0x1014, because that
        // region lacks the flag that these two have.
        task.map(0x1000, "below it: stack!", true);
        task.map(0x1010, "more", true);
        task.map(0x1014, "heap");
        // The image is linked at 0x100000000 and mapped 0x4000 higher, which is the slide given in
        // the next line.
        task.map(programAddress, program);
        task.loaded = {{"/a/dulm", programAddress, 0x4000}};
        task.threadIds = {7, 9};
        task.states[7].registers[0] = 0xAA;
        task.states[7].registers[sp] = 0x100A;
        task.states[7].registers[pc] = programAddress + 4;
        task.states[7].status = 0x60;
    }
    // Removes the dump of an earlier call first, since write() refuses a path that exists; that
    // lets one test write several dumps.
    DumpReader written(MinidumpGenerator&& generator, const ExceptionInformation& exception = {}, bool succeeds = true) {
        if (exception.type) generator.setExceptionInformation(exception);
        std::filesystem::remove(path);
        EXPECT_EQ(generator.write(path.c_str()), succeeds);
        return DumpReader::ofFile(path);
    }
};

TEST_F(Minidump, IsTheseBytes) {
    {
        MinidumpGenerator generator(task, 9);
        generator.setExceptionInformation({exceptionBadAccess, 2, 0x1234567890, 7});
        ASSERT_TRUE(generator.write(path.c_str()));
    }
    // After 8 leading bytes come the 31 general registers, the stack pointer, the program counter
    // and 4 bytes of status: 8 + 248 + 16 + 4 = 276, and 520 more make the 796 bytes that the
    // locations give.
    const std::string context =
        longs({0x80000006, 0xAA}) + zeros(30 * 8) + longs({0x100A, programAddress + 4}) + words({0x60}) + zeros(520);
    const std::string stack = longs({0x100A}) + words({10, 176});
    // Each block begins at the next multiple of 8: the directory's 7 entries of 12 bytes end at 32
    // + 84 = 116, so the thread list begins at 120. The code holds 132 bytes, from the start of
    // the mapping, 4 below the program counter, to 128 above it. In the code view the UUID's first
    // 4 bytes are reversed and the next two pairs swapped, as in a little-endian GUID; the last 8
    // keep their order.
    const std::pair<size_t, std::string> blocks[] = {
        {0, "MDMP" + words({0xA793, 7, 32, 0, 1'500'000'000, 0, 0})},
        {32, words({3, 56, 120, 5, 40, 992, 7, 56, 1168, 4, 116, 1240, 15, 832, 1416, 0x53680001, 12, 2248, 6, 168, 2264})},
        {120, words({1, 0, 7, 0, 0, 0, 0, 0}) + stack + words({796, 192})},
        {176, "stack!more"},
        {192, context},
        {992, words({2, 0}) + stack + longs({programAddress}) + words({132, 1032})},
        {1032, program.substr(0, 132)},
        {1168, words({0x8003, 0x00020000, 8, 4, 1, 0x8102, 1224})},
        {1224, words({4, '1' | 'H' << 16})},
        {1240, words({1, 0}) + longs({programAddress}) + words({0x200, 0, 0, 1360}) + zeros(52) + words({29, 1384})},
        {1360, words({14}) + std::string("/\0a\0/\0d\0u\0l\0m", 13)},
        {1384, "RSDS3210547689abcdef" + zeros(4) + "dulm"},
        {1416, words({832, 7, 42, 1'400'000'000, 3, 4, 1400, 600, 1400})},
        {2248, words({3, 9, 7})},
        {2264, words({7, 0, 1, 2}) + longs({0, 0x1234567890}) + zeros(128) + words({796, 2432})},
        {2432, context},
    };
    // The last context ends at 2432 + 796 = 3228, and the file is padded to a multiple of 8 as
    // well.
    std::string expected = zeros(3232);
    for (const auto& [offset, bytes] : blocks) expected.replace(offset, bytes.size(), bytes);
    EXPECT_EQ(lowercaseHex(DumpReader::ofFile(path).bytes), lowercaseHex(expected));
    EXPECT_EQ(std::filesystem::status(path).permissions(), std::filesystem::perms(0600));
    EXPECT_FALSE(MinidumpGenerator(task, 9).write(path.c_str())) << "it never writes over a file";
}

TEST_F(Minidump, WithoutAnExceptionHasSixStreams) {
    const auto dump = written(MinidumpGenerator(task, 9));
    EXPECT_EQ(dump.u32(8), 6U);
    // The first word has a bit for each of the two thread ids that is valid. Here that is only the
    // handler's; with an exception in thread 7 the words are 3, 9, 7.
    EXPECT_EQ(dump.stream(0x53680001).bytes, words({1, 9, 0}));
    // Just the stack, since code is saved only around an exception.
    EXPECT_EQ(dump.stream(5).u32(0), 1U);
}

TEST_F(Minidump, TakesTheRegistersOfTheMomentOfTheException) {
    ThreadState then;
    // 1 GiB above the program, where nothing is mapped.
    then.registers[sp] = programAddress + (1 << 30);
    then.registers[pc] = 0x77;
    const auto dump = written(MinidumpGenerator(task, 9), {exceptionSoftware, 0x10002, 0x55, 7, then});
    // For this type the address is the program counter; the bad access in the first test gave its
    // own, 0x1234567890.
    EXPECT_EQ(dump.stream(6).u64(24), 0x77U);
    const auto thread = dump.stream(3).item(0, 48);
    EXPECT_EQ(thread.u64(24), 0xDEADBEEF) << "nothing is mapped at that stack pointer";
    EXPECT_EQ(dump.at(thread, 32).bytes, longs({0xDEADBEEF, 0xDEADBEEF}));
    EXPECT_EQ(dump.stream(5).u32(0), 1U) << "nor is there any code";
}

TEST_F(Minidump, AnOverflownStackBeginsAboveWhatCantBeRead) {
    // Below every region. The stack is taken from the next one up, at 0x1000, and has 16 + 4 =
    // 0x14 bytes.
    task.states[7].registers[sp] = 0xF00;
    const auto thread = written(MinidumpGenerator(task, 9)).stream(3).item(0, 48);
    EXPECT_EQ(thread.u64(24), 0x1000U);
    EXPECT_EQ(thread.u32(32), 0x14U);
}

TEST_F(Minidump, AFailedStreamLeavesTheHeaderAndTheStreamsBeforeIt) {
    auto dump = written(MinidumpGenerator(task), {}, false);  // nobody knows the registers of thread 9
    EXPECT_TRUE(dump.bytes.starts_with("MDMP"));
    EXPECT_EQ(dump.stream(3).bytes, "");

    // A 32-bit image in the task's own process makes TaskImageList::read() fail, and the module
    // list with it. The system information is written earlier and so survives.
    task.map(0x200000000, MadeUpImage{.is64Bit = false}.segment("__TEXT", 0, 16).bytes());
    task.loaded.push_back({"/old", 0x200000000});
    dump = written(MinidumpGenerator(task, 9), {}, false);
    EXPECT_EQ(dump.stream(7).bytes.size(), 56U);
    EXPECT_EQ(dump.stream(4).bytes, "");
}

TEST_F(Minidump, ListsTheProgramFirstAndOtherModulesInTheLinkersOrder) {
    // The text segment's 0x204 bytes bound what is read for the identifier, and the section's 4
    // bytes at 0x200 just fit.
    task.map(0x200000000, MadeUpImage().segment("__TEXT", 0, 0x204, {{4, 0x200}}).bytes(0x200) + "code");
    task.map(0x300000000, MadeUpImage().segment("__DATA", 0, 16).bytes());
    task.loaded.insert(task.loaded.begin(), {{"/no/text", 0x300000000}, {"\U0001F600é", 0x200000000, 0x200000000}});
    const auto dump = written(MinidumpGenerator(task, 9));
    const auto modules = dump.stream(4);
    EXPECT_EQ(dump.text(modules.item(0, 108).u32(20)), u"/a/dulm");
    // An image without text keeps its place as a blank record, so the indexes of the others still
    // match the linker's order.
    EXPECT_EQ(modules.item(1, 108).bytes, zeros(108));
    EXPECT_EQ(dump.text(modules.item(2, 108).u32(20)), u"\U0001F600é");
    // Skips the 4-byte signature and the 8 identifier bytes that are reordered. The path, which
    // has no slash and isn't ASCII, is whole in UTF-16 but "<Unknown>" here.
    const std::string codeView = dump.at(modules.item(2, 108), 76).bytes;
    EXPECT_EQ(codeView.substr(12), md5("code").substr(8) + zeros(4) + "<Unknown>" + zeros(1));
}

TEST_F(Minidump, OfAnotherTaskSortsItsModulesAndTakesIdentifiersFromTheirFiles) {
    task.known.isOwnTask = false;
    const std::string library = folder.path + "/library";
    std::ofstream(library) << MadeUpImage().uuid("on the disk.....").bytes();
    task.map(0x200000000, MadeUpImage().segment("__TEXT", 0x1000, 16).libraryVersion(0x00030201).uuid("in memory.......").bytes());
    task.map(0x300000000, MadeUpImage().segment("__TEXT", 0, 16).bytes());
    task.map(0x400000000, MadeUpImage().segment("__DATA", 0, 16).bytes());
    // Sorting puts the program at 0x100004000 first. "/none" drops out for want of text, and
    // "/same" because an earlier image has its address.
    task.loaded.insert(task.loaded.begin(),
                       {{"/high", 0x300000000}, {"/none", 0x400000000}, {library.c_str(), 0x200000000}, {"/same", 0x200000000}});
    const auto dump = written(MinidumpGenerator(task, 9));
    const auto modules = dump.stream(4);
    ASSERT_EQ(modules.u32(0), 3U);
    EXPECT_EQ(modules.item(0, 108).bytes.substr(24, 16), zeros(16));
    EXPECT_EQ(modules.item(1, 108).u64(0), 0x200000000U);
    // 0x00030201 is version 3.2.1, stored as 3 in one word and 2 and 1 in the halves of the next.
    EXPECT_EQ(modules.item(1, 108).bytes.substr(24, 16), words({0xFEEF04BD, 0x10000, 3, 0x00020001}));
    EXPECT_EQ(dump.at(modules.item(1, 108), 76).bytes.substr(12, 8), "isk.....");
    EXPECT_EQ(dump.text(modules.item(2, 108).u32(20)), u"/high");
}

TEST_F(Minidump, MakesUpTheStackOfAnUncaughtException) {
    struct Case {
        uint32_t cpuType;
        std::vector<uint64_t> addresses;
        std::string stack;
    } const cases[] = {
        {cpuTypeArm64, {0xA}, zeros(8)},
        {cpuTypeArm64, {0xA, 0xB, 0xC}, longs({0, 24, 0xC, 0, 0})},
        {cpuTypeAmd64, {0xA, 0xB, 0xC}, longs({0, 24, 0xB, 40, 0xC, 0, 0})},  // it has no link register
    };
    // This generator names no handler thread, so thread 9 would be dumped too and fail for want of
    // registers. The arm64 image has to go because it can't be described once the processor is
    // another.
    task.threadIds = {7};
    task.loaded.clear();
    for (const Case& one : cases) {
        task.known.cpuType = one.cpuType;
        const auto dump = written(IosExceptionMinidumpGenerator(task, 7, one.addresses));
        // The made-up stack starts at address 0 and the frame pointer is 8. For three arm64
        // addresses, 8 holds the next frame, 24, and 16 the return address 0xC; the zeros at 24
        // end the walk. 0xA and 0xB are in registers.
        EXPECT_EQ(dump.at(dump.stream(3).item(0, 48), 32).bytes, one.stack);
        EXPECT_EQ(dump.stream(6).bytes.substr(0, 32), words({7, 0, 5, 0xDEADC0DE}) + longs({0, 0xA}));
        const auto context = dump.at(dump.stream(6), 160);
        if (one.cpuType == cpuTypeArm64)
            EXPECT_EQ(context.bytes.substr(240, 32), longs({8, one.addresses.size() > 1 ? 0xBU : 0, 0, 0xA}));
        else
            EXPECT_EQ(std::pair(context.u64(160), context.u64(248)), (std::pair<uint64_t, uint64_t>(8, 0xA)));
    }
    // Without any return address there is no context to make up, and writing fails.
    written(IosExceptionMinidumpGenerator(task, 7, {}), {}, false);
}

}  // namespace
}  // namespace dulm::quemba_shunwick
