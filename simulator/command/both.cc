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
#include "simulator/command/program.h"
#include "simulator/watch/apps/apps.h"

namespace dulm {

namespace {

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
    Part(std::string name, std::vector<std::string> arguments) : name_(std::move(name)), arguments_(std::move(arguments)) {}

    void start() {
        int ends[2], keyEnds[2];
        if (pipe2(ends, O_CLOEXEC) || pipe2(keyEnds, O_CLOEXEC)) fail("no pipe");
        process_ = spawn(keyEnds[0], ends[1]);
        ::close(ends[1]);
        ::close(keyEnds[0]);
        keys_ = keyEnds[1];
        output_ = {ends[0]};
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
            pollfd awaited{output_.descriptor, POLLIN, 0};
            poll(&awaited, 1, -1);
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
        if (!output_.isReady()) return;
        for (const std::string& line : output_.readLines()) {
            if (!heard_ && line.starts_with(awaited_)) heard_ = line.substr(awaited_.size());
            say(line);
        }
        if (output_.descriptor >= 0) return;
        ::close(keys_);
        int ended = 0;
        waitpid(std::exchange(process_, 0), &ended, 0);
        status = WIFEXITED(ended) ? WEXITSTATUS(ended) : 1;
        if (status == 0) return say("has ended");
        if (WIFEXITED(ended)) return say(format("has ended with status %d", *status));  // so does the phone after a crash report
        say(std::string("has crashed: ") + strsignal(WTERMSIG(ended)));
    }

    void say(const std::string& line) const { dulm::say(format("%-8@ | %@%@", name_, name_ == "phone" ? "" : "            ", line)); }
    bool isRunning() const { return process_ != 0; }
    int descriptor() const { return output_.descriptor; }
    std::optional<int> status;

private:
    /// It ends with us, however we end: left behind, it would keep its home occupied.
    pid_t spawn(int input, int output) {
        std::vector<char*> words{const_cast<char*>("dulm"), name_.data()};
        for (auto& argument : arguments_) words.push_back(argument.data());
        words.push_back(nullptr);
        sigset_t untilItListens, before;
        sigemptyset(&untilItListens);
        for (const int number : {SIGINT, SIGTERM, SIGHUP}) sigaddset(&untilItListens, number);
        sigprocmask(SIG_BLOCK, &untilItListens, &before);  // it may be told to end as soon as it is there
        const pid_t parent = getpid(), child = fork();
        if (child != 0) sigprocmask(SIG_SETMASK, &before, nullptr);
        if (child < 0) fail("can't start " + name_);
        if (child > 0) return child;
        std::signal(SIGTERM, SIG_DFL);
        prctl(PR_SET_PDEATHSIG, SIGTERM);
        dup2(input, STDIN_FILENO);
        dup2(output, STDOUT_FILENO);
        if (getppid() == parent) execv("/proc/self/exe", words.data());
        _exit(1);
    }

    std::string name_;
    std::vector<std::string> arguments_;
    pid_t process_ = 0;
    int keys_ = -1;
    LinePipe output_;
    std::string awaited_;
    std::optional<std::string> heard_;
};

/// Keys work at once, without Return, as long as this lives; but not in the background, where they are the shell's, and whoever touches
/// the terminal is stopped.
class Keyboard {
public:
    const bool there = isatty(STDIN_FILENO);
    Keyboard() { takeOver(); }
    ~Keyboard() {
        if (usual_ && isOurs()) tcsetattr(STDIN_FILENO, TCSANOW, &*usual_);
    }
    bool isOurs() const {
        const pid_t group = there ? tcgetpgrp(STDIN_FILENO) : 0;
        return group == getpgrp() || group < 0;  // below 0: there is no shell, or it has gone
    }
    /// At the start, and after each Ctrl-Z and `fg`: the shell sets the terminal up for itself.
    void takeOver() {
        termios now{};
        if (!isOurs() || tcgetattr(STDIN_FILENO, &now) || !(now.c_lflag & ICANON)) return;
        usual_ = now;
        now.c_lflag &= ~tcflag_t(ICANON | ECHO);
        tcsetattr(STDIN_FILENO, TCSANOW, &now);
    }

private:
    std::optional<termios> usual_;
};

void explainKeys() {
    say("Keys for this terminal (any other shows them again):");
    say("      p stops and starts the phone, w the watch, s the services; q ends all");
    say("      b sends the application to the background and back; r switches the watch's radio");
    for (const auto& known : watch::wearersKeys()) say(format("      %@: the watch %@", std::string(1, known.key), known.inWords));
}

bool isForWatch(char key) {
    const auto wearers = watch::wearersKeys();
    return key == 'r' || std::any_of(wearers.begin(), wearers.end(), [key](const auto& known) { return known.key == key; });
}

volatile sig_atomic_t interrupted = 0;

std::string outcomeOfTour(bool isComplete) {
    if (isComplete) return "The tour is complete: all of it worked.";
    return interrupted ? "The tour was called off." : "Something on the tour went wrong.";
}

/// Phone, watch and services side by side, until the user ends them or the phone ends by itself.
class Stage {
public:
    Stage(const Options& options, const std::string& place)
        : options_(options),
          phone_("phone", argumentsFor("phone", place)),
          watch_("watch", argumentsFor("watch", place)),
          services_("services", argumentsFor("services", place)) {}

    void run() {
        begin();
        while (phone_.isRunning() || watch_.isRunning() || !ending_) {
            const char key = awaitKey();
            if (key == 'q') interrupted = 1;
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
        if (options_.track) all.insert(all.end(), {"--track", *options_.track});
        if (options_.screenshots) all.insert(all.end(), {"--screenshot", *options_.screenshots});
        if (options_.log) all.emplace_back("--log");
        return all;
    }

    void begin() {
        services_.start();
        ending_ = failed_ = !services_.lineAfter(servicesAreAnswering);
        if (failed_) return;
        if (takesKeys_) explainKeys();
        watch_.start();
        const auto ownWatch = watch_.lineAfter(watchIsListedAs);  // another home's may be listed, too
        if (const auto picked = options_.watch ? options_.watch : ownWatch) phone_.add({"--watch", *picked});
        phone_.start();
    }

    void end() {
        ending_ = true;
        phone_.signal(SIGTERM);
        watch_.signal(SIGTERM);
    }

    /// Or whatever else there is to read; then, and after half a second, 0.
    char awaitKey() {
        keyboard_.takeOver();
        std::vector<pollfd> ready{{keyboard_.isOurs() ? STDIN_FILENO : -1, POLLIN, 0}};
        for (const Part* part : {&phone_, &watch_, &services_}) ready.push_back({part->descriptor(), POLLIN, 0});
        poll(ready.data(), ready.size(), 500);
        char key = 0;
        if (ready[0].revents && keyboard_.isOurs() && read(STDIN_FILENO, &key, 1) != 1) key = 'q';
        return key;
    }

    void goOn(char key) {
        if (key && takesKeys_) {
            if (isForWatch(key)) {
                if (!watch_.isRunning()) watch_.say("is switched off; w switches it on");
            } else if (std::string_view("bpqsw").find(key) == std::string_view::npos) {
                tcflush(STDIN_FILENO, TCIFLUSH);  // an arrow, too, is told once: it comes as three
                explainKeys();
            }
            if (key == 'p') phoneWasStopped_ = phone_.isRunning();
            for (auto [which, part] : {std::pair('p', &phone_), std::pair('w', &watch_), std::pair('s', &services_)})
                if (key == which) part->startOrStop();
            for (const Part* part : {&phone_, &watch_}) part->press(key);
        }
        const bool windowWasClosed = phone_.status == 0 && !phoneWasStopped_;
        const bool phoneIsGoneForGood = !phone_.isRunning() && (!takesKeys_ || windowWasClosed || phone_.status == cantStart);
        failed_ = phoneIsGoneForGood && phone_.status != 0;
        if (phoneIsGoneForGood) end();
    }

    const Options& options_;
    Part phone_, watch_, services_;
    Keyboard keyboard_;
    const bool takesKeys_ = keyboard_.there && !options_.once;
    bool ending_ = false, failed_ = false, phoneWasStopped_ = false;
};

}  // namespace

int runBoth(const Options& options) {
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
    const auto interrupt = [](int) { interrupted = 1; };
    for (const int number : {SIGINT, SIGTERM}) std::signal(number, interrupt);
    if (std::signal(SIGHUP, interrupt) == SIG_IGN) std::signal(SIGHUP, SIG_IGN);  // as nohup wants it
    std::signal(SIGPIPE, [](int) {});                                             // a key for one that has just ended

    Stage stage(options, place);
    stage.run();
    if (!options.once) return stage.hasFailed() ? 1 : 0;
    std::error_code none;
    std::filesystem::remove_all(place, none);
    say(outcomeOfTour(stage.isComplete()));
    return stage.isComplete() ? 0 : 1;
}

}  // namespace dulm
