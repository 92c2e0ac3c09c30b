/*
 * Keeps one value of an owner in step with a file. The file is read once and handed to the owner
 * before anything is written; after that a counter of changes, compared with the count last saved,
 * decides whether to write. A failed read or write leads to a later try, which reads first and
 * then saves. The lock is held throughout, also while the owner's functions run.
 */
#include "platform/storage/kept_file.h"

#include "platform/dispatch/with_answer.h"
#include "platform/storage/cocoa_error.h"
#include "platform/storage/keyed_archive.h"
#include "platform/storage/property_list.h"

namespace dulm {

const FileFormat FileFormat::propertyList{[](const Value& value) { return propertyListFromValue(value); }, valueFromPropertyList};
const FileFormat FileFormat::keyedArchive{NSKeyedArchiver::archivedData, NSKeyedUnarchiver::unarchivedObject};

KeptFile::KeptFile(NSObject& owner, std::string where, Owner functions)
    : path(std::move(where)), owner_(owner), functions_(std::move(functions)) {}

/// In its destructor: nothing can be done later any more.
bool KeptFile::isOwnerGoing() const { return owner_.weak_from_this().expired(); }

const QueueRef& KeptFile::queue() const { return functions_.queue ? functions_.queue : Process::current().background; }

// save() and whenRead() call this with `lock_` held, so the lock must let its own thread in again.
bool KeptFile::read() {
    if (isRead_) return true;
    std::lock_guard guard(lock_);
    if (isRead_ || isTakingIn_) return true;
    isTakingIn_ = true;  // and so hears of changes, but isn't asked for what it hasn't got yet
    const auto takeIn = [this](const Data& bytes) {
        auto value = functions_.format.decode(bytes);
        if (value && !functions_.takeIn(*value)) value = cocoaError(NSFileManager::ReadCorrupt, "it holds something else");
        return value;
    };
    auto found = resultOf([&] { return NSFileManager::defaultManager().readOrSetAside(path, takeIn); });
    // Reset after failure, too, or save() would refuse for good.
    isTakingIn_ = false;
    if (!found) {
        tryAgainLater("can't be read now, and stays as it is", found.error());
        return false;
    }
    nowKnown(std::move(*found));
    return true;
}

// Needs `lock_`. Without a value the content counts as unknown, which differs from anything, so
// the next save writes or removes the file.
void KeptFile::nowKnown(std::optional<Value> onDisk) {
    onDisk_ = std::move(onDisk);
    isRead_ = true;
    retry_.stop();
    if (!whenRead_.empty())
        queue()->async([jobs = std::exchange(whenRead_, {})] {
            for (const Job& job : jobs) std::ignore = resultOf(job);
        });
    if (changes_ != saved_) saveSoon();
}

void KeptFile::whenRead(Job job) {
    {
        // Held over both steps, so no read can finish between the check and the push and leave the
        // job waiting.
        std::lock_guard guard(lock_);
        if (!read()) return whenRead_.push_back(std::move(job));
    }
    job();
}

void KeptFile::changed() {
    ++changes_;
    saveSoon();
}

bool KeptFile::saveChange() {
    ++changes_;
    return save();
}

void KeptFile::saveSoon() {
    // Several changes share one queued save. Once the owner is going nothing is queued; the save
    // in the file's destructor takes over.
    if (isOwnerGoing() || saveIsComing_.exchange(true)) return;
    queue()->async(weakly(&owner_, [this] { save(); }));
}

bool KeptFile::save() {
    std::lock_guard guard(lock_);
    // Cleared before the count is taken, so a change during the write queues another save: with 5
    // counted here and 6 by the end, `saved_` becomes 5.
    saveIsComing_ = false;
    const uint64_t changes = changes_;
    if (changes == saved_) return true;
    // The flag is tested first because read() returns true while it's set.
    if (isTakingIn_ || !read()) return false;
    Value content = functions_.content();
    if (onDisk_ != content) {
        if (const auto written = write(content); !written) {
            // When the new content can't be written, the old is removed if it is unknown, as after
            // forget(), or if the owner insists.
            const bool mustGo = !onDisk_ || (!onDisk_->isNull() && functions_.mustGo && functions_.mustGo(*onDisk_));
            if (mustGo && write({})) onDisk_ = Value();
            tryAgainLater("isn't saved yet", written.error());
            return false;
        }
        onDisk_ = std::move(content);
    }
    if (functions_.didSave) functions_.didSave();
    saved_ = changes;
    retry_.stop();
    return true;
}

Result<> KeptFile::write(const Value& content) {
    auto& files = NSFileManager::defaultManager();
    if (content.isNull()) return files.exists(path) ? files.remove(path) : Result<>();
    const auto bytes = functions_.format.encode(content);
    if (!bytes) return bytes.error();
    if (auto made = files.makeFolder(parentOfPath(path)); !made) return made;
    return files.write(*bytes, path);
}

// Counts as a read, so waiting jobs are let go and a file that couldn't be read no longer blocks
// saving.
void KeptFile::forget() {
    std::lock_guard guard(lock_);
    nowKnown(std::nullopt);
}

void KeptFile::tryAgainLater(const char* what, const NSError& reason) {
    const bool isLastTry = isOwnerGoing();
    if (isLastTry || !retry_.isWaiting()) complain(format("“%@” %@: %@", lastPathComponent(path), what, reason.localizedDescription()));
    if (!isLastTry) retry_.later(queue(), weakly(&owner_, [this] { read() && save(); }));
}

}  // namespace dulm
