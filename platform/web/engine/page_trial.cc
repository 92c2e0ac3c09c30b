/*
 * Has a page tried out by a separate program and reports how far it got. The page travels over a
 * socket pair as a property list with its length in front, and the answers come back as single
 * bytes. When sending fails, or the program ends during a page, it is stopped and started again,
 * so that the next page doesn't depend on the last one. The connection, the stage reached and the
 * waiting callback have no lock: they rely on the trial's queue and on one page at a time.
 */
#include "platform/web/engine/page_trial.h"

#include <spawn.h>
#include <sys/socket.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <filesystem>

#include "platform/storage/property_list.h"

namespace dulm {

std::shared_ptr<UIImage> KnownResources::picture(const NSURL& url) {
    const auto found = pictures.find(url.absoluteString());
    return found == pictures.end() ? nullptr : found->second;
}

// An address without any entry is still awaited and doesn't count as lost.
bool KnownResources::isPictureLost(const NSURL& url) {
    const auto found = pictures.find(url.absoluteString());
    return found != pictures.end() && !found->second;
}

const std::string* KnownResources::styleSheet(const NSURL& url) {
    const auto found = sheets.find(url.absoluteString());
    return found == sheets.end() ? nullptr : &found->second;
}

Data PageTrial::Page::bytes() const {
    Dictionary sheets, pictures;
    for (const auto& [address, sheet] : resources->sheets) sheets[address] = Data(sheet);
    // A lost picture travels as an empty dictionary, so that its address still arrives.
    for (const auto& [address, picture] : resources->pictures)
        pictures[address] = picture ? Dictionary{{"width", picture->size().width}, {"height", picture->size().height}} : Dictionary();
    return propertyListFromValue(Dictionary{{"html", Data(html)},
                                            {"url", url.absoluteString()},
                                            {"width", view.width},
                                            {"height", view.height},
                                            {"sheets", sheets},
                                            {"pictures", pictures}})
        .valueOr({});
}

PageTrial::Page PageTrial::Page::fromBytes(const Data& bytes) {
    const Value all = valueFromPropertyList(bytes).valueOr({});
    const auto resources = std::make_shared<KnownResources>();
    for (const auto& [address, sheet] : *all["sheets"].getIf<Dictionary>()) resources->sheets[address] = sheet.getIf<Data>()->string();
    for (const auto& [address, size] : *all["pictures"].getIf<Dictionary>()) {
        // This makes the entry even where no width follows; it then stays null, which is what
        // isPictureLost looks for.
        auto& picture = resources->pictures[address];
        if (size["width"].isNull()) continue;
        const auto sized = std::make_shared<Bitmap>();  // nobody will look at it
        sized->width = int(size["width"].int64());
        sized->height = int(size["height"].int64());
        picture = make<UIImage>(sized);
    }
    return {all["html"].getIf<Data>()->string(),
            NSURL::fromString(all["url"].string()),
            {all["width"].real(), all["height"].real()},
            resources};
}

void PageTrial::didMake() {
    if (!Process::current().engine.simulated()) queue->async(weakly(this, [this] { start(); }));
}

// On failure line_ stays -1, so the next send fails and run notices.
void PageTrial::start() {
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends)) return;
    std::error_code none;
    std::string program = std::filesystem::read_symlink("/proc/self/exe", none).parent_path() / "page-trial";
    char* words[] = {program.data(), nullptr};
    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    // The copy on standard input lacks the close-on-exec mark of the original, so it survives into
    // the program.
    posix_spawn_file_actions_adddup2(&files, ends[1], STDIN_FILENO);
    posix_spawn_file_actions_addclosefrom_np(&files, STDERR_FILENO + 1);
    const bool runs = posix_spawn(&program_, program.c_str(), &files, nullptr, words, environ) == 0;
    posix_spawn_file_actions_destroy(&files);
    // If this end stayed open here, the end of the program would never show as the end of the
    // stream.
    close(ends[1]);
    if (runs)
        line_ = ends[0];
    else
        close(ends[0]);
}

void PageTrial::stop() {
    if (line_ < 0) return;
    // The watch goes before the descriptor is closed, because the system may soon reuse the
    // number.
    if (hearing_) hearing_->invalidate();
    close(std::exchange(line_, -1));
    kill(program_, SIGKILL);
    // Without this the killed program would remain as a zombie.
    waitpid(program_, nullptr, 0);
}

PageTrial::~PageTrial() { stop(); }

void PageTrial::end(std::shared_ptr<PageTrial>& trial) {
    if (!trial) return;
    const QueueRef queue = trial->queue;  // where it takes a moment until the program has gone
    // If this was the last reference, the destructor and its waiting run on the queue, not in the
    // caller.
    queue->async([last = std::exchange(trial, nullptr)] {});
}

bool PageTrial::send(const Data& page) const {
    const std::string length = std::to_string(page.size()) + "\n";
    for (std::string_view part : {std::string_view(length), page.view()})
        while (!part.empty()) {
            // A program that has gone gives an error here instead of a SIGPIPE, which would end
            // this process. Fewer bytes than asked for may be taken, hence the loop.
            const ssize_t count = ::send(line_, part.data(), part.size(), MSG_NOSIGNAL);
            if (count <= 0) return false;
            part.remove_prefix(size_t(count));
        }
    return true;
}

void PageTrial::run(const Page& page, std::function<void(Outcome)> done) {
    if (Process::current().engine.simulated()) return done(NotTried);
    const Data bytes = page.bytes();
    const bool isSent = send(bytes) || (stop(), start(), send(bytes));  // somebody may have ended it meanwhile
    if (!isSent) {
        complain("The program \"page-trial\" can't be started from beside this one: only the text of pages shows.");
        return done(Readable);
    }
    done_ = std::move(done);
    reached_ = Readable;  // until the program says that it has begun
    hearing_ = queue->whenReadable(line_, weakly(this, [this] { hear(); }));
}

/// Each stage is told of when it is reached. 0 says that there is no further one, and so does the end of the program.
void PageTrial::hear() {
    uint8_t stage = NotTried;
    const ssize_t count = recv(line_, &stage, 1, MSG_DONTWAIT);
    if (count < 0 && (errno == EAGAIN || errno == EINTR)) return;
    // For example, the stages 1 and 2 followed by the end of the program give Readable, while 1,
    // 2, 3 and 0 give LaidOut.
    if (count > 0 && stage != NotTried) {
        reached_ = Outcome(stage);
        return;
    }
    hearing_->invalidate();
    if (count <= 0) stop(), start();
    // The callback is taken out before it is called, so that it may call run for the next page.
    std::exchange(done_, nullptr)(reached_);
}

}  // namespace dulm
