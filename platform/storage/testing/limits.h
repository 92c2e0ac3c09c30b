#pragma once
#include <sys/resource.h>

#include <csignal>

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

/// The program can open nothing, as when it has opened too much.
struct NoDescriptors : Limit {
    NoDescriptors() : Limit(RLIMIT_NOFILE, 3) {}
};

/// No file gets larger than that: a disk that fills up in the middle of a write.
struct LimitedFileSize : Limit {
    explicit LimitedFileSize(size_t bytes) : Limit(RLIMIT_FSIZE, bytes) { std::signal(SIGXFSZ, SIG_IGN); }
};

}  // namespace dulm
