/*
 * A Core does the work of a FilePathWatcher on the loop's thread and keeps itself alive until it
 * has stopped there. Start sets the first watches; afterwards OnReadable drains the queue with
 * ReadEvents, NoteEvent sorts what it finds into News, the path is walked again if need be, and at
 * most one call to the callback follows. Cancel may come from any thread: it sets is_cancelled_,
 * the one changing member that threads share, and leaves the rest to Stop on the loop's thread.
 */
#include "net/runtime/files/file_path_watcher.h"

#include <algorithm>
#include <cstring>

#include <sys/inotify.h>

#include "net/runtime/files/file.h"
#include "net/runtime/message_loop/message_loop.h"
#include "net/runtime/timer.h"
#include "platform/dispatch/process.h"

namespace net {

constexpr auto kSimulatedWatchInterval = std::chrono::milliseconds(100);  // a simulated world can't wait for a descriptor

constexpr uint32_t kEntryCameOrWent = IN_CREATE | IN_DELETE | IN_MOVED_FROM | IN_MOVED_TO;
constexpr uint32_t kWatchedItselfWent = IN_DELETE_SELF | IN_MOVE_SELF | IN_UNMOUNT;
constexpr uint32_t kEventsOnTheWay = kEntryCameOrWent | IN_DELETE_SELF | IN_MOVE_SELF | IN_ATTRIB;

/// Watches every component of the path that exists, from the root down. Whenever one of them says anything of itself or of the next,
/// the path is walked anew: the system gives the same watch for the same file, so another watch means another file.
class FilePathWatcher::Core : public std::enable_shared_from_this<Core>,
                              private DescriptorWatch::Watcher,
                              private MessageLoop::DestructionObserver {
public:
    Core(const FilePath& target, Callback callback) : target_(target), callback_(std::move(callback)) {
        // "a/b" becomes ".", "a" and "a/b". As Watch refuses an empty path, there is at least one
        // component, on which front() and back() rely.
        FilePath path(target.IsAbsolutePath() ? "" : ".");
        if (!path.empty()) components_.push_back({path});
        for (const std::string& name : target.GetPathComponents()) {
            path = path.AppendPathComponent(name);
            components_.push_back({path});
        }
    }

    bool Start() {
        MessageLoop& loop = *MessageLoop::ForCurrentThread();
        loop.AddDestructionObserver(this);
        // Set before anything can fail, since Stop does nothing without it and would leave the
        // loop with a dangling observer.
        self_ = shared_from_this();
        events_ = File(inotify_init1(IN_NONBLOCK | IN_CLOEXEC));
        bool has_changed = false;
        if (!events_.HasDescriptor() || !WatchExistingComponents(has_changed)) return false;
        if (!dulm::Process::current().engine.simulated())
            return loop.WatchDescriptor(events_.GetDescriptor(), true, DescriptorWatch::kRead, descriptor_watch_, this);
        timer_.emplace().Start(kSimulatedWatchInterval, [this] { OnReadable(events_.GetDescriptor()); });
        return true;
    }

    void Cancel() {
        if (is_cancelled_.exchange(true)) return;
        if (runner_->RunsTasksOnCurrentThread()) return Stop();
        runner_->PostTask([self = shared_from_this()] { self->Stop(); });
    }

private:
    struct Component {
        FilePath path;
        int watch = -1;  // while it doesn't exist
    };
    struct News {
        bool needs_walk = false, concerns_target = false;
    };

    void OnReadable(int) override {
        // Cancelling in the callback drops self_, and perhaps the watcher's reference too; this
        // one keeps the object until the method returns.
        const auto self = shared_from_this();
        if (is_cancelled_) return;
        News news;
        const bool has_failed = !ReadEvents(news) || (news.needs_walk && !WatchExistingComponents(news.concerns_target));
        if (!has_failed && !news.concerns_target) return;
        // Stop empties callback_, which would destroy the function while it runs.
        const Callback callback = callback_;  // which may cancel
        if (has_failed) Cancel();
        callback(target_, has_failed);
    }
    void OnWritable(int) override {}
    void WillDestroyCurrentLoop() override {
        // A later Cancel then returns at once and posts nothing to a loop that is gone.
        is_cancelled_ = true;
        Stop();
    }

    bool ReadEvents(News& news) {
        char buffer[4096];
        for (;;) {
            const int count = events_.ReadAtCurrentPosNoBestEffort(buffer, sizeof buffer);
            // The descriptor doesn't block, so EAGAIN means that the queue is drained.
            if (count <= 0) return count == 0 || errno == EAGAIN;
            for (const char* next = buffer; next < buffer + count;) {
                inotify_event event;
                std::memcpy(&event, next, sizeof event);
                NoteEvent(event, event.len > 0 ? next + sizeof event : "", news);
                next += sizeof event + event.len;
            }
        }
    }

    /// Without the name of an entry, the event is about the watched file itself.
    void NoteEvent(const inotify_event& event, std::string_view entry, News& news) const {
        // The queue was full and events are lost, so both are assumed.
        if (event.mask & IN_Q_OVERFLOW) news = {true, true};
        // No early end: with links in the path, two components may be the same folder and share a
        // watch.
        for (size_t i = 0; i < components_.size(); ++i) {
            if (components_[i].watch != event.wd) continue;
            const bool is_target = i + 1 == components_.size();
            if (entry.empty()) {
                news.needs_walk = true;
                news.concerns_target |= is_target || (event.mask & kWatchedItselfWent);
            } else if (is_target) {
                // IN_MODIFY and IN_ATTRIB of an entry also arrive here and are ignored.
                news.concerns_target |= (event.mask & kEntryCameOrWent) != 0;
            } else if (entry == components_[i + 1].path.GetBaseName().value()) {
                news.needs_walk = true;
            }
        }
    }

    /// A folder is watched before the next component is tried, so what appears meanwhile is either found or told.
    bool WatchExistingComponents(bool& concerns_target) {
        std::vector<int> before;
        bool is_reachable = true;
        for (Component& component : components_) {
            const bool is_target = &component == &components_.back();
            // IN_MASK_ADD adds to what an existing watch asks for, so IN_MODIFY isn't lost where a
            // component on the way shares the target's watch.
            const uint32_t wanted = IN_MASK_ADD | kEventsOnTheWay | (is_target ? IN_MODIFY : 0);
            const int watch = is_reachable ? inotify_add_watch(events_.GetDescriptor(), component.path.c_str(), wanted) : -1;
            // Other errors, such as ENOENT, mean only that the component can't be reached for now;
            // nothing below it is tried then.
            if (is_reachable && watch == -1 && (errno == ENOSPC || errno == ENOMEM)) return false;
            is_reachable = watch != -1;
            // A folder that appears on the way, from -1 to 2, isn't news yet; one that goes or is
            // replaced, from 2 to -1 or 5, is. For the target any difference counts.
            if (watch != component.watch && (is_target || component.watch != -1)) concerns_target = true;
            before.push_back(std::exchange(component.watch, watch));
        }
        // Only after the walk is it known whether an old watch has passed to another component.
        for (const int watch : before)
            if (watch != -1 && !Uses(watch)) inotify_rm_watch(events_.GetDescriptor(), watch);
        return components_.front().watch != -1;
    }

    bool Uses(int watch) const {
        return std::any_of(components_.begin(), components_.end(), [&](const Component& component) { return component.watch == watch; });
    }

    void Stop() {
        const auto self = std::exchange(self_, nullptr);
        if (!self) return;
        timer_.reset();
        descriptor_watch_.StopWatching();
        events_.Close();
        if (MessageLoop* loop = MessageLoop::ForCurrentThread()) loop->RemoveDestructionObserver(this);
        callback_ = nullptr;
    }

    // Built inside Watch, so it belongs to the loop's thread, wherever Cancel is called later.
    const std::shared_ptr<ThreadTaskRunner> runner_ = GetCurrentThreadTaskRunner();
    const FilePath target_;
    std::atomic<bool> is_cancelled_ = false;

    // For the loop's thread:
    Callback callback_;
    std::shared_ptr<Core> self_;  // until it has stopped there
    std::vector<Component> components_;
    File events_;
    DescriptorWatch descriptor_watch_;
    std::optional<RepeatingTimer> timer_;
};

bool FilePathWatcher::Watch(const FilePath& path, bool recursive, Callback callback) {
    const MessageLoop* loop = MessageLoop::ForCurrentThread();  // a simulated world would get along with any; the real one doesn't
    Check(!core_ && loop && loop->IsType(MessageLoop::kLoopIO), "it watches once, on the thread of an IO loop");
    if (recursive) LogError("Not implemented reached in FilePathWatcher::Watch: a whole tree can't be watched");
    if (recursive || path.empty()) return false;
    core_ = std::make_shared<Core>(path, std::move(callback));
    if (core_->Start()) return true;
    // Releases self_ and the observer; otherwise the core would live on until the loop ends.
    Cancel();
    return false;
}

void FilePathWatcher::Cancel() {
    if (core_) core_->Cancel();
}

}  // namespace net
