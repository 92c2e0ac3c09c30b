/*
 * Lists a directory on a worker thread, hands the entries to a delegate, and formats a listing as
 * lines of HTML. Start posts two steps that share one DirectoryListing: the first fills it, the
 * reply reads it out. Both watch the same cancellation flag.
 */
#include "net/base/directory_lister.h"

#include <algorithm>

#include "net/base/net_errors.h"
#include "net/runtime/files/file_util.h"
#include "net/runtime/numbers.h"
#include "net/runtime/threading/worker_pool.h"
#include "net/runtime/values.h"
#include "net/url/percent_escape.h"
#include "platform/text/date_formatter.h"
#include "platform/text/unicode.h"

namespace net {

namespace {

struct DirectoryListing {
    // The default stands for failure, so returning an empty listing reports a missing directory
    // without further code.
    int result = ERR_FILE_NOT_FOUND;
    std::vector<DirectoryListerData> entries;
};

// The lower rank comes first: the parent entry, then folders, then files.
int RankInListing(const DirectoryEntryInfo& entry) {
    if (entry.name.value() == "..") return 0;
    return entry.is_directory ? 1 : 2;
}

bool CompareAlphaDirsFirst(const DirectoryListerData& a, const DirectoryListerData& b) {
    if (RankInListing(a.info) != RankInListing(b.info)) return RankInListing(a.info) < RankInListing(b.info);
    return dulm::compare(a.info.name.value(), b.info.name.value(), dulm::kCFCompareLocalized) < 0;
}

DirectoryListing ListDirectory(const FilePath& directory, DirectoryLister::Type type, const std::atomic<bool>& is_cancelled) {
    if (!DirectoryExists(directory)) return {};
    const bool recursive = type == DirectoryLister::kNoSortRecursive;
    const int types = DirectoryEnumerator::kFiles | DirectoryEnumerator::kFolders;
    // The parent entry is asked for only when listing a single level.
    DirectoryEnumerator entries(directory, recursive, recursive ? types : types | DirectoryEnumerator::kIncludeDotDot);
    DirectoryListing listing{OK};
    for (FilePath path = entries.Next(); !path.empty(); path = entries.Next()) {
        // This result looks like a missing directory, but the reply checks the flag as well and
        // reports nothing while it is set.
        if (is_cancelled) return {};
        listing.entries.push_back({entries.GetInfo(), path});
    }
    // A stable sort leaves entries that compare equal in the order in which they were found. The
    // other types keep that order throughout.
    if (type == DirectoryLister::kAlphaDirsFirst) std::stable_sort(listing.entries.begin(), listing.entries.end(), CompareAlphaDirsFirst);
    return listing;
}

std::string FormatShortDateAndTime(Time time) {
    const auto formatter = dulm::make<dulm::NSDateFormatter>();
    formatter->setDateStyle(dulm::NSDateFormatter::ShortStyle);
    formatter->setTimeStyle(dulm::NSDateFormatter::MediumStyle);
    return formatter->stringFromDate(time.ToDate());
}

}  // namespace

bool DirectoryLister::Start() {
    const auto listing = std::make_shared<DirectoryListing>();
    // Both steps capture copies and shared pointers, never this, so they don't touch the lister
    // itself after Start returns.
    const auto list = [listing, directory = directory_, type = type_, is_cancelled = is_cancelled_] {
        *listing = ListDirectory(directory, type, *is_cancelled);
    };
    const auto tell = [listing, delegate = delegate_, is_cancelled = is_cancelled_] {
        // The flag is read again before each call. If it is set during OnEntry, the delegate gets
        // neither further entries nor OnListingDone.
        for (const DirectoryListerData& entry : listing->entries)
            if (!*is_cancelled) delegate->OnEntry(entry);
        if (!*is_cancelled) delegate->OnListingDone(listing->result);
    };
    return PostTaskToWorkerPoolAndReply(list, tell, true);
}

// The template goes in front because the scripts call start and addRow, which it has to define.
std::string MakeDirectoryListingHeader(std::string_view title, std::string_view page_template) {
    std::string text = std::string(page_template) + "<script>start(";
    AppendEscapedJSONString(title, true, text);
    return text + ");</script>\n";
}

std::string DirectoryListingEntryLine(std::u16string_view name, std::string_view raw_name, bool is_directory, int64_t size, Time modified) {
    std::string link(raw_name);
    // Without a raw name, the link is made from the displayed name, converted to UTF-8.
    if (link.empty()) ConvertUTF16ToUTF8String(name, link);

    std::string line = "<script>addRow(";
    AppendEscapedJSONString(name, true, line);
    line += ",";
    AppendEscapedJSONString(PercentEscapeForPath(link), true, line);
    line += is_directory ? ",1," : ",0,";
    // A negative size means that none is shown, whereas 0 is formatted like any other. A null time
    // likewise leaves its column empty.
    AppendEscapedJSONString(size < 0 ? u"" : FormatByteSize(size), true, line);
    line += ",";
    AppendEscapedJSONString(modified.IsNull() ? "" : FormatShortDateAndTime(modified), true, line);
    return line + ");</script>\n";
}

}  // namespace net
