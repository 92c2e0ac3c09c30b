#pragma once
#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

namespace dulm::quemba_shunwick {

using ThreadId = uint32_t;  // 0: none

enum CpuType : uint32_t { cpuTypeAmd64 = 0x01000007, cpuTypeArm64 = 0x0100000C };
#if defined(__x86_64__)
constexpr uint32_t ownCpuType = cpuTypeAmd64;
#elif defined(__aarch64__)
constexpr uint32_t ownCpuType = cpuTypeArm64;
#else
constexpr uint32_t ownCpuType = 0;  // whose registers no dump can hold
#endif

enum ExceptionType : int32_t {
    exceptionNone = 0,
    exceptionBadAccess = 1,
    exceptionBadInstruction = 2,
    exceptionArithmetic = 3,
    exceptionSoftware = 5,
    exceptionBreakpoint = 6,
};

struct ThreadState {
    /// ARM64: x0 to x28, fp, lr, sp, pc. AMD64: rax, rcx, rdx, rbx, rsp, rbp, rsi, rdi, r8 to r15, rip.
    std::array<uint64_t, 33> registers{};
    uint32_t status = 0;
};

struct ExceptionInformation {
    ExceptionType type = exceptionNone;
    uint32_t code = 0;
    uint64_t subcode = 0;  // of a bad access: the address
    ThreadId thread = 0;
    std::optional<ThreadState> context;  // that thread's registers when it happened; none: as they are now
};

struct MemoryRegion {
    uint64_t start = 0, end = 0;
    bool isReadable = true;
    bool isStack = false;
};

struct TaskImage {
    const char* path = "";
    uint64_t header = 0;  // its address
    uint64_t slide = 0;   // how far it was moved; asked only of the own task's Mach-O images
};

struct SystemVersion {
    /// Of the version count its first three runs of digits, of the build its first 15 characters.
    static SystemVersion from(std::string_view version, std::string_view build);
    std::array<uint32_t, 3> numbers{};
    std::array<char, 16> build{};
};

struct TaskFacts {
    uint32_t cpuType = cpuTypeArm64;
    bool isOwnTask = true;
    uint32_t now = 0, startTime = 0;  // seconds since 1970
    uint32_t processId = 0, userSeconds = 0, kernelSeconds = 0;
    uint32_t processors = 0, mostMegahertz = 0, megahertz = 0;
    SystemVersion system;
    uint64_t mostStackBytes = UINT32_MAX;  // that are worth keeping, of each thread
    uint64_t mostBytesOfAllStacks = UINT64_MAX;
    uint64_t firstStackEnd = UINT64_MAX;  // behind it lies the environment, with the user's keys and tokens
};

/// What the kernel says about a process that stands still. Nothing here may use the heap or take a lock.
class TaskSource {
public:
    virtual ~TaskSource() = default;
    virtual const TaskFacts& facts() const = 0;
    virtual std::span<const ThreadId> threads() const = 0;
    virtual std::optional<ThreadState> stateOfThread(ThreadId thread) const = 0;
    virtual std::span<const MemoryRegion> regions() const = 0;  // by address
    virtual bool read(uint64_t address, void* into, size_t size) const = 0;
    virtual std::span<const TaskImage> images() const = 0;  // in the linker's order
};

}  // namespace dulm::quemba_shunwick
