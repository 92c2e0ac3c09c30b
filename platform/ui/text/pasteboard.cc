/*
 * Keeps pasteboards by name and writes the persistent ones to property lists in the library
 * folder. Callers get one through pasteboardWithName, which looks in the shared map first and then
 * tries the file. From then on the object in memory counts: setData and setPersistent pass its
 * state on to save, and load isn't called for a name the map knows.
 */
#include "platform/ui/text/pasteboard.h"

#include "platform/base/encoding.h"
#include "platform/storage/file_manager.h"
#include "platform/storage/property_list.h"

namespace dulm {

constexpr const char* pasteboardTextType = "text/plain";

struct Pasteboards : NSObject {
    std::map<std::string, std::shared_ptr<UIPasteboard>> byName;
};

// The name goes in as hex, so a slash in it doesn't split the path: "general" becomes
// Pasteboard-67656e6572616c.plist.
static std::string fileOfPasteboard(const std::string& name) {
    return pathAppending(NSFileManager::defaultManager().libraryFolder(), "Pasteboard-" + lowercaseHex(name) + ".plist");
}

std::shared_ptr<UIPasteboard> UIPasteboard::generalPasteboard() { return pasteboardWithName("general", true); }

std::shared_ptr<UIPasteboard> UIPasteboard::pasteboardWithName(const std::string& name, bool create) {
    auto& known = shared<Pasteboards>().byName;
    if (known.contains(name)) return known.at(name);
    const auto pasteboard = make<UIPasteboard>(name);
    // A new object counts as existing when its file could be read; with create it is kept even
    // without one.
    if (!pasteboard->load() && !create) return nullptr;
    known[name] = pasteboard;
    return pasteboard;
}

void UIPasteboard::removePasteboardWithName(const std::string& name) {
    const auto pasteboard = pasteboardWithName(name, false);
    if (!pasteboard) return;
    // Turning persistence off makes save remove the file. Whoever still holds the object then
    // finds it empty, with a change count of 0.
    pasteboard->setPersistent(false);
    pasteboard->data_.reset();
    pasteboard->changeCount_ = 0;
    shared<Pasteboards>().byName.erase(name);
}

void UIPasteboard::setPersistent(bool persistent) {
    if (std::exchange(persistent_, persistent) != persistent) save();
}

void UIPasteboard::setData(Data data, const std::string& type) {
    data_ = std::move(data);
    type_ = type;
    ++changeCount_;
    if (persistent_) save();
}

std::optional<std::string> UIPasteboard::string() const {
    const auto data = dataForPasteboardType(pasteboardTextType);
    return data ? std::optional(std::string(data->view())) : std::nullopt;
}

void UIPasteboard::setString(const std::string& text) { setData(Data(text), pasteboardTextType); }

bool UIPasteboard::load() {
    const Value kept = dictionaryFromFile(fileOfPasteboard(name_));
    if (kept.isNull()) return false;
    persistent_ = true;
    type_ = kept["type"].string();
    changeCount_ = kept["changeCount"].int64();
    if (const auto* data = kept["data"].getIf<Data>()) data_ = *data;
    return true;
}

void UIPasteboard::save() const {
    Dictionary kept{{"type", type_}, {"changeCount", changeCount_}};
    if (data_) kept["data"] = *data_;
    auto& files = NSFileManager::defaultManager();
    const auto list = propertyListFromValue(kept);
    if (!list) return complain("The pasteboard " + name_ + " can't be kept: " + list.error().description());
    // A pasteboard that has just stopped being persistent gets here too, and then its file is
    // removed.
    const auto done = persistent_ ? files.write(*list, fileOfPasteboard(name_)) : files.remove(fileOfPasteboard(name_));
    if (!done) complain("The file of the pasteboard " + name_ + " stays as it was: " + done.error().description());
}

}  // namespace dulm
