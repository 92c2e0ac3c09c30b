/*
 * Starts a thread that turns its run loop without end, after checking that the wanted multiple of
 * 512 KiB fits the stack size pthreads get by default.
 */
#include "platform_utils/time/background_thread.h"

#include <pthread.h>

#include "platform/base/format.h"
#include "platform/base/result.h"

namespace dulm {

constexpr double phoneStackBytes = 512 * 1024;

static size_t stackBytesOfEveryThread() {
    pthread_attr_t attributes;
    size_t bytes = 0;
    pthread_attr_init(&attributes);
    pthread_attr_getstacksize(&attributes, &bytes);
    pthread_attr_destroy(&attributes);
    return bytes;
}

static void backgroundThreadMain() {
    // stop() makes run() return, so the loop is entered again and the thread lives on.
    for (;;) RunLoop::current().run();
}

std::shared_ptr<Thread> VRNBackgroundThread::newBackgroundThreadWithStackSizeMulitiplier(double multiplier) {
    // A multiplier of 2 needs 1,048,576 bytes; an equal size passes.
    if (phoneStackBytes * multiplier > double(stackBytesOfEveryThread()))
        throw NSException(NSException::invalidArgument, format("No thread has a stack of %.0f bytes.", phoneStackBytes * multiplier));
    return Thread::launch("VRNBackgroundThread", backgroundThreadMain);
}

}  // namespace dulm
