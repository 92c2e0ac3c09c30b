#pragma once
#include <atomic>
#include <memory>

#include "net/runtime/files/directory_enumerator.h"

namespace net {

struct DirectoryListerData {
    DirectoryEntryInfo info;
    FilePath path;
};

class DirectoryListerDelegate {
public:
    virtual ~DirectoryListerDelegate() = default;
    virtual void OnEntry(const DirectoryListerData& entry) = 0;
    virtual void OnListingDone(int result) = 0;  // OK or ERR_FILE_NOT_FOUND
};

/// Reads a folder on a worker and tells its entries on the thread that started it. It may be cancelled or destroyed at any time, also by
/// its delegate, who then hears no more.
class DirectoryLister {
public:
    enum Type {
        kNoSort,
        kNoSortRecursive,  // and without ".."
        kAlphaDirsFirst,   // "..", folders, files; each as the user's language orders them
    };
    DirectoryLister(FilePath directory, DirectoryListerDelegate* delegate, Type type = kAlphaDirsFirst)
        : directory_(std::move(directory)), delegate_(delegate), type_(type) {}
    ~DirectoryLister() { Cancel(); }
    DirectoryLister(const DirectoryLister&) = delete;

    bool Start();
    void Cancel() { *is_cancelled_ = true; }

private:
    const FilePath directory_;
    DirectoryListerDelegate* const delegate_;
    const Type type_;
    const std::shared_ptr<std::atomic<bool>> is_cancelled_ = std::make_shared<std::atomic<bool>>(false);
};

/// The page of a folder begins with the text that knows how to show it, and a script that tells it the folder's name.
std::string MakeDirectoryListingHeader(std::string_view title, std::string_view page_template = {});
/// The script that adds one row to the page of a folder. The link is made of the raw name, or without one of the name. A negative size
/// and a null time aren't shown.
std::string DirectoryListingEntryLine(std::u16string_view name, std::string_view raw_name, bool is_directory, int64_t size, Time modified);

}  // namespace net
