#pragma once
#include <linux/capability.h>
#include <pthread.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>

namespace dulm {

/// Gives this program less of something for as long as it lives.
class Limit {
public:
    Limit(decltype(RLIMIT_NOFILE) resource, rlim_t most) : resource_(resource) {
        getrlimit(resource_, &usual_);
        const rlimit limit{most, usual_.rlim_max};
        setrlimit(resource_, &limit);
    }
    ~Limit() { setrlimit(resource_, &usual_); }
    Limit(const Limit&) = delete;

private:
    const decltype(RLIMIT_NOFILE) resource_;
    rlimit usual_{};
};

/// The program can open nothing, as when it has opened too much. Clang's checker can't either, and calls the first object of a class that
/// it then meets an "invalid vptr": in such a test, `NSFileManager::setReadFault` serves as well.
struct NoDescriptors : Limit {
    NoDescriptors() : Limit(RLIMIT_NOFILE, 3) {}
};

/// No file gets larger than that: a disk that fills up in the middle of a write.
struct LimitedFileSize : Limit {
    explicit LimitedFileSize(size_t bytes) : Limit(RLIMIT_FSIZE, bytes) { std::signal(SIGXFSZ, SIG_IGN); }
};

/// The thread that makes it finds a folder that it may only read, with the files in it: a read-only disk.
class ReadOnlyFolder {
public:
    explicit ReadOnlyFolder(std::string path) : path_(std::move(path)) {
        allow(0500, 0400);
        letWriteAnywhere(false);
    }
    ~ReadOnlyFolder() {
        letWriteAnywhere(true);
        allow(0700, 0600);
    }
    ReadOnlyFolder(const ReadOnlyFolder&) = delete;

private:
    void allow(int folder, int file) const {
        namespace fs = std::filesystem;
        fs::permissions(path_, fs::perms(folder));
        for (auto& entry : fs::directory_iterator(path_)) fs::permissions(entry.path(), fs::perms(file));
    }
    /// For the superuser, permissions don't count.
    static void letWriteAnywhere(bool let) {
        __user_cap_header_struct who{_LINUX_CAPABILITY_VERSION_3, 0};
        __user_cap_data_struct rights[2]{};
        ::syscall(SYS_capget, &who, rights);
        const auto right = 1U << CAP_DAC_OVERRIDE;
        rights[0].effective = let ? rights[0].effective | (rights[0].permitted & right) : rights[0].effective & ~right;
        ::syscall(SYS_capset, &who, rights);
    }
    const std::string path_;
};

/// A new thread asks for a stack that no machine has.
struct NoMoreThreads {
    NoMoreThreads() {
        pthread_getattr_default_np(&usual);
        pthread_attr_t greedy;
        pthread_attr_init(&greedy);
        pthread_attr_setstacksize(&greedy, size_t(1) << 60);
        pthread_setattr_default_np(&greedy);
        pthread_attr_destroy(&greedy);
    }
    ~NoMoreThreads() {
        pthread_setattr_default_np(&usual);
        pthread_attr_destroy(&usual);
    }
    pthread_attr_t usual;
};

}  // namespace dulm
