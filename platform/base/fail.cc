#include "platform/base/fail.h"

#include <atomic>
#include <cstdio>
#include <cstdlib>

#include "platform/base/terminal.h"

namespace dulm {

void fail(const std::string& what) {
    dprintf(lastWordsGoTo, "FAILED: %s\n", forTerminal(what).c_str());
    std::abort();
}

static std::atomic<void (*)(const std::string&)> complaintListener = nullptr;

void setComplaintListener(void (*listener)(const std::string&)) { complaintListener = listener; }

void complain(const std::string& what) {
    if (auto listener = complaintListener.load()) return listener(what);
    std::fprintf(stderr, "%s\n", forTerminal(what).c_str());
}

}  // namespace dulm
