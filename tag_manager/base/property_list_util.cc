/*
 * Reads, writes and removes property lists on one serial queue, so that these operations run one
 * at a time. The waiting calls hand their result back through a captured variable. The
 * asynchronous write leaves the newest list under its name in a shared map and queues a task only
 * when none is pending for that name; the task then writes whatever is newest.
 */
#include "tag_manager/base/property_list_util.h"

#include "platform/dispatch/process.h"
#include "platform/storage/file_manager.h"
#include "platform/storage/property_list.h"
#include "tag_manager/base/log.h"

namespace dulm::TAGPropertyListUtil {

namespace {
struct PropertyListFiles : NSObject {
    const QueueRef queue = Queue::serial("com.quemba.tagmanager.property-lists");
    std::mutex mutex;                        // a leaf
    std::map<std::string, Value> unwritten;  // by name: only the latest is kept, however fast they come
};
}  // namespace

std::string plistFilePath(const std::string& name) { return pathAppending(NSFileManager::defaultManager().documentsFolder(), name); }

static Value readNow(const std::string& path) {
    const auto data = NSFileManager::defaultManager().read(path);
    if (!data) {
        TAGLog::debug(format("No plist file: %@ found.", path));
        return {};
    }
    const auto list = valueFromPropertyList(*data);
    if (!list) TAGLog::info(format("Error reading plist: %@, format: %lur", list.error(), 0));
    // A file that can't be parsed reads as null, just like one that isn't there; only the log
    // tells them apart.
    return list.valueOr({});
}

static bool writeNow(const std::string& name, const Value& list) {
    const auto data = propertyListFromValue(list);
    const NSError error = data ? NSFileManager::defaultManager().write(*data, plistFilePath(name)).error() : data.error();
    if (error) TAGLog::warning(format("Failed to Write property list %@ with error %@", name, error));
    return !error;
}

static bool removeNow(const std::string& path) {
    const NSError error = NSFileManager::defaultManager().remove(path).error();
    // A file that wasn't there is not logged, but the answer is still false.
    if (error && error.code() != NSFileManager::NoSuchFile)
        TAGLog::error(format("Error clearing out plist: %@ with error: %@", path, error));
    return !error;
}

Value readPropertyList(const std::string& name) {
    Value list;
    shared<PropertyListFiles>().queue->sync([&] { list = readNow(plistFilePath(name)); });
    return list;
}

bool writePropertyList(const std::string& name, const Value& list) {
    bool written = false;
    shared<PropertyListFiles>().queue->sync([&] { written = writeNow(name, list); });
    return written;
}

static void writeLatest(const std::string& name) {
    auto& files = shared<PropertyListFiles>();
    std::unique_lock guard(files.mutex);
    // Taking the entry out lets the next asynchronous write queue a task again. The entry must be
    // there: a task is queued only when one is inserted, and only that task removes it.
    const auto latest = files.unwritten.extract(name);
    guard.unlock();
    writeNow(name, latest.mapped());
}

void writePropertyListAsync(const std::string& name, Value list) {
    auto& files = shared<PropertyListFiles>();
    std::unique_lock guard(files.mutex);
    // The second member is true for a new entry. When A, B and C come quickly under one name, A
    // queues the task, B and C only replace the list, and C alone is written.
    const bool isQueued = !files.unwritten.insert_or_assign(name, std::move(list)).second;
    guard.unlock();
    if (!isQueued) files.queue->async([name] { writeLatest(name); });
}

bool removePropertyList(const std::string& name) {
    bool removed = false;
    shared<PropertyListFiles>().queue->sync([&] { removed = removeNow(plistFilePath(name)); });
    return removed;
}

}  // namespace dulm::TAGPropertyListUtil
