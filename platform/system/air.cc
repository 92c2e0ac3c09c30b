/*
 * Finds or makes the folder where the user's programs meet, and refuses one that others could
 * enter. AirKeeper watches that folder with inotify. When something leaves it, the keeper checks
 * or makes the folder again after a delay, renews the watch and posts somethingLeftTheAir, so that
 * owners can put their things back.
 */
#include "platform/system/air.h"

#include <sys/inotify.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/base/format.h"
#include "platform/base/retry.h"
#include "platform/storage/cocoa_error.h"
#include "platform/storage/file_manager.h"
#include "platform/system/notification_center.h"
#include "platform/system/process_info.h"

namespace dulm {

// A folder of 64 bytes leaves 43 for the slash and the socket's own name.
constexpr size_t longestAir = 64;  // the name of a socket in it has room for 107 bytes

// lstat looks at a link itself, so a link at the path is not taken for a folder. No bit of mayNot
// may be set: against the group and others' bits, mode 0700 passes and 0750 doesn't.
static bool isOurFolder(const std::string& path, mode_t mayNot) {
    struct stat found {};
    return ::lstat(path.c_str(), &found) == 0 && S_ISDIR(found.st_mode) && int(found.st_uid) == userId() && (found.st_mode & mayNot) == 0;
}

static std::string usualAir() {
    const std::string user = std::to_string(userId());
    for (const std::string& runtime : {environmentVariable("XDG_RUNTIME_DIR").value_or(""), "/run/user/" + user})
        if (isOurFolder(runtime, S_IRWXG | S_IRWXO)) return pathAppending(runtime, "dulm");
    // The user's number in the name keeps users apart in the shared /tmp.
    return "/tmp/dulm-air-" + user;
}

Result<std::string> airOfThisUser() {
    const std::string named = environmentVariable("DULM_AIR").value_or(""), air = named.empty() ? usualAir() : named;
    const auto refused = [&](const char* why) {
        return cocoaError(NSFileManager::WriteNoPermission,
                          format("phone and watch can't meet in %@, which %@; name another folder in $DULM_AIR", air, why));
    };
    // Checked before anything is made, so a refused name leaves no folder behind.
    if (air.size() > longestAir) return refused("has too long a name");
    ::mkdir(parentOfPath(air).c_str(), S_IRWXU);  // the air of a home lies in the user's own
    ::mkdir(air.c_str(), S_IRWXU);
    // With "/." at the end lstat follows a link, which is fine for a folder the user has named.
    // The usual one is examined without it, so a link there is refused.
    const std::string linkAllowed = named.empty() ? "" : "/.";  // anybody can leave a link in /tmp
    // The results of mkdir don't matter, as the folder may exist already; this check decides.
    if (!isOurFolder(air + linkAllowed, S_IRWXG | S_IRWXO)) return refused("isn't a folder of this user alone (mode 0700)");
    return air;
}

namespace {
class AirKeeper : public NSObject {
public:
    // The queue stops watching the descriptor before it is closed, since its number may be given
    // out again.
    ~AirKeeper() override {
        if (watch_) watch_->invalidate();
        if (news_ >= 0) ::close(news_);
    }

private:
    void didMake() override {
        if (news_ < 0) return;
        // The events only say that it is time to look, so they are read and dropped. The
        // descriptor doesn't block, so the loop ends once it is empty.
        watch_ = mainQueue()->whenReadable(news_, weakly(this, [this] {
                                               std::array<char, 4096> events;
                                               while (::read(news_, events.data(), events.size()) > 0) {}
                                               lookLater();
                                           }));
        look();
    }
    void lookLater() {
        again_.later(mainQueue(), weakly(this, [this] { look(); }));
    }
    void look() {
        const auto air = airOfThisUser();
        // Adding a folder that is already watched renews its watch, while a newly made one needs
        // its own. The watch stands before the notification goes out, so what vanishes afterwards
        // is noticed too.
        if (!air || ::inotify_add_watch(news_, air->c_str(), IN_DELETE | IN_MOVED_FROM | IN_MOVE_SELF) < 0) return lookLater();
        again_.stop();
        NSNotificationCenter::defaultCenter().post(somethingLeftTheAir);
    }

    const int news_ = ::inotify_init1(IN_NONBLOCK | IN_CLOEXEC);
    std::shared_ptr<DescriptorWatch> watch_;
    Retry again_{{1s, 1min}};  // the first when all of it has gone
};
}  // namespace

void keepAir() { shared<AirKeeper>(); }

}  // namespace dulm
