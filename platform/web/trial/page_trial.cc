// Reads and lays out the pages that come over the standard input, and answers how far each got. See platform/web/engine/page_trial.h.
#include <malloc.h>
#include <poll.h>
#include <sys/resource.h>
#include <unistd.h>

#include <atomic>
#include <cstdio>
#include <ctime>
#include <fstream>

#include "platform/dispatch/checker.h"
#include "platform/web/engine/page_trial.h"

namespace dulm {

// Twice what the longest manuals take, for a busy processor is slow.
constexpr Duration longestTrial = 8s;  // of a processor
#ifdef DULM_THREAD_CHECKER
constexpr size_t mostMemory = 640 << 20;  // it keeps notes of all that is used
#else
constexpr size_t mostMemory = 320 << 20;
#endif

static std::atomic<int> pagesDone = 0;

static void tell(PageTrial::Outcome reached) { (void)!write(STDIN_FILENO, &reached, 1); }

static size_t memoryInUse() {
    size_t whole = 0, resident = 0;
    std::ifstream("/proc/self/statm") >> whole >> resident;
    return resident * size_t(sysconf(_SC_PAGESIZE));
}

/// Ends the program when a page takes too much, or when nobody waits for it any more.
static void watch(int page, size_t memoryAtFirst, std::clock_t timeAtFirst) {
    const auto takesTooMuch = [&] {
        return memoryInUse() > memoryAtFirst + mostMemory || (std::clock() - timeAtFirst) / CLOCKS_PER_SEC >= longestTrial / 1s;
    };
    pollfd asker{STDIN_FILENO, 0, 0};
    while (poll(&asker, 1, 10) == 0 && !takesTooMuch())
        if (pagesDone != page) return;
    if (pagesDone == page) _exit(1);
}

static void tryPage(const PageTrial::Page& page) {
    const auto document = std::make_shared<WebDocument>(page.html);
    tell(PageTrial::Readable);
    if (WebLayout::make(document, page.url, page.view, *page.resources)) tell(PageTrial::LaidOut);
}

static void tryPages() {
    KnownResources nothing;  // the first layout looks for the fonts
    WebLayout::make(std::make_shared<WebDocument>("<b>x</b><i>x</i><tt>x"), NSURL::fromString("about:blank"), {320, 480}, nothing);
    size_t length = 0;
    while (std::scanf("%zu", &length) == 1 && std::getchar() == '\n') {
        std::string bytes(length, '\0');
        if (std::fread(bytes.data(), 1, length, stdin) < length) return;
        Process::current().background->async(
            [page = int(pagesDone), memory = memoryInUse(), time = std::clock()] { watch(page, memory, time); });
        tell(PageTrial::NotReadable);
        tryPage(PageTrial::Page::fromBytes(Data(std::move(bytes))));
        ++pagesDone;
        tell(PageTrial::NotTried);
        malloc_trim(0);  // it waits for the next one as small as it began
    }
}

}  // namespace dulm

/// Under the address checker, what a page has freed isn't to count as its memory: the checker keeps that for a while.
extern "C" const char* __asan_default_options() { return "quarantine_size_mb=1:thread_local_quarantine_size_kb=64"; }

int main() {
    const rlimit none{};
    setrlimit(RLIMIT_CORE, &none);
    dulm::RealEngine engine;
    dulm::Process process(engine, "page trial");
    dulm::tryPages();
    _exit(0);
}
