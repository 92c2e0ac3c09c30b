#pragma once
#include <pthread.h>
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
