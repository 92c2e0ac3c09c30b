/*
 * Answers questions about the running process and its user by asking the operating system and the
 * environment.
 */
#include "platform/system/process_info.h"

#include <execinfo.h>
#include <pwd.h>
#include <unistd.h>

#include <cstdlib>

#include "platform/dispatch/process.h"

namespace dulm {

std::string processName() { return "dulm"; }
int processId() { return getpid(); }
int userId() { return int(getuid()); }
size_t pageSize() { return size_t(sysconf(_SC_PAGESIZE)); }

std::optional<std::string> environmentVariable(const std::string& name) {
    const char* value = std::getenv(name.c_str());
    return value ? std::optional<std::string>(value) : std::nullopt;
}

void exitProcess(int status) {
    // _exit runs no exit handlers or destructors and flushes no streams.
    if (!Process::current().engine.simulated()) _exit(status);
    Process::current().kill();
}

std::string userHome() {
    // An empty HOME counts as unset.
    if (const auto home = environmentVariable("HOME"); home && !home->empty()) return *home;
    passwd entry, *found = nullptr;
    std::array<char, 4096> texts;
    ::getpwuid_r(getuid(), &entry, texts.data(), texts.size(), &found);
    // The entry's strings lie in texts, so the result is copied out before that buffer goes.
    return found ? found->pw_dir : "";
}

std::string usualHomeFolder() {
    const std::string data = environmentVariable("XDG_DATA_HOME").value_or("");
    // A relative XDG_DATA_HOME is ignored: with "data" and HOME=/home/a the result is
    // /home/a/.local/share/dulm.
    return (data.starts_with('/') ? data : userHome() + "/.local/share") + "/dulm";
}

std::vector<std::string> callStackSymbols() {
    void* frames[64];
    const int count = backtrace(frames, 64);
    char** symbols = backtrace_symbols(frames, count);
    std::vector<std::string> lines;
    for (int i = 1; symbols && i < count; ++i) lines.push_back(std::to_string(i - 1) + " " + symbols[i]);
    // The array and its texts are one allocation, so a single free releases both.
    std::free(symbols);
    return lines;
}

}  // namespace dulm
