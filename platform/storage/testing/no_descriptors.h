#pragma once
#include <sys/resource.h>

namespace dulm {

/// While it lives, this program can open nothing, as when it has opened too much.
class NoDescriptors {
public:
    NoDescriptors() {
        getrlimit(RLIMIT_NOFILE, &usual_);
        const rlimit none{3, usual_.rlim_max};
        setrlimit(RLIMIT_NOFILE, &none);
    }
    ~NoDescriptors() { setrlimit(RLIMIT_NOFILE, &usual_); }
    NoDescriptors(const NoDescriptors&) = delete;

private:
    rlimit usual_{};
};

}  // namespace dulm
