#include "platform/system/air.h"

#include <sys/stat.h>

#include "platform/base/format.h"
#include "platform/storage/cocoa_error.h"
#include "platform/storage/file_manager.h"
#include "platform/system/process_info.h"

namespace dulm {

constexpr size_t longestAir = 64;  // the name of a socket in it has room for 107 bytes

static bool isOurFolder(const std::string& path, mode_t mayNot) {
    struct stat found {};
    return ::lstat(path.c_str(), &found) == 0 && S_ISDIR(found.st_mode) && int(found.st_uid) == userId() && (found.st_mode & mayNot) == 0;
}

static std::string usualAir() {
    const std::string user = std::to_string(userId());
    for (const std::string& runtime : {environmentVariable("XDG_RUNTIME_DIR").value_or(""), "/run/user/" + user})
        if (isOurFolder(runtime, S_IRWXG | S_IRWXO)) return pathAppending(runtime, "dulm");
    return "/tmp/dulm-air-" + user;
}

Result<std::string> airOfThisUser() {
    const std::string named = environmentVariable("DULM_AIR").value_or(""), air = named.empty() ? usualAir() : named;
    const auto refused = [&](const char* why) {
        return cocoaError(NSFileManager::WriteNoPermission,
                          format("phone and watch can't meet in %@, which %@; name another folder in $DULM_AIR", air, why));
    };
    if (air.size() > longestAir) return refused("has too long a name");
    ::mkdir(air.c_str(), S_IRWXU);
    const std::string linkAllowed = named.empty() ? "" : "/.";  // anybody can leave a link in /tmp
    if (!isOurFolder(air + linkAllowed, S_IRWXG | S_IRWXO)) return refused("isn't a folder of this user alone (mode 0700)");
    return air;
}

}  // namespace dulm
