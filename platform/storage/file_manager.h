#pragma once
#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "platform/base/data.h"
#include "platform/base/date.h"
#include "platform/base/object.h"
#include "platform/base/result.h"
#include "platform/dispatch/process.h"

namespace dulm {

class ForeignLines;

// Classes of protection. The files are as safe as the disk below them: the attribute is kept for those who ask for it.
inline constexpr const char* NSFileProtectionNone = "NSFileProtectionNone";
inline constexpr const char* NSFileProtectionComplete = "NSFileProtectionComplete";
inline constexpr const char* NSFileProtectionCompleteUnlessOpen = "NSFileProtectionCompleteUnlessOpen";
inline constexpr const char* NSFileProtectionCompleteUntilFirstUserAuthentication = "NSFileProtectionCompleteUntilFirstUserAuthentication";

struct FileAttributes {
    enum Kind { File, Folder, Link, Other };
    Kind kind;
    uint64_t size;
    Date modified;
    std::string protection;  // empty until somebody sets it
};

/// The files of the running process: its folders, all of them below one home folder, and what can be done with a file as
/// a whole. (For a part of a file see NSFileHandle.) What fails says so with an error of NSCocoaErrorDomain that holds
/// the system's own reason. May be used on any thread. A process that was killed changes no file any more.
class NSFileManager : public NSObject {
public:
    enum ErrorCode {
        NoSuchFile = 4,
        ReadUnknown = 256,
        ReadNoPermission = 257,
        ReadCorrupt = 259,
        ReadNoSuchFile = 260,
        ReadTooLarge = 263,
        WriteUnknown = 512,
        WriteNoPermission = 513,
        WriteFileExists = 516,
        WriteOutOfSpace = 640,
    };

    static NSFileManager& defaultManager() { return shared<NSFileManager>(); }
    NSFileManager();
    ~NSFileManager() override;

    /// To be set before anything asks for a folder. Without it, home is a folder of this application's own among the
    /// user's data, as $XDG_DATA_HOME and $HOME say.
    void setHomeFolder(const std::string& path);
    /// For tests: without a home folder set, the process gets an empty one that vanishes with it. In the simulation it is
    /// always so.
    void useThrowawayHome();
    std::string homeFolder();
    // Made when they are missing. Atomic writes need the temporary folder on the same disk as the others.
    std::string documentsFolder() { return folder("Documents"); }
    std::string libraryFolder() { return folder("Library"); }
    std::string cachesFolder() { return folder("Library/Caches"); }
    std::string applicationSupportFolder() { return folder("Library/Application Support"); }
    std::string temporaryFolder() { return folder("tmp"); }

    bool exists(const std::string& path);
    bool isFolder(const std::string& path);
    /// With all folders above it; one that exists already is fine.
    Result<> makeFolder(const std::string& path);
    Result<Data> read(const std::string& path);
    /// A reader sees the old file or the new one, never a part of it, and a write that fails keeps the old one. Once it
    /// returns, the new one survives a power cut too, unless `flush` is false.
    Result<> write(const Data& data, const std::string& path, bool flush = true);
    Result<> move(const std::string& from, const std::string& to);  // fails when the target exists
    Result<> remove(const std::string& path);                       // a folder with everything in it
    /// The names in a folder, hidden ones too, sorted.
    Result<std::vector<std::string>> list(const std::string& folder);

    enum class Next { Enter, Skip, Stop };  // Skip: not into this folder
    using Visitor = std::function<Next(const std::string& path, const FileAttributes& attributes)>;
    using ErrorHandler = std::function<bool(const std::string& path, const NSError& error)>;  // false stops the walk
    /// Visits everything below the folder, each folder before its content. Links are visited, not followed.
    void walk(const std::string& folder, const Visitor& visitor, const ErrorHandler& onError);

    Result<FileAttributes> attributes(const std::string& path);
    Result<> setProtection(const std::string& path, const std::string& protection);
    Result<> excludeFromBackup(const std::string& path);  // nothing to do on a disk that keeps no attributes

    using Decode = std::function<Result<Value>(const Data&)>;
    /// What this application wrote there earlier; null when there is none. One that `decode` refuses is damaged: it is moved aside, so that
    /// the next write can't destroy what may still be saved from it, logged, and as good as none. An error: there is one, but it can't be
    /// read now (`decode` says so with ReadNoPermission). It stays, and must not be written over. For more than this see KeptFile.
    Result<Value> readOrSetAside(const std::string& path, const Decode& decode);
    /// Files whose names differ only by such endings belong to it, and go with it. An error: it's still in its place.
    Result<> setAside(const std::string& path, const NSError& reason, const std::vector<std::string>& endings = {});

    /// For tests: asked before every write of bytes, also through file handles and streams. What it answers, if not 0, is
    /// the system's error number (such as ENOSPC) with which the write fails.
    void setWriteFault(std::function<int(const std::string& path)> fault);
    void setReadFault(std::function<int(const std::string& path)> fault);  // the same before a file is opened to read it

private:
    friend class NSFileHandle;
    std::string folder(const char* name);
    int refusalToRead(const std::string& path);                                     // an error number, 0 when nothing speaks against it
    int writeAll(int descriptor, std::string_view bytes, const std::string& path);  // the same, 0 when all is written

    const bool simulated_;
    std::mutex mutex_;  // guards what follows
    std::string home_;
    bool throwaway_;                               // what to choose when home is asked for and not set
    std::map<uint64_t, std::string> protections_;  // by file number, where the disk keeps no attributes
    std::string throwawayFolder_;                  // to be removed in the end
    std::function<int(const std::string&)> writeFault_, readFault_;
};

/// The error of a failed system call on a file.
NSError fileError(int errorNumber, const std::string& path, bool writing);

std::string makeTemporaryFolder();
/// Gives the files of a folder that have that extension, one after the other by name; none where there is no such folder. `faultOf` reads
/// one, and says why not all of it means something. One that is locked, has just gone or is larger than `largest` is left out, and the
/// others still come. What any file may meet for a moment, such as a busy disk, ends it instead: what a file held before isn't gone.
Result<> readFilesOfKind(const std::string& folder, std::string_view extension, int64_t largest,
                         const std::function<std::string(const std::string& name, ForeignLines& lines)>& faultOf);
/// Posted for each of them, on the reading thread, with its "path" and its "fault": why it wasn't read, or not all of it; empty when it
/// was.
inline constexpr const char* UsersFileWasReadNotification = "UsersFileWasReadNotification";
std::string pathAppending(const std::string& folder, const std::string& name);  // one "/" between them
std::string parentOfPath(std::string_view path);                                // "/a" of "/a/b.txt"; "." where there is no folder
std::string lastPathComponent(std::string_view path);                           // "b.txt"
std::string pathExtension(std::string_view path);                               // "txt"; empty where there is none

}  // namespace dulm
