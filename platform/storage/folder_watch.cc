#include "platform/storage/folder_watch.h"

#include <sys/inotify.h>
#include <unistd.h>

#include "platform/dispatch/with_answer.h"

namespace dulm {

const QueueRef& queueForUsersFiles() {
    struct Readers : NSObject {
        const QueueRef queue = make<Queue>(Queue::Concurrent, "users' files", Process::current());
    };
    return shared<Readers>().queue;
}

FolderWatch::FolderWatch(std::string folder, Job changed)
    : folder_(std::move(folder)), changed_(std::move(changed)), news_(inotify_init1(IN_NONBLOCK | IN_CLOEXEC)) {}

void FolderWatch::didMake() {
    if (news_ < 0) return;
    lookAtFolder();
    watch_ = mainQueue()->whenReadable(news_, weakly(this, [this] { hear(); }));
}

FolderWatch::~FolderWatch() {
    if (watch_) watch_->invalidate();
    if (news_ >= 0) close(news_);
}

/// There may be another one at its place since the last time. The system knows what it watches already.
void FolderWatch::lookAtFolder() {
    constexpr uint32_t comingsAndGoings = IN_CREATE | IN_DELETE | IN_MOVE;
    inotify_add_watch(news_, folder_.substr(0, folder_.rfind('/') + 1).c_str(), comingsAndGoings);
    inotify_add_watch(news_, folder_.c_str(), comingsAndGoings | IN_CLOSE_WRITE | IN_ATTRIB);
}

void FolderWatch::hear() {
    std::array<char, 4096> events;
    while (read(news_, events.data(), events.size()) > 0) {}
    const auto look = [self = strong(this)] { self->lookAtFolder(); };
    const auto tell = weakly(this, [this](const Result<>&) {
        const Duration now = Process::current().engine.now();
        if (now - std::exchange(heardAt_, now) >= calm) soon_.stop();
        soon_.later(mainQueue(), weakly(this, [this] { changed_(); }));
    });
    queueForUsersFiles()->async(withAnswer(look, tell));
}

}  // namespace dulm
