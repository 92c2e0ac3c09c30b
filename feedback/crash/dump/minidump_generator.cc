/*
 * Writes a minidump of a task, stream by stream, into a file where room is allocated first and
 * filled afterwards. The thread list comes first, as it stores the stacks and notes them in
 * stacks_, from which the memory list then takes its entries. A record is copied into its list
 * once the data it points to has a place, and a failure at any step makes write return false. The
 * second generator reuses all this for an uncaught exception, but replaces the throwing thread's
 * stack and registers with ones made up from return addresses.
 */
#include "feedback/crash/dump/minidump_generator.h"

#include <algorithm>

namespace dulm::quemba_shunwick {

using minidump::Location;
using minidump::MemoryDescriptor;

constexpr uint16_t unknownArchitecture = 0xFFFF;
// Serves as the address and also as the content of a stack that couldn't be found.
constexpr uint64_t missingStackMark = 0xDEADBEEF;
constexpr uint32_t uncaughtExceptionCode = 0xDEADC0DE;
// On either side of the program counter, so 256 bytes at most.
constexpr uint64_t codeBytesAroundException = 128;
constexpr uint64_t firstFrameRecord = 8;  // of a made-up stack; 0 would end the walk
constexpr uint64_t farthestBelowStack = 1 << 20;

MinidumpGenerator::MinidumpGenerator(const TaskSource& task, ThreadId handlerThread)
    : processor_([&]() -> std::optional<Processor> {
          // Behind the architecture come the indices of frame pointer, stack pointer, program
          // counter and link register in ThreadState::registers. Amd64 has no link register: its
          // return addresses are on the stack. For another CPU there is no processor, and so no
          // state of any thread.
          if (task.facts().cpuType == cpuTypeArm64) return Processor{0x8003, 29, 31, 32, 30};
          if (task.facts().cpuType == cpuTypeAmd64) return Processor{9, 5, 4, 16, std::nullopt};
          return std::nullopt;
      }()),
      task_(task),
      handlerThread_(handlerThread) {}

bool MinidumpGenerator::write(const char* path) {
    // The order matters twice: the memory list needs the stacks that the thread list has stored,
    // and the exception has to be last, because it is left out by making the count one smaller.
    static constexpr std::pair<minidump::StreamType, Written (MinidumpGenerator::*)()> streams[] = {
        {minidump::threadListStream, &MinidumpGenerator::writeThreadListStream},
        {minidump::memoryListStream, &MinidumpGenerator::writeMemoryListStream},
        {minidump::systemInfoStream, &MinidumpGenerator::writeSystemInfoStream},
        {minidump::moduleListStream, &MinidumpGenerator::writeModuleListStream},
        {minidump::miscInfoStream, &MinidumpGenerator::writeMiscInfoStream},
        {minidump::reporterInfoStream, &MinidumpGenerator::writeReporterInfoStream},
        {minidump::exceptionStream, &MinidumpGenerator::writeExceptionStream},
    };
    const auto count = uint32_t(std::size(streams) - (exception_.thread || exception_.type ? 0 : 1));
    if (!file_.open(path) || !file_.allocate(sizeof(minidump::Header))) return false;
    const auto directory = file_.allocate(count * sizeof(minidump::DirectoryEntry));
    if (!directory) return false;
    // The header was the first thing allocated, so it belongs at offset 0. The directory behind it
    // takes 12 bytes for each stream, 84 for all seven.
    if (!file_.copy(0, minidump::Header{.streamCount = count, .directoryOffset = directory->offset, .timeStamp = task_.facts().now}))
        return false;

    for (size_t index = 0; index < count; ++index) {
        const auto stream = (this->*streams[index].second)();
        if (!stream) return false;
        // The entry can only be written now, since the stream's size and offset aren't known
        // before it has been written.
        const minidump::DirectoryEntry entry{streams[index].first, *stream};
        if (!file_.copy(directory->offset + index * sizeof entry, entry)) return false;
    }
    return true;
}

// Takes the room for the whole list at once: its records have to lie side by side, while the
// stacks, contexts and names they point to are allocated behind it.
template <class Record>
MinidumpGenerator::Written MinidumpGenerator::allocateList(size_t count) {
    const auto list = file_.allocate(sizeof(minidump::ListHeader) + count * sizeof(Record));
    return list && file_.copy(list->offset, minidump::ListHeader{.count = uint32_t(count)}) ? list : std::nullopt;
}

template <class Record>
bool MinidumpGenerator::copyIntoList(const Location& list, size_t index, const Record& record) {
    // Thread record 2, for example, lies 8 + 2 * 48 = 104 bytes behind the start of the list.
    return file_.copy(list.offset + sizeof(minidump::ListHeader) + index * sizeof record, record);
}

// Threads

MinidumpGenerator::Written MinidumpGenerator::writeThreadListStream() {
    const auto threads = task_.threads();
    // Must leave out just those threads that the loop skips. Otherwise the count in the list's
    // header wouldn't match the records that follow.
    const auto list = allocateList<minidump::Thread>(threads.size() - size_t(std::count(threads.begin(), threads.end(), handlerThread_)));
    if (!list) return std::nullopt;
    size_t index = 0;
    for (const ThreadId id : threads) {
        if (id == handlerThread_) continue;
        const auto thread = writeThreadStream(id);
        if (!thread || !copyIntoList(*list, index++, *thread)) return std::nullopt;
    }
    return list;
}

// The crashed thread's registers come from the exception if it brought them, and from the task
// otherwise. Whoever gets a state from here may use processor_ without a check, as without a
// processor there is none.
std::optional<ThreadState> MinidumpGenerator::stateOfThread(ThreadId thread) const {
    if (!processor_) return std::nullopt;
    return thread == exception_.thread && exception_.context ? exception_.context : task_.stateOfThread(thread);
}

std::optional<minidump::Thread> MinidumpGenerator::writeThreadStream(ThreadId thread) {
    // A missing state makes the whole dump fail, but a missing stack doesn't: writeStack puts a
    // mark in its place.
    const auto state = stateOfThread(thread);
    const auto stack = state ? writeStack(state->registers[processor_->stackPointer], mostStackBytesOf(thread)) : std::nullopt;
    return stack ? finishThread(thread, *stack, *state) : std::nullopt;
}

std::optional<minidump::Thread> MinidumpGenerator::finishThread(ThreadId thread, const MemoryDescriptor& stack, const ThreadState& state) {
    // The stack's bytes are stored once. Noting the descriptor here lets the memory list point to
    // the same place as the thread does.
    const auto context = stacks_.add(stack) ? writeContext(state) : std::nullopt;
    if (!context) return std::nullopt;
    return minidump::Thread{.id = thread, .stack = stack, .context = *context};
}

template <class Context>
static Context contextRecord(const ThreadState& state) {
    // Status and registers are all that is filled in; the flags keep their default, and the
    // floating-point part is zero.
    Context context{.status = state.status};
    // The record decides how much is copied, 33 registers for Arm64 and 17 for Amd64, so the state
    // must hold them in the same order and have at least as many.
    std::memcpy(&context.registers, state.registers.data(), sizeof context.registers);
    return context;
}

MinidumpGenerator::Written MinidumpGenerator::writeContext(const ThreadState& state) {
    // Everything else is written as Arm64, which is right because a state exists only for these
    // two processors.
    if (task_.facts().cpuType == cpuTypeAmd64) return file_.append(contextRecord<minidump::Amd64Context>(state));
    return file_.append(contextRecord<minidump::Arm64Context>(state));
}

// Memory

/// The region that holds the address and all behind it; none when nothing can be read at that address.
std::span<const MemoryRegion> MinidumpGenerator::regionsFrom(uint64_t address) const {
    const auto regions = task_.regions();
    // Relies on regions sorted by address: the first that ends behind the address either holds it
    // or begins after a gap. The end itself is no longer part of a region.
    const auto first = std::find_if(regions.begin(), regions.end(), [&](const MemoryRegion& region) { return region.end > address; });
    const bool holdsIt = first != regions.end() && first->start <= address && first->isReadable;
    return {holdsIt ? first : regions.end(), regions.end()};
}

/// All stacks share the room that a dump has for them; that of the crashed thread takes its part first.
uint64_t MinidumpGenerator::mostStackBytesOf(ThreadId thread) const {
    const TaskFacts& facts = task_.facts();
    if (thread == exception_.thread) return facts.mostStackBytes;
    // If one stack may take 512 KiB and all together 1024, each of 8 threads gets (1024 - 512) / 8
    // = 64 KiB. The limit for all must not be below that for one, as the difference is unsigned.
    return std::min(facts.mostStackBytes, (facts.mostBytesOfAllStacks - facts.mostStackBytes) / task_.threads().size());
}

/// A stack that has overflowed lies above its pointer, behind what can't be read.
MemoryRegion MinidumpGenerator::stackFrom(uint64_t pointer) const {
    const auto regions = task_.regions();
    // Unreadable regions are skipped, so a pointer at 0x7000 in a guard region up to 0x8000 leads
    // to the readable stack that begins at 0x8000.
    auto region = std::find_if(regions.begin(), regions.end(), [&](auto& one) { return one.end > pointer && one.isReadable; });
    if (pointer == 0 || region == regions.end()) return {};
    MemoryRegion stack{.start = std::max(pointer, region->start), .end = region->end, .isStack = region->isStack};
    // The next readable memory may be something else altogether; more than 1 MiB above the pointer
    // it isn't taken for the stack. An end of 0 tells the caller that there is none.
    if (stack.start - pointer > farthestBelowStack) return {};
    // A stack can be mapped in several pieces. They are joined only while they touch, are readable
    // and are all marked as stack, so that the copy never runs into a gap or into other memory.
    while (++region != regions.end() && stack.isStack && region->isStack && region->isReadable && region->start == stack.end)
        stack.end = region->end;
    return stack;
}

std::optional<MemoryDescriptor> MinidumpGenerator::writeStack(uint64_t pointer, uint64_t mostBytes) {
    const MemoryRegion stack = stackFrom(pointer);
    // The copy begins at the stack pointer and goes up, so when the limit cuts it short, the
    // newest frames are kept and the oldest are lost.
    if (stack.end != 0) return writeMemory(stack.start, std::min(stack.end - stack.start, mostBytes));
    // These 16 bytes keep the thread in the list, with its registers, though its stack can't be
    // read.
    const auto mark = file_.append(std::array{missingStackMark, missingStackMark});
    return mark ? std::optional(MemoryDescriptor{missingStackMark, *mark}) : std::nullopt;
}

std::optional<MemoryDescriptor> MinidumpGenerator::writeMemory(uint64_t start, uint64_t size) {
    const auto place = file_.allocate(size);
    if (!place) return std::nullopt;
    uint8_t chunk[4096];
    // Goes through the small buffer in steps, 10000 bytes as 4096, 4096 and 1808. One step that
    // can't be read makes the whole dump fail, so callers ask only for ranges within readable
    // regions.
    for (uint64_t done = 0; done < size; done += sizeof chunk) {
        const size_t count = std::min<uint64_t>(sizeof chunk, size - done);
        if (!task_.read(start + done, chunk, count) || !file_.copy(place->offset + done, chunk, count)) return std::nullopt;
    }
    return MemoryDescriptor{start, *place};
}

std::optional<MemoryRegion> MinidumpGenerator::codeAroundException() const {
    const auto state = exception_.thread && exception_.type ? stateOfThread(exception_.thread) : std::nullopt;
    if (!state) return std::nullopt;
    const uint64_t counter = state->registers[processor_->programCounter];
    const auto regions = regionsFrom(counter);
    if (regions.empty()) return std::nullopt;
    // Both sides stop at the edge of the region, behind which reading might fail. With the counter
    // 40 bytes after the region's start, the range is 40 + 128 = 168 bytes long.
    return MemoryRegion{counter - std::min(codeBytesAroundException, counter - regions[0].start),
                        counter + std::min(codeBytesAroundException, regions[0].end - counter)};
}

MinidumpGenerator::Written MinidumpGenerator::writeMemoryListStream() {
    const auto code = codeAroundException();
    const auto stacks = stacks_.all();
    // The code around the exception, if there is any, gets the last entry, behind those of the
    // stacks.
    const auto list = allocateList<MemoryDescriptor>(stacks.size() + (code ? 1 : 0));
    if (!list) return std::nullopt;
    for (size_t index = 0; index < stacks.size(); ++index)
        if (!copyIntoList(*list, index, stacks[index])) return std::nullopt;
    if (!code) return list;
    const auto written = writeMemory(code->start, code->end - code->start);
    return written && copyIntoList(*list, stacks.size(), *written) ? list : std::nullopt;
}

// Modules

MinidumpGenerator::Written MinidumpGenerator::writeModuleListStream() {
    TaskImageList images(arena_);
    const auto list = images.read(task_) ? allocateList<minidump::Module>(images.images().size()) : std::nullopt;
    if (!list) return std::nullopt;
    size_t index = 0;
    for (const auto& image : images.images()) {
        const auto module = writeModule(image);
        if (!module || !copyIntoList(*list, index++, *module)) return std::nullopt;
    }
    return list;
}

// The version is packed as 16, 8 and 8 bits and is spread over four fields of 16: 1.2.3, stored as
// 0x00010203, becomes 0x00000001 and 0x00020003, which reads as 0.1.2.3.
static minidump::VersionInfo versionRecord(uint32_t version) {
    return {.signature = 0xFEEF04BD,
            .structureVersion = 0x10000,
            .fileVersionHigh = version >> 16,
            .fileVersionLow = ((version >> 8) & 0xFF) << 16 | (version & 0xFF)};
}

std::optional<minidump::Module> MinidumpGenerator::writeModule(const TaskImageList::Image& image) {
    // An empty record, not a skipped one: the list was allocated with a place for each image.
    if (!image.hasText) return minidump::Module{};
    const auto name = file_.writeString(image.path);
    const auto codeView = name ? writeCodeView(image) : std::nullopt;
    if (!codeView) return std::nullopt;
    return minidump::Module{.base = image.base,
                            .size = uint32_t(image.size),
                            .nameOffset = name->offset,
                            .version = image.version ? versionRecord(*image.version) : minidump::VersionInfo{},
                            .codeView = *codeView};
}

/// A GUID begins with three little-endian numbers: swapped, it is shown with the digits of the identifier.
static ModuleIdentifier::Bytes asGuid(ModuleIdentifier::Bytes bytes) {
    // The identifier 00112233-4455-6677 becomes the bytes 33 22 11 00 55 44 77 66; the eight that
    // follow stay as they are.
    std::reverse(&bytes[0], &bytes[4]);
    std::swap(bytes[4], bytes[5]);
    std::swap(bytes[6], bytes[7]);
    return bytes;
}

MinidumpGenerator::Written MinidumpGenerator::writeCodeView(const TaskImageList::Image& image) {
    const char* slash = std::strrchr(image.path, '/');
    // Only what follows the last slash is stored here, while the module's own name record keeps
    // the whole path.
    const std::string_view name = slash ? slash + 1 : "<Unknown>";
    const minidump::CodeView record{.guid = asGuid(image.identifier.value_or(ModuleIdentifier::Bytes{}))};
    // The extra byte ends the name. It isn't copied, so this counts on allocated room being zero
    // until something is written to it.
    const auto place = file_.allocate(sizeof record + name.size() + 1);
    const bool isWritten =
        place && file_.copy(place->offset, record) && file_.copy(place->offset + sizeof record, name.data(), name.size());
    return isWritten ? place : std::nullopt;
}

// The small streams

MinidumpGenerator::Written MinidumpGenerator::writeSystemInfoStream() {
    const TaskFacts& facts = task_.facts();
    // The record is allocated before the string, and only its own place is returned, so the build
    // string lies outside the stream and is reached through servicePackOffset.
    const auto place = file_.allocate(sizeof(minidump::SystemInfo));
    const auto build = place ? file_.writeString(facts.system.build.data()) : std::nullopt;
    if (!build) return std::nullopt;
    const minidump::SystemInfo info{.architecture = processor_ ? processor_->architecture : unknownArchitecture,
                                    .processors = uint8_t(facts.processors),
                                    .majorVersion = facts.system.numbers[0],
                                    .minorVersion = facts.system.numbers[1],
                                    .buildNumber = facts.system.numbers[2],
                                    .servicePackOffset = build->offset};
    return file_.copy(place->offset, info) ? place : std::nullopt;
}

MinidumpGenerator::Written MinidumpGenerator::writeMiscInfoStream() {
    const TaskFacts& facts = task_.facts();
    return file_.append(minidump::MiscInfo{.processId = facts.processId,
                                           .creationTime = facts.startTime,
                                           .userTime = facts.userSeconds,
                                           .kernelTime = facts.kernelSeconds,
                                           .mostMegahertz = facts.mostMegahertz,
                                           .megahertz = facts.megahertz,
                                           .megahertzLimit = facts.mostMegahertz});
}

MinidumpGenerator::Written MinidumpGenerator::writeReporterInfoStream() {
    using minidump::ReporterInfo;
    // Without both a thread and a type there is nobody to name as the requesting thread, and the
    // validity says so.
    if (exception_.thread && exception_.type)
        return file_.append(ReporterInfo{ReporterInfo::bothThreadsAreValid, handlerThread_, exception_.thread});
    return file_.append(ReporterInfo{ReporterInfo::dumpThreadIsValid, handlerThread_, 0});
}

MinidumpGenerator::Written MinidumpGenerator::writeExceptionStream() {
    const auto state = stateOfThread(exception_.thread);
    if (!state) return std::nullopt;
    // For a bad access the subcode is the address that was touched, which tells more than where
    // the code was; for all other types the program counter is used.
    return writeException(*state,
                          exception_.type == exceptionBadAccess ? exception_.subcode : state->registers[processor_->programCounter]);
}

MinidumpGenerator::Written MinidumpGenerator::writeException(const ThreadState& state, uint64_t address) {
    // The record's place is taken first, but it is filled last, because it has to point to the
    // context written behind it.
    const auto place = file_.allocate(sizeof(minidump::Exception));
    const auto context = place ? writeContext(state) : std::nullopt;
    if (!context) return std::nullopt;
    // The exception's type goes into the code field, and its own code into the flags.
    const minidump::Exception record{.threadId = exception_.thread,
                                     .code = uint32_t(exception_.type),
                                     .flags = exception_.code,
                                     .address = address,
                                     .context = *context};
    return file_.copy(place->offset, record) ? place : std::nullopt;
}

// An exception that nobody has caught

IosExceptionMinidumpGenerator::IosExceptionMinidumpGenerator(const TaskSource& task, ThreadId throwingThread,
                                                             std::span<const uint64_t> returnAddresses)
    : MinidumpGenerator(task), returnAddresses_(returnAddresses) {
    // Thread and type are both set, so the dump gets an exception stream and names the throwing
    // thread as the requesting one.
    setExceptionInformation({.type = exceptionSoftware, .code = uncaughtExceptionCode, .thread = throwingThread});
}

// Needs a processor and at least one return address; both callers check this first. The registers
// describe the place of the throw, not where the thread is now.
ThreadState IosExceptionMinidumpGenerator::crashingContext() const {
    ThreadState state;
    state.registers[processor_->programCounter] = returnAddresses_[0];
    // The made-up stack begins at address 0, so an offset in it is an address too, and this one
    // leads to its first frame record.
    state.registers[processor_->framePointer] = firstFrameRecord;
    if (processor_->linkRegister && returnAddresses_.size() > 1) state.registers[*processor_->linkRegister] = returnAddresses_[1];
    return state;
}

MinidumpGenerator::Written IosExceptionMinidumpGenerator::writeExceptionStream() {
    return processor_ && !returnAddresses_.empty() ? writeException(crashingContext(), returnAddresses_[0]) : std::nullopt;
}

std::optional<minidump::Thread> IosExceptionMinidumpGenerator::writeThreadStream(ThreadId thread) {
    // The other threads are real ones and are written with their own stacks and registers.
    if (thread != exception_.thread) return MinidumpGenerator::writeThreadStream(thread);
    if (!processor_ || returnAddresses_.empty()) return std::nullopt;

    struct FrameRecord {
        uint64_t next, returnAddress;
    };
    // The program counter holds the first return address and, on Arm64, the link register the
    // second. The stack needs records only for the rest.
    const size_t inRegisters = processor_->linkRegister ? 2 : 1;
    // Five addresses on Arm64 give 5 + 1 - 2 = 4 records at 8, 24, 40 and 56, in a stack of 72
    // bytes. Three of them hold the remaining addresses, and the zero record ends the walk.
    const size_t records = returnAddresses_.size() + 1 - inRegisters;  // the last one stays zero
    const auto stack = file_.allocate(firstFrameRecord + records * sizeof(FrameRecord));
    if (!stack) return std::nullopt;
    // Written as index + 1 because records is 0 when Arm64 has a single address: records - 1 would
    // wrap around to a huge number.
    for (size_t index = 0; index + 1 < records; ++index) {
        const uint64_t at = firstFrameRecord + index * sizeof(FrameRecord);
        // Each record points to the one right behind it, as a chain of saved frame pointers does
        // on a real stack.
        if (!file_.copy(stack->offset + at, FrameRecord{at + sizeof(FrameRecord), returnAddresses_[inRegisters + index]}))
            return std::nullopt;
    }
    // Start address 0 makes the links between the records valid. The registers have to be the
    // made-up ones too, since only their frame pointer fits this stack.
    return finishThread(thread, {0, *stack}, crashingContext());
}

}  // namespace dulm::quemba_shunwick
