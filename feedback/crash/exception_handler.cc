/*
 * Catches fatal signals, has a dump of the process written, and ends the process when a callback
 * says that the report is complete. A fault's signal handler puts a Request on its own stack and
 * sends its address down a pipe; serveRequests reads it on the handler's thread, calls
 * writeWithException and sets the flag that the sender polls. An abort calls writeWithException
 * directly, and requestMinidump takes the pipe without ending the process. The signal handlers
 * find the object through installedPage, so it is set before they are registered and cleared after
 * they are removed.
 */
#include "feedback/crash/exception_handler.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include "feedback/crash/dump/live_task.h"
#include "feedback/crash/dump/minidump_generator.h"
#include "platform/base/encoding.h"
#include "platform/dispatch/signal_stack.h"
#include "platform/storage/file_manager.h"

namespace dulm::quemba_shunwick {

constexpr uint32_t abortCode = 0x10002;
constexpr int nobodyToForwardToStatus = 5;
constexpr int replyMilliseconds = 60'000;

MinidumpName::MinidumpName(const std::string& directory) {
    const std::string uuid = makeUUID();
    uuid.copy(id.data(), id.size() - 1);
    // Id and path go into fixed arrays now, because the strings used here may need the heap, which
    // is off limits once the process has crashed.
    pathAppending(directory, uuid + ".dmp").copy(path.data(), path.size() - 1);
}

/// Lies on its sender's stack.
struct MachExceptionHandler::Request {
    ExceptionInformation exception;
    bool isCrash = false;
    bool succeeded = false;
    std::atomic<bool> isAnswered = false;
};

// The one that is installed

namespace {
/// Signals belong to the machine's process, and their handlers get no argument of ours. Read-only while there is a handler.
struct alignas(64 * 1024) InstalledHandlerPage {  // the largest page of any processor
    // The alignment also rounds the struct's size up to 64 KiB, so changing its protection touches
    // no neighbouring data.
    std::atomic<MachExceptionHandler*> handler;
} installedPage;
}  // namespace

static void setInstalledHandler(MachExceptionHandler* handler) {
    mprotect(&installedPage, sizeof installedPage, PROT_READ | PROT_WRITE);
    installedPage.handler = handler;
    if (handler) mprotect(&installedPage, sizeof installedPage, PROT_READ);
}

MachExceptionHandler::MachExceptionHandler(const ProtectedRegion& home, const std::string& directory, const Callbacks& callbacks,
                                           bool shouldInstall)
    : home_(home), next_(directory), callbacks_(callbacks), facts_(LiveTask::gatherFacts()) {
    directory.copy(directory_.data(), directory_.size() - 1);
    // An object that stops here, or at a failure on the next line, has no thread; send then
    // returns false at once, and isInstalled stays false.
    if (shouldInstall && installedPage.handler) return;
    if (pipe2(port_.data(), O_CLOEXEC) != 0 || !startThread()) return;
    if (shouldInstall) install();  // last: another thread may crash the very next moment
}

// The order matters. Without its signal handlers no new crash enters the pipe, the null address
// queues behind requests already sent, and the join keeps the pipe open until the thread has
// stopped reading from it.
MachExceptionHandler::~MachExceptionHandler() {
    uninstall();
    const Request* shutDown = nullptr;
    if (thread_ && write(port_[1], &shutDown, sizeof shutDown) == sizeof shutDown) pthread_join(*thread_, nullptr);
    for (const int end : port_)
        if (end >= 0) close(end);
}

bool MachExceptionHandler::isInstalled() const { return installedPage.handler == this; }

void MachExceptionHandler::install() {
    setInstalledHandler(this);
    // A stack overflow leaves no room for a handler on the thread's normal stack, so SA_ONSTACK
    // needs this other one.
    giveSignalStackToThisThread();
    struct sigaction action {};
    action.sa_flags = SA_SIGINFO | SA_ONSTACK;
    for (const int signal : caughtSignals) sigaddset(&action.sa_mask, signal);  // a crash inside a handler is the end
    for (size_t index = 0; index < caughtSignals.size(); ++index) {
        action.sa_sigaction = caughtSignals[index] == SIGABRT ? OnAbortSignal : OnFaultSignal;
        sigaction(caughtSignals[index], &action, &previous_[index]);
    }
}

void MachExceptionHandler::uninstall() {
    // An object that was never installed has zeroed entries in previous_, and restoring those
    // would set the default actions over somebody else's handlers. The check also lets the
    // destructor call this again after a crash.
    if (!isInstalled()) return;
    for (size_t index = 0; index < caughtSignals.size(); ++index) sigaction(caughtSignals[index], &previous_[index], nullptr);
    setInstalledHandler(nullptr);
}

// On the thread that has crashed

static ExceptionInformation exceptionOfSignal(int signal, const siginfo_t& info, void* context) {
    ExceptionInformation exception{.thread = LiveTask::currentThread(),
                                   .context = LiveTask::stateFromContext(*static_cast<ucontext_t*>(context))};
    const bool isFromProcessor = info.si_code > 0;
    // A code of 0 or less means that a process sent the signal, as kill does with 0. It becomes 1,
    // since writeWithException takes a code of 0 for no exception at all.
    exception.code = isFromProcessor ? uint32_t(info.si_code) : 1;
    switch (signal) {
        case SIGABRT:
            exception.type = exceptionSoftware;
            exception.code = abortCode;
            break;
        case SIGILL:
            exception.type = exceptionBadInstruction;
            break;
        case SIGFPE:
            exception.type = exceptionArithmetic;
            break;
        case SIGTRAP:
            exception.type = exceptionBreakpoint;
            break;
        default:
            exception.type = exceptionBadAccess;
            // For a signal that was sent, these bytes of siginfo hold the sender's ids, not an
            // address, so the subcode stays 0.
            if (isFromProcessor) exception.subcode = reinterpret_cast<uintptr_t>(info.si_addr);
    }
    return exception;
}

/// To whoever has the signal now.
static void forwardSignal(int signal, siginfo_t* info, void* context) {
    struct sigaction action {};
    // Passing no new action just reads the current one. OnFaultSignal has uninstalled by now, so
    // this finds the earlier handler and not OnFaultSignal again.
    sigaction(signal, nullptr, &action);
    if (action.sa_handler == SIG_DFL || action.sa_handler == SIG_IGN) {
        constexpr std::string_view message = "** No previous ports for forwarding!! \n";
        std::ignore = write(STDERR_FILENO, message.data(), message.size());
        _exit(nobodyToForwardToStatus);
    }
    if (action.sa_flags & SA_SIGINFO)
        action.sa_sigaction(signal, info, context);
    else
        action.sa_handler(signal);
}

void MachExceptionHandler::OnFaultSignal(int signal, siginfo_t* info, void* context) {
    // Null when a fault on another thread has already uninstalled the object; the signal then goes
    // straight to the earlier handler.
    if (MachExceptionHandler* handler = installedPage.handler) {
        Request request{.exception = exceptionOfSignal(signal, *info, context), .isCrash = true};
        // When the report is complete, the handler's thread ends the process during this call. It
        // returns if the request failed, timed out or was answered without an exit.
        handler->send(request);
        handler->uninstall();
    }
    forwardSignal(signal, info, context);
}

void MachExceptionHandler::OnAbortSignal(int signal, siginfo_t* info, void* context) {
    if (MachExceptionHandler* handler = installedPage.handler)
        handler->writeWithException(exceptionOfSignal(signal, *info, context), true, true);
}

bool MachExceptionHandler::requestMinidump(ThreadId atBreakpoint) const {
    Request request;
    // The code must not be 0, or writeWithException would leave the exception out of the dump and
    // skip the filter.
    if (atBreakpoint) request.exception = {.type = exceptionBreakpoint, .code = 1, .thread = atBreakpoint};
    return send(request);
}

bool MachExceptionHandler::send(Request& request) const {
    if (!thread_ || facts_.processId != uint32_t(getpid())) return false;  // in a forked child the pipe leads to the parent
    const Request* address = &request;
    // A pointer is far below the size up to which pipe writes are atomic, so requests from several
    // threads can't mix their bytes.
    if (write(port_[1], &address, sizeof address) != sizeof address) return false;
    const auto isAnswered = [&] { return request.isAnswered.load(); };
    // A crashed thread gives up after 60 seconds so that the earlier handlers get their turn.
    // Other callers wait up to INT_MAX milliseconds, almost 25 days, because the handler's thread
    // writes its answer into their stack frame.
    return pollUntil(request.isCrash ? replyMilliseconds : INT_MAX, isAnswered) && request.succeeded;
}

// On the handler's thread

/// Not one of the engine's: it must work when their locks are held by threads that will never go on.
bool MachExceptionHandler::startThread() {
    sigset_t heard, before;
    sigfillset(&heard);
    sigdelset(&heard, LiveTask::suspendingSignal());
    pthread_sigmask(SIG_SETMASK, &heard, &before);  // the new thread inherits it
    const auto serve = [](void* handler) -> void* {
        static_cast<MachExceptionHandler*>(handler)->serveRequests();
        return nullptr;
    };
    if (pthread_t thread; pthread_create(&thread, nullptr, serve, this) == 0) thread_ = thread;
    // The caller gets its own mask back whether or not the thread was made.
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
    return thread_.has_value();
}

void MachExceptionHandler::serveRequests() {
    // A read that a signal interrupts is repeated. The null address from the destructor ends the
    // loop, as does a closed pipe.
    for (Request* request; TEMP_FAILURE_RETRY(read(port_[0], &request, sizeof request)) == sizeof request && request;) {
        request->succeeded = writeWithException(request->exception, request->isCrash, false);
        // Must come last: as soon as the sender sees it, the sender may return, and the request on
        // its stack is gone.
        request->isAnswered = true;
    }
}

bool MachExceptionHandler::writeWithException(const ExceptionInformation& exception, bool exitAfterWrite, bool reportCurrentThread) {
    const LiveTask task(facts_, exception.thread);
    // Declared after the task and so destroyed before it: the region is read-only again by the
    // time the task's destructor runs.
    const ProtectedRegion::Opened opened(home_);
    if (callbacks_.direct) {
        if (callbacks_.direct(callbacks_.context, exception) && exitAfterWrite) _exit(exception.type);
        return false;
    }

    bool succeeded = false;
    if (directory_[0] != '\0') {
        // The handler's thread passes its own id, as it has no part in the crash. An aborting
        // thread writes its own dump and must appear in it, so it passes 0, which means no thread.
        MinidumpGenerator generator(task, reportCurrentThread ? 0 : LiveTask::currentThread());
        if (exception.type && exception.code) {
            // A refusal returns before minidumpWritten is told, so nothing ends the process here.
            if (callbacks_.filter && !callbacks_.filter(callbacks_.context)) return false;
            generator.setExceptionInformation(exception);
        }
        succeeded = generator.write(next_.path.data());
    }
    const auto tell = callbacks_.minidumpWritten;
    // This is called even if the dump failed or there is no directory; the callback sees that in
    // its last argument and still decides about the exit.
    if (tell && tell(directory_.data(), next_.id.data(), callbacks_.context, succeeded) && exitAfterWrite) _exit(exception.type);
    return succeeded;
}

}  // namespace dulm::quemba_shunwick
