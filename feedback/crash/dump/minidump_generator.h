#pragma once
#include "feedback/crash/dump/dump_file_writer.h"
#include "feedback/crash/dump/task_image_list.h"

namespace dulm::quemba_shunwick {

/// Writes one minidump of a task: its threads with their stacks, its modules, the system, and the exception if there is one. Uses no heap
/// and no lock, so it may run in a process that has crashed.
class MinidumpGenerator {
public:
    /// The handler thread is left out of the dump.
    explicit MinidumpGenerator(const TaskSource& task, ThreadId handlerThread = 0);
    virtual ~MinidumpGenerator() = default;

    void setExceptionInformation(const ExceptionInformation& exception) { exception_ = exception; }
    /// Once. Stops at the first failure; what was written until then stays, with its header.
    bool write(const char* path);

protected:
    using Written = std::optional<minidump::Location>;  // none: it has failed
    struct Processor {
        uint16_t architecture;
        size_t framePointer, stackPointer, programCounter;  // among the registers of a ThreadState
        std::optional<size_t> linkRegister;
    };

    virtual Written writeExceptionStream();
    virtual std::optional<minidump::Thread> writeThreadStream(ThreadId thread);
    Written writeException(const ThreadState& state, uint64_t address);
    std::optional<minidump::Thread> finishThread(ThreadId thread, const minidump::MemoryDescriptor& stack, const ThreadState& state);

    const std::optional<Processor> processor_;  // none: one whose registers a dump can't hold
    DumpFileWriter file_;
    ExceptionInformation exception_;

private:
    Written writeThreadListStream();
    Written writeMemoryListStream();
    Written writeSystemInfoStream();
    Written writeModuleListStream();
    Written writeMiscInfoStream();
    Written writeReporterInfoStream();

    template <class Record>
    Written allocateList(size_t count);
    template <class Record>
    bool copyIntoList(const minidump::Location& list, size_t index, const Record& record);
    std::optional<ThreadState> stateOfThread(ThreadId thread) const;
    std::span<const MemoryRegion> regionsFrom(uint64_t address) const;
    uint64_t mostStackBytesOf(ThreadId thread) const;
    MemoryRegion stackFrom(uint64_t pointer) const;
    std::optional<MemoryRegion> codeAroundException() const;
    std::optional<minidump::MemoryDescriptor> writeStack(uint64_t pointer, uint64_t mostBytes);
    std::optional<minidump::MemoryDescriptor> writeMemory(uint64_t start, uint64_t size);
    Written writeContext(const ThreadState& state);
    std::optional<minidump::Module> writeModule(const TaskImageList::Image& image);
    Written writeCodeView(const TaskImageList::Image& image);

    const TaskSource& task_;
    const ThreadId handlerThread_;
    PageArena arena_;
    ArenaList<minidump::MemoryDescriptor> stacks_{arena_};
};

/// For an exception that nobody has caught: the stack of the throwing thread is made up, so that walking it gives the return addresses.
class IosExceptionMinidumpGenerator : public MinidumpGenerator {
public:
    IosExceptionMinidumpGenerator(const TaskSource& task, ThreadId throwingThread, std::span<const uint64_t> returnAddresses);

private:
    Written writeExceptionStream() override;
    std::optional<minidump::Thread> writeThreadStream(ThreadId thread) override;
    ThreadState crashingContext() const;

    const std::span<const uint64_t> returnAddresses_;  // the innermost first
};

}  // namespace dulm::quemba_shunwick
