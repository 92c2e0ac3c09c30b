/*
 * Crashes a forked copy of the phone, then sends the report that it left and waits until the crash
 * server has one more than before. The running process only waits for the copy and stays whole.
 */
#include <sys/wait.h>
#include <unistd.h>

#include "app/crash_report_controller.h"
#include "feedback/crash/reporter.h"
#include "simulator/tour/stops.h"

namespace dulm::tour {

// The copy has to exit with this status. An abort that nobody handles ends a process by a signal
// instead, which WIFEXITED tells apart.
constexpr int statusAfterReportedAbort = 5;

static Array crashesAtServer() {
    const Value report = reportOf("crashes");
    return report["crashes"].getIf<Array>() ? *report["crashes"].getIf<Array>() : Array();
}

/// A copy of the running phone crashes, so that the tour can go on.
Seen crash() {
    if (ShunwickStandsAside()) return std::string("the crash reporter stands aside for the debugger or checker");
    // Counted before the fork, so that crashes already at the server aren't taken for this one.
    const size_t before = crashesAtServer().size();
    const pid_t copy = fork();
    if (copy == 0) std::abort();
    int ended = 0;
    if (copy < 0 || waitpid(copy, &ended, 0) != copy || !WIFEXITED(ended) || WEXITSTATUS(ended) != statusAfterReportedAbort)
        return wentWrong("a crash left no report");

    JEUCrashReportController::sharedInstance().sendCrashReportsIfNecessary();  // as the next launch would
    if (!waitUntil([&] { return crashesAtServer().size() > before; })) return wentWrong("the crash report didn't reach the server");
    const Value sent = crashesAtServer().back();
    return format("a copy of the phone aborted; the server has its minidump of %d bytes, from %@ %@", sent["minidump"].int64(),
                  sent["prod"], sent["ver"]);
}

}  // namespace dulm::tour
