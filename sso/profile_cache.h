#pragma once
#include "platform/dispatch/process.h"
#include "sso/profile.h"

namespace dulm {

enum class SSOProfileItemType { Profile = 0, ProfileImage = 1, CoverImage = 2 };

/// Profiles and their pictures by user ID, in memory and in files, a folder a user. What fails on the disk is only a miss. May be used on
/// any thread: files are read on the caller's, and written and removed in one order on a queue of the cache's own.
class SSOProfileCache {
public:
    /// A profile is a dictionary, a picture a UIImage; null when there is none. The tag tells a picture's sizes apart.
    Value object(const std::string& userID, SSOProfileItemType type, const std::string& tag);
    void store(const Value& object, const std::string& userID, SSOProfileItemType type, const std::string& tag);
    void keepInMemory(const Value& object, const std::string& userID, SSOProfileItemType type);

    void emptyMemory(SSOProfileItemType type);
    void removeUser(const std::string& userID);
    void removeFiles();

    static std::string folder();
    static std::string cacheFilenameForItemType(SSOProfileItemType type, const std::string& tag);  // "Profile-40.png"

private:
    void removeInTurn(const std::string& path);

    const QueueRef fileWriteQueue_ = Queue::serial("com.quemba.ssoauth.FileWriteQueue");
    Lock lock_;
    std::map<std::pair<SSOProfileItemType, std::string>, Value> memory_;
};

}  // namespace dulm
