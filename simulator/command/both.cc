#include <fcntl.h>
#include <poll.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <termios.h>
#include <unistd.h>

#include <array>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>

#include "platform/base/format.h"
#include "platform/system/process_info.h"
#include "simulator/command/program.h"
#include "simulator/watch/apps/apps.h"

namespace dulm {

namespace {

/// Whether this line of a log tells why its program has stopped itself. All others are for those who ask for --log.
bool saysWhyItStopped(const std::string& line) {
    return line.starts_with("FAILED: ") || line.starts_with("terminate called") || line.starts_with("  what(): ");
}

struct LinePipe {
    int descriptor = -1;  // once the other end is closed
    std::string unfinished;

    bool isReady() const {
        pollfd asked{descriptor, POLLIN, 0};
        return poll(&asked, 1, 0) > 0;
    }

    std::vector<std::string> readLines() {
        char bytes[4096];
        const ssize_t count = ::read(descriptor, bytes, sizeof bytes);
        if (count > 0)
            unfinished.append(bytes, size_t(count));
        else if (count == 0 || errno != EINTR)
            ::close(std::exchange(descriptor, -1));
        std::vector<std::string> lines;
        for (size_t end; (end = unfinished.find('\n')) != std::string::npos; unfinished.erase(0, end + 1))
            lines.push_back(unfinished.substr(0, end));
        return lines;
    }
};

/// One of the three programs, started as a process of its own. What it says comes out with its name before it.
class Part {
public:
    Part(std::string name, std::vector<std::string> arguments, bool showLog)
        : name_(std::move(name)), arguments_(std::move(arguments)), showLog_(showLog) {}

    void start() {
        int ends[2], logEnds[2], keyEnds[2];
        if (pipe2(ends, O_CLOEXEC) || pipe2(logEnds, O_CLOEXEC) || pipe2(keyEnds, O_CLOEXEC)) fail("no pipe");
        process_ = spawn(keyEnds[0], ends[1], showLog_ ? STDERR_FILENO : logEnds[1]);
        ::close(ends[1]);
        ::close(logEnds[1]);
        ::close(keyEnds[0]);
        keys_ = keyEnds[1];
        output_ = {ends[0]};
        log_ = {logEnds[0]};
        lastWords_.clear();
    }

    void add(const std::vector<std::string>& arguments) { arguments_.insert(arguments_.end(), arguments.begin(), arguments.end()); }

    void signal(int number) const {
        if (isRunning()) ::kill(process_, number);
    }

    void press(char key) const {
        if (isRunning() && ::write(keys_, &key, 1) != 1) say("takes no keys");
    }

    void startOrStop() {
        if (isRunning()) return signal(SIGTERM);
        start();
    }

    /// Waits until it says something or ends.
    void read() {
        while (isRunning() && !output_.isReady()) {
            pollfd both[] = {{output_.descriptor, POLLIN, 0}, {log_.descriptor, POLLIN, 0}};
            poll(both, std::size(both), -1);
            readLog();
        }
        readWhatIsThere();
    }

    /// Waits for a line that begins so, and gives its rest; none when it has ended without one. Right after its start.
    std::optional<std::string> lineAfter(const char* beginning) {
        awaited_ = beginning;
        while (isRunning() && !heard_) read();
        return heard_;
    }

    /// Passes on what it said; once it has ended, keeps its status.
    void readWhatIsThere() {
        readLog();
        if (!output_.isReady()) return;
        for (const std::string& line : output_.readLines()) {
            if (!heard_ && line.starts_with(awaited_)) heard_ = line.substr(awaited_.size());
            say(line);
        }
        if (output_.descriptor >= 0) return;
        readLog();
        if (log_.descriptor >= 0) ::close(std::exchange(log_.descriptor, -1));
        ::close(keys_);
        int ended = 0;
        waitpid(std::exchange(process_, 0), &ended, 0);
        status = WIFEXITED(ended) ? WEXITSTATUS(ended) : 1;
        if (status == 0) return say("has ended");
        for (const std::string& line : lastWords_) say(line);
        if (WIFEXITED(ended)) return say(format("has ended with status %d", *status));  // so does the phone after a crash report
        say(std::string("has crashed: ") + strsignal(WTERMSIG(ended)));
    }

    void say(const std::string& line) const { dulm::say(format("%-8@ | %@%@", name_, name_ == "phone" ? "" : "            ", line)); }
    bool isRunning() const { return process_ != 0; }
    std::array<int, 2> descriptors() const { return {output_.descriptor, log_.descriptor}; }
    std::optional<int> status;

private:
    /// It ends with us, however we end: left behind, it would keep its home occupied.
    pid_t spawn(int input, int output, int log) {
        std::vector<char*> words{const_cast<char*>("dulm"), name_.data()};
        for (auto& argument : arguments_) words.push_back(argument.data());
        words.push_back(nullptr);
        sigset_t untilItListens, before;
        sigemptyset(&untilItListens);
        for (const int number : {SIGINT, SIGTERM}) sigaddset(&untilItListens, number);
        sigprocmask(SIG_BLOCK, &untilItListens, &before);  // it may be told to end as soon as it is there
        const pid_t parent = getpid(), child = fork();
        if (child != 0) sigprocmask(SIG_SETMASK, &before, nullptr);
        if (child < 0) fail("can't start " + name_);
        if (child > 0) return child;
        std::signal(SIGTERM, SIG_DFL);
        prctl(PR_SET_PDEATHSIG, SIGTERM);
        dup2(input, STDIN_FILENO);
        dup2(output, STDOUT_FILENO);
        dup2(log, STDERR_FILENO);
        if (getppid() == parent) execv("/proc/self/exe", words.data());
        _exit(1);
    }

    void readLog() {
        while (log_.isReady()) {
            for (const std::string& line : log_.readLines())
                if (saysWhyItStopped(line)) lastWords_.push_back(line);
        }
    }

    std::string name_;
    std::vector<std::string> arguments_;
    const bool showLog_;
    pid_t process_ = 0;
    int keys_ = -1;
    LinePipe output_, log_;
    std::string awaited_;
    std::optional<std::string> heard_;
    std::vector<std::string> lastWords_;
};

/// Keys work at once, without Return, as long as this lives.
struct Keyboard {
    const bool there = isatty(STDIN_FILENO);
    termios before{};
    Keyboard() {
        if (!there) return;
        tcgetattr(STDIN_FILENO, &before);
        termios now = before;
        now.c_lflag &= ~tcflag_t(ICANON | ECHO);
        tcsetattr(STDIN_FILENO, TCSANOW, &now);
    }
    ~Keyboard() {
        if (there) tcsetattr(STDIN_FILENO, TCSANOW, &before);
    }
};

void explainKeys() {
    say("Keys for this terminal (any other shows them again):");
    say("      p stops and starts the phone, w the watch, s the services; q ends all");
    say("      b sends the application to the background and back; r switches the watch's radio");
    for (const auto& known : watch::wearersKeys()) say(format("      %@: the watch %@", std::string(1, known.key), known.inWords));
}

bool hasMeaning(char key) {
    const auto wearers = watch::wearersKeys();
    return std::string_view("bpqrsw").find(key) != std::string_view::npos ||
           std::any_of(wearers.begin(), wearers.end(), [key](const auto& known) { return known.key == key; });
}

volatile sig_atomic_t interrupted = 0;

/// Phone, watch and services side by side, until the user ends them or the phone ends by itself.
class Stage {
public:
    Stage(const Options& options, const std::string& place, bool showLog)
        : options_(options),
          phone_("phone", argumentsFor("phone", place), showLog),
          watch_("watch", argumentsFor("watch", place), showLog),
          services_("services", argumentsFor("services", place), showLog) {}

    void run() {
        begin();
        while (phone_.isRunning() || watch_.isRunning() || !ending_) {
            const char key = awaitKey();
            if (interrupted && !ending_) end();
            for (Part* part : {&phone_, &watch_, &services_}) part->readWhatIsThere();
            if (!ending_) goOn(key);
        }
        services_.signal(SIGTERM);
        while (services_.isRunning()) services_.read();
    }
    bool hasFailed() const { return failed_; }
    bool isComplete() const { return phone_.status == 0 && watch_.status == 0 && !interrupted; }

private:
    std::vector<std::string> argumentsFor(const std::string& name, const std::string& place) const {
        std::vector<std::string> all;
        if (options_.once)
            all = {"--once", "--home", place + "/" + name};
        else if (options_.home)
            all = {"--home", *options_.home + "/" + name};
        else if (name != "phone")
            all = {"--home", userHome() + "/.cache/dulm-" + name};
        if (options_.track) all.insert(all.end(), {"--track", *options_.track});
        if (options_.screenshots) all.insert(all.end(), {"--screenshot", *options_.screenshots});
        return all;
    }

    void begin() {
        services_.start();
        ending_ = failed_ = !services_.lineAfter(servicesAreAnswering);
        if (failed_) return;
        if (takesKeys_) explainKeys();
        watch_.start();
        if (const auto name = watch_.lineAfter(watchIsListedAs)) phone_.add({"--watch", *name});  // not another home's that is listed, too
        phone_.start();
    }

    void end() {
        ending_ = true;
        phone_.signal(SIGTERM);
        watch_.signal(SIGTERM);
    }

    /// Or whatever else there is to read; then, and after half a second, 0.
    char awaitKey() {
        std::vector<pollfd> ready{{keyboard_.there ? STDIN_FILENO : -1, POLLIN, 0}};
        for (const Part* part : {&phone_, &watch_, &services_})
            for (const int descriptor : part->descriptors()) ready.push_back({descriptor, POLLIN, 0});
        poll(ready.data(), ready.size(), 500);
        char key = 0;
        if (ready[0].revents && read(STDIN_FILENO, &key, 1) != 1) key = 'q';
        return key;
    }

    void goOn(char key) {
        if (key && takesKeys_) {
            if (!hasMeaning(key)) explainKeys();
            if (key == 'p') phoneWasStopped_ = phone_.isRunning();
            for (auto [which, part] : {std::pair('p', &phone_), std::pair('w', &watch_), std::pair('s', &services_)})
                if (key == which) part->startOrStop();
            for (const Part* part : {&phone_, &watch_}) part->press(key);
        }
        const bool windowWasClosed = phone_.status == 0 && !phoneWasStopped_;
        const bool phoneIsGoneForGood = !phone_.isRunning() && (!takesKeys_ || windowWasClosed || phone_.status == cantStart);
        failed_ = phoneIsGoneForGood && phone_.status != 0;
        if (key == 'q' || phoneIsGoneForGood) end();
    }

    const Options& options_;
    Part phone_, watch_, services_;
    const Keyboard keyboard_;
    const bool takesKeys_ = keyboard_.there && !options_.once;
    bool ending_ = false, failed_ = false, phoneWasStopped_ = false;
};

}  // namespace

int runBoth(const Options& options, bool showLog) {
    std::string place;  // with --once, an air and homes of their own: nothing of earlier runs counts
    if (options.once) {
        char folder[] = "/tmp/dulm-XXXXXX";
        if (!mkdtemp(folder)) {
            say(std::string("No folder for the tour can be made: ") + std::strerror(errno));
            return 1;
        }
        place = folder;
        setenv("DULM_AIR", place.c_str(), 1);
    }
    std::signal(SIGINT, [](int) { interrupted = 1; });
    std::signal(SIGTERM, [](int) { interrupted = 1; });
    std::signal(SIGPIPE, [](int) {});  // a key for one that has just ended

    Stage stage(options, place, showLog);
    stage.run();
    if (!options.once) return stage.hasFailed() ? 1 : 0;
    std::error_code none;
    std::filesystem::remove_all(place, none);
    say(stage.isComplete() ? "The tour is complete: all of it worked." : "Something on the tour went wrong.");
    return stage.isComplete() ? 0 : 1;
}

}  // namespace dulm
