#pragma once
#include "platform/base/retry.h"
#include "platform/storage/file_manager.h"

namespace dulm {

/// How a value lies in a file. What can't be decoded is damaged, unless the error is `NSFileManager::ReadNoPermission`: then it's just not
/// to be opened now.
struct FileFormat {
    Result<Data> (*encode)(const Value& value);
    Result<Value> (*decode)(const Data& bytes);
    static const FileFormat propertyList, keyedArchive;
};

/// A file in which an object keeps something of its own, beyond the end of the program. A member of that object, and its last one:
///
///     KeptFile file_{*this, path, {.takeIn = [this](const Value& saved) { … }, .content = [this]() -> Value { … }}};
///
/// From its `didMake` on, the owner calls `read()` before it looks at what it keeps, and `changed()` after each change. What the disk
/// refuses is safe:
///
///  - A file that can't be read now stays as it is, and nothing is written over it. It is read again later, then taken in below what was
///    changed meanwhile, and written.
///  - One that is damaged is set aside, and as good as none.
///  - What can't be written now is written once there is room.
///
/// Any thread. The owner's functions are called one at a time, and may take the owner's lock; so nothing here but `changed()` may be called
/// while that is held.
class KeptFile {
public:
    struct Owner {
        /// Called at most once, with what the file holds. False: that is nothing the owner has written.
        std::function<bool(const Value& saved)> takeIn;
        /// What the file should hold. Null: there should be none.
        std::function<Value()> content;
        /// Whether the old content must go at once, even if the disk refuses the new.
        std::function<bool(const Value& old)> mustGo = nullptr;
        std::function<void()> didSave = nullptr;  // the disk has what `content` gave last
        FileFormat format = FileFormat::propertyList;
        QueueRef queue = nullptr;  // for what isn't done at once; without one, somewhere in the background
    };
    KeptFile(NSObject& owner, std::string path, Owner functions);
    ~KeptFile() { save(); }
    KeptFile(const KeptFile&) = delete;
    const std::string path;

    bool read();             // false while there is a file that can't be read
    void whenRead(Job job);  // at once if it is, or once it can be, one after the other
    void changed();          // it's written a little later
    bool saveChange();       // the same, but now; see save()
    bool save();             // whether all changes are on the disk, safe from a power cut
    void forget();           // before a change: what the file holds counts no more, even if it was never read

private:
    bool isOwnerGoing() const;
    const QueueRef& queue() const;
    void nowKnown(std::optional<Value> onDisk);
    void saveSoon();
    void tryAgainLater(const char* what, const NSError& reason);
    Result<> write(const Value& content);

    NSObject& owner_;
    const Owner functions_;
    std::atomic<bool> isRead_ = false, saveIsComing_ = false;
    std::atomic<uint64_t> changes_ = 0;
    Lock lock_;  // guards the file and what follows
    bool isTakingIn_ = false;
    uint64_t saved_ = 0;           // how many of the changes the disk has
    std::optional<Value> onDisk_;  // as far as it's known
    std::vector<Job> whenRead_;
    Retry retry_{Retry::disk};
};

/// The process's objects that each keep one such file, by its name.
template <class Owner>
struct KeptObjects : NSObject {
    KeptObjects() { NSFileManager::defaultManager(); }  // made first, so that it is still there when the last of them are saved
    Owner& named(const std::string& folder, const std::string& name) {
        std::lock_guard guard(lock);
        auto& object = byName[name];
        if (!object) object = make<Owner>(NSFileManager::defaultManager().libraryFolder() + "/" + folder + "/" + name + ".plist");
        return *object;
    }
    Lock lock;
    std::map<std::string, std::shared_ptr<Owner>> byName;
};

}  // namespace dulm
