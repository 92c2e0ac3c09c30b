#pragma once
#include "feedback/crash/dump/module_identifier.h"
#include "feedback/crash/dump/page_arena.h"
#include "feedback/crash/dump/task_source.h"

namespace dulm::quemba_shunwick {

/// The program and the libraries of a task, as their headers in its memory describe them: Mach-O images, as on a phone, and ELF images, as
/// on this machine. Uses no heap.
class TaskImageList {
public:
    struct Image {
        const char* path;
        bool hasText;  // without it there is nothing to say
        bool isExecutable;
        uint64_t header, base, size;
        std::optional<uint32_t> version;  // only in another task
        std::optional<ModuleIdentifier::Bytes> identifier;
    };

    explicit TaskImageList(PageArena& arena) : images_(arena) {}
    /// The main executable comes first. False when one of the own task's images has no 64-bit header.
    bool read(const TaskSource& task);
    std::span<const Image> images() const { return listed_; }

private:
    ArenaList<Image> images_;
    std::span<Image> listed_;
};

}  // namespace dulm::quemba_shunwick
