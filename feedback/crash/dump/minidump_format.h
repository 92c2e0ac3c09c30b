/*
 * Lays out the records that a minidump is put together from. The header leads to a directory,
 * whose entries tell the type and place of each stream; the records in the streams point on to
 * stacks, contexts and names by their offset in the file. Packing to 4 bytes and the asserted
 * sizes keep the layout free of unexpected gaps. Fields that a braced initializer leaves out get
 * their default from here, or zero.
 */
#pragma once
#include <array>
#include <bit>
#include <cstdint>

/// The records of a minidump, as they lie in the file.
namespace dulm::quemba_shunwick::minidump {

// The records go into the file just as they lie in memory, so a big-endian machine would write
// their numbers the wrong way round.
static_assert(std::endian::native == std::endian::little);

enum StreamType : uint32_t {
    threadListStream = 3,
    moduleListStream = 4,
    memoryListStream = 5,
    exceptionStream = 6,
    systemInfoStream = 7,
    miscInfoStream = 15,
    reporterInfoStream = 0x53680001,
};

#pragma pack(push, 4)

struct Header {
    uint32_t signature = 0x504D444D;  // "MDMP"
    uint32_t version = 0xA793;
    uint32_t streamCount, directoryOffset, checksum, timeStamp;
    uint64_t flags;
};

struct Location {
    uint32_t size, offset;
};

struct DirectoryEntry {
    uint32_t type;
    Location location;
};

// With the padding, the first record of a list begins 8 bytes behind the list's start.
struct ListHeader {
    uint32_t count, padding;
};

struct MemoryDescriptor {
    uint64_t start;
    Location bytes;
};

struct Thread {
    uint32_t id, suspendCount, priorityClass, priority;
    uint64_t environmentBlock;
    MemoryDescriptor stack;
    Location context;
};

// Register 31 is the stack pointer and 32 the program counter. 8 + 264 + 4 + 520 bytes make 796;
// aligned to 8, the record would grow to 800.
struct Arm64Context {
    uint64_t flags = 0x80000006;
    uint64_t registers[33];
    uint32_t status;
    uint8_t floatingPoint[520];
};

// The last of the 17 registers, at index 16, is the program counter.
struct Amd64Context {
    uint64_t home[6];
    uint32_t flags = 0x00100003;
    uint32_t mediaControl;
    uint16_t segments[6];
    uint32_t status;
    uint64_t debugRegisters[6];
    uint64_t registers[17];
    uint8_t floatingPoint[976];
};

struct Exception {
    uint32_t threadId, padding;
    uint32_t code, flags;
    uint64_t nestedRecord, address;
    uint32_t parameterCount, morePadding;
    uint64_t parameters[15];
    Location context;
};

struct SystemInfo {
    uint16_t architecture, level, revision;
    uint8_t processors, productType;
    uint32_t majorVersion, minorVersion, buildNumber;
    uint32_t platform = 0x8102;
    uint32_t servicePackOffset;
    uint16_t suiteMask, reserved;
    uint8_t processorInformation[24];
};

struct MiscInfo {
    uint32_t size = 832;
    uint32_t flags = 7;  // it holds the process id, its times and the processor's speed
    uint32_t processId, creationTime, userTime, kernelTime;
    uint32_t mostMegahertz, megahertz, megahertzLimit;
    uint8_t rest[796];
};

struct VersionInfo {
    uint32_t signature, structureVersion, fileVersionHigh, fileVersionLow;
    uint32_t rest[9];
};

struct Module {
    uint64_t base;
    uint32_t size, checksum, timeStamp, nameOffset;
    VersionInfo version;
    Location codeView, miscRecord;
    uint64_t reserved[2];
};

struct CodeView {                     // the module's file name follows
    uint32_t signature = 0x53445352;  // "RSDS"
    std::array<uint8_t, 16> guid;
    uint32_t age;
};

// The validity is a set of bits: 1 for the dumping thread, 2 for the requesting one, so 3 for
// both.
struct ReporterInfo {
    enum Validity : uint32_t { dumpThreadIsValid = 1, bothThreadsAreValid = 3 };
    uint32_t validity, dumpThread, requestingThread;
};

#pragma pack(pop)

static_assert(sizeof(Header) == 32 && sizeof(DirectoryEntry) == 12 && sizeof(Thread) == 48 && sizeof(Exception) == 168);
static_assert(sizeof(Arm64Context) == 796 && sizeof(Amd64Context) == 1232);
static_assert(sizeof(SystemInfo) == 56 && sizeof(MiscInfo) == 832 && sizeof(Module) == 108 && sizeof(CodeView) == 24);

}  // namespace dulm::quemba_shunwick::minidump
