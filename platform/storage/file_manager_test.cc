#include "platform/storage/file_manager.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <cerrno>
#include <filesystem>

#include "platform/dispatch/testing/world.h"
#include "platform/storage/file_handle.h"
#include "platform/storage/output_stream.h"
#include "platform/storage/testing/folder.h"
#include "platform/storage/testing/limits.h"
#include "platform/system/notification_center.h"
#include "platform/text/foreign_text.h"

namespace dulm {
namespace {

class FileManager : public testing::Test {
protected:
    SimulatedWorld world;
    NSFileManager& files = NSFileManager::defaultManager();
    std::string at(const std::string& name) { return files.libraryFolder() + "/" + name; }
    void put(const std::string& path, const std::string& text) {
        auto written = files.write(Data(text), path);
        ASSERT_TRUE(written) << written.error().description();
    }
    std::string get(const std::string& path) {
        auto data = files.read(path);
        return data ? data->string() : "error " + std::to_string(data.error().code());
    }
};

TEST_F(FileManager, FoldersLieBelowHomeAndComeBackWhenRemoved) {
    EXPECT_EQ(files.cachesFolder(), files.homeFolder() + "/Library/Caches");
    EXPECT_TRUE(files.isFolder(files.applicationSupportFolder()));
    EXPECT_TRUE(files.remove(files.libraryFolder()));
    EXPECT_TRUE(files.isFolder(files.cachesFolder()));
}

TEST(FileManagerHome, VanishesWithAProcessInATestUnlessItWasSet) {
    TemporaryFolder kept;
    std::string thrown;
    {
        RealWorld world;
        thrown = NSFileManager::defaultManager().documentsFolder();
        EXPECT_TRUE(NSFileManager::defaultManager().isFolder(thrown));
        NSFileManager::defaultManager().setHomeFolder(kept.path + "/./home/");
        EXPECT_EQ(NSFileManager::defaultManager().documentsFolder(), kept.path + "/home/Documents");
    }
    EXPECT_FALSE(std::filesystem::exists(thrown));
    EXPECT_TRUE(std::filesystem::exists(kept.path + "/home/Documents"));
}

TEST(FileManagerHome, TheNextLaunchRemovesWhatAKillLeftHalfWrittenButNotWhatIsBeingWritten) {
    SimulatedWorld world;
    auto& files = NSFileManager::defaultManager();
    const std::string temporary = files.temporaryFolder();
    for (const char* name : {"/.unfinished-killed", "/download"}) ASSERT_TRUE(files.write(Data("where the user was"), temporary + name));
    files.setWriteFault([&](auto&) {
        for (auto& entry : std::filesystem::directory_iterator(temporary)) std::filesystem::resize_file(entry, 1);  // a first byte is out
        make<NSFileManager>()->setHomeFolder(files.homeFolder());
        return 0;
    });
    EXPECT_TRUE(files.write(Data("new"), files.libraryFolder() + "/a"));
    EXPECT_EQ(*files.list(temporary), std::vector<std::string>{"download"});
}

TEST_F(FileManager, AFullDiskFailsTheWriteAndKeepsTheOldFile) {
    put(at("a"), "old");
    files.setWriteFault([](const std::string& path) { return path.ends_with("/a") ? ENOSPC : 0; });
    auto written = files.write(Data("new"), at("a"));
    EXPECT_EQ(written.error().code(), NSFileManager::WriteOutOfSpace);
    {
        const LimitedFileSize full(2);  // this one takes the first bytes
        EXPECT_FALSE(files.write(Data("new"), at("a")));
    }
    EXPECT_EQ(get(at("a")), "old");
    EXPECT_TRUE(files.list(files.temporaryFolder())->empty());  // nothing half-written stays
    put(at("b"), "other files go on");
    files.setWriteFault(nullptr);
    put(at("a"), "new");
    EXPECT_EQ(get(at("a")), "new");
    EXPECT_EQ(*files.list(files.libraryFolder()), (std::vector<std::string>{"a", "b"}));
}

TEST_F(FileManager, ErrorsNameTheirKind) {
    put(at("file"), "");
    put(at("other"), "kept");
    EXPECT_EQ(get(at("none")), "error 260");
    EXPECT_EQ(files.write(Data("x"), at("none/file")).error().code(), NSFileManager::NoSuchFile);
    EXPECT_EQ(files.move(at("file"), at("other")).error().code(), NSFileManager::WriteFileExists);
    EXPECT_EQ(get(at("other")), "kept");
    EXPECT_EQ(files.move(at("none"), at("new")).error().code(), NSFileManager::NoSuchFile);
    EXPECT_EQ(files.makeFolder(at("file")).error().code(), NSFileManager::WriteFileExists);
    EXPECT_FALSE(files.makeFolder(at("file/below")));
    EXPECT_EQ(files.remove(at("none")).error().code(), NSFileManager::NoSuchFile);
    EXPECT_FALSE(files.list(at("none")));
    EXPECT_TRUE(files.move(at("file"), at("moved")));
    EXPECT_FALSE(files.exists(at("file")));
    const NoDescriptors nothingOpens;
    EXPECT_TRUE(files.remove(at("moved")));
}

TEST_F(FileManager, WalkVisitsHiddenEntriesSkipsOnRequestAndGoesOnAfterErrors) {
    for (const char* folder : {"a.bundle/inner", "b/closed", "c"}) ASSERT_TRUE(files.makeFolder(at(folder)));
    for (const char* file : {"a.bundle/inner/x", "b/.hidden", "c/z"}) put(at(file), "");
    ASSERT_EQ(symlink("..", at("c/up").c_str()), 0);
    std::vector<std::string> seen, errors;
    auto visit = [&](const std::string& path, const FileAttributes& found) {
        seen.push_back(path.substr(at("").size()));
        const bool gone = path.ends_with("closed") && files.remove(path);  // before the walk enters it
        EXPECT_EQ(gone, path.ends_with("closed"));
        EXPECT_EQ(found.kind == FileAttributes::Link, path.ends_with("up"));
        return path.ends_with(".bundle") ? NSFileManager::Next::Skip : NSFileManager::Next::Enter;
    };
    files.walk(files.libraryFolder(), visit, [&](const std::string& path, const NSError&) {
        errors.push_back(path.substr(at("").size()));
        return true;
    });
    EXPECT_EQ(seen, (std::vector<std::string>{"a.bundle", "b", "b/.hidden", "b/closed", "c", "c/up", "c/z"}));
    EXPECT_EQ(errors, (std::vector<std::string>{"b/closed"}));
}

TEST_F(FileManager, ProtectionStaysWithTheFile) {
    put(at("a"), "12345");
    EXPECT_EQ(files.attributes(at("a"))->protection, "");
    EXPECT_TRUE(files.setProtection(at("a"), NSFileProtectionNone));
    EXPECT_FALSE(files.setProtection(at("none"), NSFileProtectionNone));
    EXPECT_TRUE(files.move(at("a"), at("b")));
    EXPECT_EQ(files.attributes(at("b"))->protection, NSFileProtectionNone);
    EXPECT_EQ(files.attributes(at("b"))->size, 5u);
    EXPECT_NEAR(files.attributes(at("b"))->modified.sinceNow(), 0, 0.001);  // by the world's clock
}

TEST_F(FileManager, ADamagedFileIsSetAside) {
    world.expectComplaint("is damaged");
    int code = 1;
    const auto refuse = [&](const Data&) -> Result<Value> { return NSError("test", code); };
    for (const char* text : {"first", "second"}) {
        put(at("settings"), text);
        EXPECT_TRUE(files.readOrSetAside(at("settings"), refuse)->isNull());
    }
    EXPECT_TRUE(files.readOrSetAside(at("settings"), refuse)->isNull()) << "there is none, which is no damage";
    put(at("settings"), "locked");
    code = NSFileManager::ReadNoPermission;
    EXPECT_FALSE(files.readOrSetAside(at("settings"), refuse));
    EXPECT_EQ(get(at("settings")), "locked");
    EXPECT_EQ(get(at("settings.damaged-1")), "first");
    EXPECT_EQ(get(at("settings.damaged-2")), "second");
    EXPECT_EQ(world.complaints().size(), 2u);
}

TEST_F(FileManager, HandleReadsAndWritesWhereItStands) {
    EXPECT_FALSE(NSFileHandle::open(at("log"), NSFileHandle::Open::Updating));
    auto log = *NSFileHandle::open(at("log"), NSFileHandle::Open::UpdatingOrNew);
    const std::string much(200'000, 'x');
    EXPECT_TRUE(log->write(much + "0123456789"));
    EXPECT_EQ(*log->offset(), 200'010u);
    EXPECT_EQ(log->read()->size(), 0u);
    EXPECT_TRUE(log->seek(0));
    EXPECT_EQ(log->read(5)->string(), "xxxxx");
    EXPECT_EQ(log->read()->size(), 200'005u);
    EXPECT_TRUE(log->truncate(3));
    EXPECT_TRUE(log->write("y"));
    EXPECT_EQ(*log->seekToEnd(), 4u);
    EXPECT_EQ(get(at("log")), "xxxy");
    files.setWriteFault([](const std::string&) { return ENOSPC; });
    EXPECT_EQ(log->write("z").error().code(), NSFileManager::WriteOutOfSpace);
    log->close();
    EXPECT_FALSE(log->read());
    EXPECT_FALSE(log->seek(0));
}

TEST_F(FileManager, NoSingleFileHidesTheOthersOfItsKind) {
    ASSERT_TRUE(files.makeFolder(at("kept/folder.ics")));
    put(at("kept/b.ics"), "b");
    std::filesystem::create_symlink("nowhere", at("kept/link.ics"));
    std::filesystem::create_symlink("loop.ics", at("kept/loop.ics"));
    ASSERT_EQ(::mkfifo(at("kept/endless.ics").c_str(), 0600), 0);
    put(at("kept/claims.ics"), "");
    std::filesystem::resize_file(at("kept/claims.ics"), uint64_t(100) << 30);
    std::string found;
    NSNotificationCenter::defaultCenter().addObserver(&files, UsersFileWasReadNotification, nullptr, [&](const NSNotification& read) {
        const Value file(read.userInfo);
        found += lastPathComponent(file["path"].string()) + (file["fault"].string().empty() ? "" : " isn't read") + "; ";
    });
    const auto readAll = [&] {
        found.clear();
        return readFilesOfKind(at("kept"), "ics", 1 << 20, [&](auto&, ForeignLines& lines) {
            lines.append(found);
            found += "=";
            return "";
        });
    };
    EXPECT_TRUE(readAll());
    EXPECT_EQ(found, "b=b.ics; claims.ics isn't read; ");

    put(at("kept/a.ics"), "a");
    const std::pair<int, bool> errors[] = {{EACCES, true},  {EPERM, true},   {ENOENT, true}, {EMFILE, false},
                                           {ENFILE, false}, {ENOMEM, false}, {EIO, false},   {ETIMEDOUT, false}};
    for (const auto& [error, isOfThisFileAlone] : errors) {
        files.setReadFault([error = error](const std::string& path) { return path.ends_with("a.ics") ? error : 0; });
        EXPECT_EQ(bool(readAll()), isOfThisFileAlone) << error;
        EXPECT_EQ(found, isOfThisFileAlone ? "a.ics isn't read; b=b.ics; claims.ics isn't read; " : "") << error;
    }
}

TEST_F(FileManager, StreamsCountWhatTheyTake) {
    put(at("out"), "older and longer");
    for (bool append : {false, true}) {
        auto stream = NSOutputStream::toFile(at("out"), append);
        EXPECT_EQ(stream->write("abc", 3), -1);  // not open yet
        stream->open();
        EXPECT_EQ(stream->write("abc", 3), 3);
        files.setWriteFault([](const std::string&) { return ENOSPC; });
        EXPECT_EQ(stream->write("d", 1), -1);
        EXPECT_EQ(stream->streamError().code(), NSFileManager::WriteOutOfSpace);
        files.setWriteFault(nullptr);
        EXPECT_EQ(stream->write("e", 1), -1);  // after a gap nothing may follow
        stream->close();
    }
    EXPECT_EQ(get(at("out")), "abcabc");
    auto memory = NSOutputStream::toMemory();
    memory->open();
    EXPECT_EQ(memory->write("ab", 2) + memory->write("c", 1), 3);
    EXPECT_EQ(memory->data(), Data("abc"));
}

}  // namespace
}  // namespace dulm
