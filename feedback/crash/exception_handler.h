#pragma once
#include <pthread.h>

#include <csignal>
#include <string>

#include "feedback/crash/dump/task_source.h"
#include "feedback/crash/protected_region.h"

namespace dulm::quemba_shunwick {

/// A fresh id, and the path of the minidump that will have it.
struct MinidumpName {
    explicit MinidumpName(const std::string& directory);
    std::array<char, 40> id{};
    std::array<char, 512> path{};
};

/// Turns a crash of this process into a minidump, and then ends the process with the exception's type as its status.
///
///     a fault or a trap    the thread hands it to the handler's own thread, whose stack is sound, and waits
///     an abort             the thread writes the dump itself
///     no report was made   the earlier handlers are put back, and get a fault; an abort goes on
///
/// Everything that it needs then is made beforehand. It lives in the region that it is given, which it opens for its own changes; whoever
/// makes or destroys it has that region open. A process can have only one that is installed.
class MachExceptionHandler {
public:
    /// They are called in a process that has crashed and stands still: no heap, no lock.
    struct Callbacks {
        bool (*filter)(void* context) = nullptr;  // false: no dump of this exception
        /// True: the report is complete, and the process may end.
        bool (*minidumpWritten)(const char* directory, const char* minidumpId, void* context, bool succeeded) = nullptr;
        bool (*direct)(void* context, const ExceptionInformation& exception) = nullptr;  // in place of a dump; answers as above
        void* context = nullptr;
    };

    MachExceptionHandler(const ProtectedRegion& home, const std::string& directory, const Callbacks& callbacks, bool install);
    MachExceptionHandler(const MachExceptionHandler&) = delete;
    ~MachExceptionHandler();

    bool isInstalled() const;
    /// A dump of the process, which goes on afterwards: without an exception, or as if that thread had come to a breakpoint.
    bool requestMinidump(ThreadId atBreakpoint = 0) const;

private:
    struct Request;
    static constexpr std::array caughtSignals{SIGSEGV, SIGBUS, SIGILL, SIGFPE, SIGTRAP, SIGABRT};
    static void OnFaultSignal(int signal, siginfo_t* info, void* context);
    static void OnAbortSignal(int signal, siginfo_t* info, void* context);

    void install();
    void uninstall();
    bool startThread();
    bool send(Request& request) const;
    void serveRequests();
    bool writeWithException(const ExceptionInformation& exception, bool exitAfterWrite, bool reportCurrentThread);

    const ProtectedRegion& home_;
    std::array<char, 256> directory_{};
    const MinidumpName next_;
    const Callbacks callbacks_;
    const TaskFacts facts_;
    std::array<int, 2> port_{-1, -1};  // a pipe to the handler's thread, for the addresses of requests
    std::optional<pthread_t> thread_;
    std::array<struct sigaction, caughtSignals.size()> previous_{};
};

}  // namespace dulm::quemba_shunwick
