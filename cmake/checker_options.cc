// What the run-time checkers are told about libraries that weren't built for them. Part of every program of a checked build.
#include <sys/single_threaded.h>

/// Before the first thread starts, shared pointers count without atomic numbers. The thread checker doesn't see that start in a simulated
/// world, and would take it for a race.
[[gnu::constructor]] static void countAsWithThreads() { __libc_single_threaded = 0; }

/// The font library keeps its lists for good, behind pointers that the leak checker can't follow.
extern "C" const char* __lsan_default_suppressions() { return "leak:libfontconfig"; }

/// The thread checker would end a forked child that starts threads, such as a phone that a test is going to kill. And it would miss the
/// threads that nobody joins when a program ends by `_exit`.
extern "C" const char* __tsan_default_options() { return "die_after_fork=0:report_thread_leaks=0"; }

/// The thread checker sees these libraries' memory, but not the locks and atomic numbers that guard it. The window's library unlocks twice
/// when its display goes away.
extern "C" const char* __tsan_default_suppressions() {
    return "called_from_lib:libnssutil3.so\n"
           "called_from_lib:libicuuc.so\n"
           "called_from_lib:libicui18n.so\n"
           "called_from_lib:libglib-2.0.so\n"
           "called_from_lib:libgobject-2.0.so\n"
           "called_from_lib:libfontconfig.so\n"
           "called_from_lib:libharfbuzz.so\n"
           "called_from_lib:libpango-1.0.so\n"
           "called_from_lib:libpangoft2-1.0.so\n"
           "called_from_lib:libpangocairo-1.0.so\n"
           "called_from_lib:libcairo.so\n"
           "mutex:libX11.so\n";
}
