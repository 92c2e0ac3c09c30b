/*
 * Turns the images that a task has loaded into the list that a dump's modules come from. Each is
 * tried as ELF and then as Mach-O, reading its headers from the task's memory. In the task's own
 * process the order is kept and an image that fits neither fails the whole list; for another task
 * such images are skipped and the rest sorted by address. Either way an executable, if one is
 * found, moves to the front.
 */
#include "feedback/crash/dump/task_image_list.h"

#include <elf.h>

#include <algorithm>

namespace dulm::quemba_shunwick {

namespace {
class ImageInTask : public ImageSource {
public:
    ImageInTask(const TaskSource& task, uint64_t address, uint64_t size = UINT64_MAX) : task_(task), address_(address), size_(size) {}
    bool read(uint64_t offset, void* into, size_t size) const override {
        // Subtracting only after the first check keeps the sum of offset and size from wrapping
        // round.
        return offset <= size_ && size <= size_ - offset && task_.read(address_ + offset, into, size);
    }

private:
    const TaskSource& task_;
    const uint64_t address_, size_;
};
}  // namespace

using ListedImage = TaskImageList::Image;

// Mach-O

static std::optional<ModuleIdentifier::Bytes> identifierOfMachImage(const TaskSource& task, const ListedImage& image) {
    const uint32_t cpuType = task.facts().cpuType;
    // In memory only the text segment's size may be read from the header on. If that gives no
    // identifier, or the task is another, the file at the image's path is asked.
    if (task.facts().isOwnTask)
        if (const auto inMemory = ModuleIdentifier(ImageInTask(task, image.header, image.size), cpuType).identifier()) return inMemory;
    return ModuleIdentifier(ImageFile(image.path), cpuType).identifier();
}

static std::optional<ListedImage> describeMachImage(const TaskSource& task, const TaskImage& loaded) {
    const bool isOwnTask = task.facts().isOwnTask;
    const ImageInTask source(task, loaded.header);
    LoadCommandWalker walker(source, task.facts().cpuType);
    if (!walker.header() || (isOwnTask && !walker.header()->is64Bit)) return std::nullopt;

    ListedImage image{.path = loaded.path, .isExecutable = walker.header()->isExecutable, .header = loaded.header};
    if (!isOwnTask) image.version = 0;
    while (walker.next()) {
        if (walker.type() == LoadCommandWalker::libraryId && !isOwnTask) image.version = walker.libraryVersion().value_or(0);
        const auto segment = walker.isSegment() && !image.hasText ? walker.segment() : std::nullopt;
        // The comparison is bounded because a name that fills its field has no terminator.
        if (!segment || std::strncmp(segment->name.data(), "__TEXT", segment->name.size()) != 0) continue;
        const bool beginsWithHeader = segment->fileOffset == 0 && segment->fileSize != 0;
        // A segment that holds the header shows how far the image moved: with the header at
        // 0x200000000 and an address of 0x1000, the base comes out as 0x200000000.
        const uint64_t foreignSlide = beginsWithHeader ? loaded.header - segment->address : 0;
        image.hasText = true;
        image.base = segment->address + (isOwnTask ? loaded.slide : foreignSlide);
        image.size = segment->size;
    }
    // Has to follow the loop, which finds the size that bounds the reading.
    if (image.hasText) image.identifier = identifierOfMachImage(task, image);
    return image;
}

// ELF

/// The beginning of the build id among the notes, if it is there.
static std::optional<ModuleIdentifier::Bytes> buildIdIn(const ImageSource& notes, size_t alignment) {
    Elf64_Nhdr note;
    // Ends when a header no longer fits into the notes. With 4-byte alignment, a 4-byte name and a
    // 20-byte id, the id is at 12 + 4 = 16 and the next note at 36. Of a longer id the first 16
    // bytes are taken; a shorter one is filled up with zeros.
    for (uint64_t at = 0; notes.read(at, &note, sizeof note);) {
        const uint64_t content = roundedUp(at + sizeof note + note.n_namesz, alignment);
        ModuleIdentifier::Bytes bytes{};
        if (note.n_type == NT_GNU_BUILD_ID && notes.read(content, bytes.data(), std::min<size_t>(note.n_descsz, bytes.size())))
            return bytes;
        at = roundedUp(content + note.n_descsz, alignment);
    }
    return std::nullopt;
}

static std::optional<ListedImage> describeElfImage(const TaskSource& task, const TaskImage& loaded) {
    Elf64_Ehdr header;
    // No result here lets read() try the image as Mach-O.
    if (!task.read(loaded.header, &header, sizeof header) || std::memcmp(header.e_ident, ELFMAG, SELFMAG) != 0) return std::nullopt;
    ListedImage image{.path = loaded.path, .header = loaded.header, .base = loaded.header};
    if (header.e_ident[EI_CLASS] != ELFCLASS64) return image;  // somebody has mapped a file that this process can't run

    const auto forEachSegment = [&](uint32_t type, auto visit) {
        Elf64_Phdr segment;
        for (size_t index = 0; index < header.e_phnum; ++index)
            if (task.read(loaded.header + header.e_phoff + index * sizeof segment, &segment, sizeof segment) && segment.p_type == type)
                visit(segment);
    };
    uint64_t slide = 0;
    // The first segment settles the slide and the last one the size. With the header at 0x5000 and
    // a first segment at 0x1000 with file offset 0, the slide is 0x4000; a last one at 0x3000 with
    // 0x800 bytes gives 0x2800.
    forEachSegment(PT_LOAD, [&](const Elf64_Phdr& segment) {
        if (!std::exchange(image.hasText, true)) slide = loaded.header - (segment.p_vaddr - segment.p_offset);
        image.size = slide + segment.p_vaddr + segment.p_memsz - image.base;
    });
    // Needs the slide, so it can't be merged into the pass before.
    forEachSegment(PT_NOTE, [&](const Elf64_Phdr& notes) {
        if (!image.identifier)
            image.identifier = buildIdIn(ImageInTask(task, slide + notes.p_vaddr, notes.p_memsz), notes.p_align == 8 ? 8 : 4);
    });
    return image;
}

// The list

/// Of images at one address the first stays. (A stable sort would allocate.)
static std::span<ListedImage> sortedByAddress(std::span<ListedImage> images) {
    // An insertion sort in place: each image is rotated to behind those that aren't higher, so
    // equal addresses keep their order and the duplicates dropped are the later ones.
    const auto isLower = [](const ListedImage& a, const ListedImage& b) { return a.header < b.header; };
    for (auto next = images.begin(); next != images.end(); ++next)
        std::rotate(std::upper_bound(images.begin(), next, *next, isLower), next, next + 1);
    return {images.begin(), std::unique(images.begin(), images.end(), [](auto& a, auto& b) { return a.header == b.header; })};
}

bool TaskImageList::read(const TaskSource& task) {
    const bool isOwnTask = task.facts().isOwnTask;
    for (const TaskImage& loaded : task.images()) {
        auto image = describeElfImage(task, loaded);
        if (!image) image = describeMachImage(task, loaded);
        if (!isOwnTask && (!image || !image->hasText)) continue;
        if (!image || !images_.add(*image)) return false;
    }
    listed_ = isOwnTask ? images_.all() : sortedByAddress(images_.all());
    if (listed_.empty()) return true;
    const auto executable = std::find_if(listed_.begin(), listed_.end(), [](const Image& image) { return image.isExecutable; });
    // Rotating keeps the order of the others: a, b, program, c becomes program, a, b, c.
    if (executable != listed_.end()) std::rotate(listed_.begin(), executable, executable + 1);
    // The first image goes without a version, even if no executable was found.
    listed_.front().version.reset();
    return true;
}

}  // namespace dulm::quemba_shunwick
