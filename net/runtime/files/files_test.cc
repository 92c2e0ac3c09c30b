/*
 * Checks how paths are split and joined, and how files and folders are opened, read, mapped,
 * copied, moved and deleted. The path tests need no disk. The others run in the Files fixture:
 * they write small samples, call one operation and compare its result and error with what Tree and
 * Read then find. Steps within a test build on what earlier ones left, so their order matters.
 */
#include <gtest/gtest.h>

#include <climits>

#include <unistd.h>

#include "net/runtime/files/directory_enumerator.h"
#include "net/runtime/testing/recorded_samples.h"
#include "net/runtime/testing/sample_files.h"
#include "platform/dispatch/testing/world.h"

namespace net {
namespace {

using Names = std::vector<std::string>;

TEST(FilePath, IsTakenApart) {
    struct Case {
        std::string path, folder, name, extension;
        Names components;
    };
    // Exactly two slashes in front are kept as a root of their own, while three shrink to one. An
    // extension can have two parts: a.tar.BZ2 gives .tar.BZ2, but a.longname.gz only .gz.
    const Case cases[] = {
        {"", ".", "", "", {}},
        {"a", ".", "a", "", {"a"}},
        {"./a", ".", "a", "", {"a"}},
        {"/", "/", "/", "", {"/"}},
        {"///", "/", "/", "", {"/"}},
        {"//a", "//", "a", "", {"//", "a"}},
        {"a//b/", "a", "b", "", {"a", "b"}},
        {"/x.y/a.b.c", "/x.y", "a.b.c", ".c", {"/", "x.y", "a.b.c"}},
        {"a.tar.BZ2", ".", "a.tar.BZ2", ".tar.BZ2", {"a.tar.BZ2"}},
        {"a.longname.gz", ".", "a.longname.gz", ".gz", {"a.longname.gz"}},
        {"p.user.js", ".", "p.user.js", ".user.js", {"p.user.js"}},
        {"..", ".", "..", "", {".."}},
    };
    for (const Case& c : cases) {
        const FilePath path(c.path);
        EXPECT_EQ(path.GetDirName().value(), c.folder) << c.path;
        EXPECT_EQ(path.GetBaseName().value(), c.name) << c.path;
        EXPECT_EQ(path.GetPathExtension(), c.extension) << c.path;
        EXPECT_EQ(path.GetPathComponents(), c.components) << c.path;
    }
    for (const char* path : {"..", "a/../b", "a/ ../b"}) EXPECT_TRUE(FilePath(path).ReferencesParentDirectory()) << path;
    EXPECT_FALSE(FilePath("a/..b/./c").ReferencesParentDirectory());
}

TEST(FilePath, IsPutTogether) {
    // The explicit length of 3 carries a zero byte into the call, where a plain literal would end
    // before it. What follows the zero is dropped.
    const Names cases[] = {{".", "x", "x"}, {"/", "x", "/x"}, {"a//", "", "a"}, {"", "/", "/"}, {"a/", std::string("b\0c", 3), "a/b"}};
    for (const Names& c : cases) EXPECT_EQ(FilePath(c[0]).AppendPathComponent(c[1]).value(), c[2]);
    FilePath target("t");
    // /ab/c begins with the characters of /a but isn't below it, and no path is its own child. The
    // failed calls must leave target at t, or t/b/c couldn't come out below.
    for (const char* no_child : {"/a", "/ab/c", "a/b"}) EXPECT_FALSE(FilePath("/a").AppendRelativePath(FilePath(no_child), &target));
    EXPECT_TRUE(FilePath("/a/").AppendRelativePath(FilePath("/a/b/c"), &target));
    EXPECT_EQ(target.value(), "t/b/c");
}

struct Files : testing::Test, SampleFiles {
    dulm::SimulatedWorld world;

    // Files and links at any depth, with the folder's own path cut off: g in ab/a/sub reads
    // /a/sub/g. Folders aren't listed, so an empty one has to be checked for separately.
    Names Tree(std::string_view name) const {
        Names found;
        DirectoryEnumerator entries(Path(name), true, DirectoryEnumerator::kFiles | DirectoryEnumerator::kShowSymbolicLinks);
        for (FilePath path = entries.Next(); !path.empty(); path = entries.Next())
            found.push_back(path.value().substr(Path(name).value().size()));
        return found;
    }
};

TEST_F(Files, OpenAsTheirFlagsSay) {
    struct Case {
        uint32_t flags;
        bool exists;
        FileError error;
        bool created;
        int64_t length;
    };
    // Fields left out are false and 0. Where the file exists, it holds the 3 bytes of "old", so a
    // length of 3 means that opening kept them.
    const Case cases[] = {
        {0, true, FileErrorFailed},
        {FileFlagOpen, false, FileErrorNotFound},
        {FileFlagOpen, true, FileOk, false, 3},
        {FileFlagCreate, true, FileErrorExists},
        {FileFlagCreate, false, FileOk, true},
        {FileFlagOpenAlways, false, FileOk, true},
        {FileFlagOpenAlways, true, FileOk, false, 3},
        {FileFlagCreateAlways, true, FileOk, true},
        {FileFlagOpenTruncated, true, FileOk},
        {FileFlagOpenTruncated, false, FileErrorNotFound},
        {FileFlagOpen | FileFlagDeleteOnClose, true, FileOk, false, 3},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.flags);
        Write("f", "old");
        if (!c.exists) DeleteCacheFile(Path("f"));
        const File file(Path("f"), c.flags | FileFlagWrite);
        EXPECT_EQ(file.error_details(), c.error);
        EXPECT_EQ(file.created(), c.created);
        EXPECT_EQ(file.GetLength(), c.length);
    }
    // The last row deletes on close, and its file was closed when the round ended. A row after it
    // would have written f again.
    EXPECT_FALSE(PathExists(Path("f")));
    Write("a/f");
    EXPECT_EQ(File(Path("a/../a/f"), FileFlagOpen).error_details(), FileErrorAccessDenied);
}

TEST_F(Files, AreReadAndWrittenInPlace) {
    StatisticsRecorder::Initialize();
    File file(Write("f", "0123456789"), FileFlagOpen | FileFlagRead | FileFlagWrite);
    char buffer[100];
    EXPECT_EQ(file.Read(6, buffer, 100), 4);
    EXPECT_EQ(file.Read(10, buffer, 100), 0);
    EXPECT_EQ(file.Read(0, buffer, -1), -1);
    EXPECT_EQ(file.Write(2, "ab", 2), 2);
    EXPECT_TRUE(file.SetLength(5) && file.Flush());
    // The offset 0 has no effect when appending. The steps turn 0123456789 into 01ab456789, then
    // 01ab4, then 01ab4!.
    EXPECT_EQ(File(Path("f"), FileFlagOpen | FileFlagAppend).Write(0, "!", 1), 1);
    EXPECT_EQ(File(Path("f"), FileFlagOpen | FileFlagRead).Write(0, "?", 1), -1);

    MappedFile mapped;
    EXPECT_FALSE(mapped.Initialize(File(Write("empty"), FileFlagOpen | FileFlagRead)));
    ASSERT_TRUE(mapped.Initialize(std::move(file)));
    EXPECT_EQ(mapped.Bytes(), "01ab4!");

    // A name of 300 characters is too long for the file system. That error has no FileError of its
    // own, so the caller gets FileErrorFailed and the histogram the system's number.
    EXPECT_EQ(File(Path(std::string(300, 'n')), FileFlagOpen).error_details(), FileErrorFailed);
    EXPECT_EQ(RecordedSamples("PlatformFile.UnknownErrors.Posix"), (CountsByBucket{{63, 1}}));  // as the phone numbers it
    EXPECT_EQ(RecordedSamples("PlatformFile.FlushTime").size(), 1u);
}

TEST_F(Files, AreReadUpToALimit) {
    std::string contents;
    EXPECT_FALSE(ReadFileToString(Write("f", std::string(70000, 'x')), &contents, 65536));
    EXPECT_EQ(contents.size(), 65536u);
    EXPECT_TRUE(ReadFileToString(Path("f"), nullptr, 70000));
    EXPECT_FALSE(ReadFileToString(Path(""), &contents));
}

TEST_F(Files, AreDeletedWithoutFollowingLinks) {
    Write("kept/f");
    Write("gone/a/b/f");
    for (const char* link : {"gone/a/link", "link"}) ASSERT_EQ(symlink(Path("kept").c_str(), Path(link).c_str()), 0);
    EXPECT_FALSE(DeleteFilePath(Path("gone"), false));
    for (const char* name : {"gone", "link/", "missing", "kept/f/below"}) EXPECT_TRUE(DeleteFilePath(Path(name), true)) << name;
    EXPECT_EQ(Tree(""), Names{"/kept/f"});
    EXPECT_FALSE(PathExists(Path("gone")));
}

TEST_F(Files, AreCopiedAndMovedInTrees) {
    Write("a/f", "1");
    Write("a/sub/g", "2");
    // Its name starts like that of a, but it lies beside it: the check for copies into the source
    // must compare whole names.
    ASSERT_TRUE(CreateDirectoryPath(Path("ab")));
    for (const char* inside : {"a", "a/sub", "a/new"}) EXPECT_FALSE(CopyDirectoryTree(Path("a"), Path(inside), true)) << inside;
    EXPECT_TRUE(CopyDirectoryTree(Path("a"), Path("ab"), true));
    EXPECT_EQ(Tree("ab"), (Names{"/a/f", "/a/sub/g"}));
    EXPECT_TRUE(CopyDirectoryTree(Path("a"), Path("flat"), false));
    EXPECT_EQ(Tree("flat"), Names{"/f"});

    EXPECT_FALSE(CopyDirectoryTree(Path("a"), Path(""), true));  // each file onto itself
    EXPECT_FALSE(MoveFilePath(Path("a/f"), Path("flat")));
    EXPECT_TRUE(MoveFilePath(Path("a"), Path("flat")));  // not empty, so it takes a copy
    EXPECT_EQ(Read("flat/a/f") + Read("flat/a/sub/g"), "12");
    EXPECT_FALSE(PathExists(Path("a")));

    FileError error = FileOk;
    EXPECT_FALSE(CreateDirectoryAndGetError(Path("flat/f/below"), &error));
    EXPECT_EQ(error, FileErrorExists);
}

TEST_F(Files, AreNotLostByAMoveToWhereTheyAre) {
    ASSERT_TRUE(CreateDirectoryPath(Path("a/empty")));
    ASSERT_EQ(symlink("anywhere", Path("a/link").c_str()), 0);
    // This would put a onto itself. It holds no regular file whose copying could fail, so the
    // folders alone must cause the refusal, before the source is deleted.
    EXPECT_FALSE(MoveFilePath(Path("a"), Path("")));
    EXPECT_EQ(Tree(""), Names{"/a/link"});
}

TEST_F(Files, AreNotCalledCopiedWhenSomeCouldNotBeReached) {
    // Each round adds 101 characters, so the path ends up between PATH_MAX - 200 and PATH_MAX -
    // 100, and f can still be written. Renaming a to 250 letters adds 249, which takes the path at
    // least 49 past PATH_MAX.
    std::string deep = "a";
    while (Path(deep).value().size() < PATH_MAX - 200) deep += "/" + std::string(100, 'd');
    Write(deep + "/f");
    const FilePath too_long = Path(std::string(250, 'a'));  // for what lies deepest in it
    ASSERT_TRUE(ReplaceFilePath(Path("a"), too_long, nullptr));
    EXPECT_FALSE(CopyDirectoryTree(too_long, Path("b"), true));
    ASSERT_TRUE(ReplaceFilePath(too_long, Path("a"), nullptr));
    EXPECT_TRUE(CopyDirectoryTree(Path("a"), Path("c"), true));
    EXPECT_TRUE(CopyDirectoryTree(Write("f"), Path("g"), true));  // a file is no folder that can't be read
}

TEST_F(Files, StayAsTheyAreOnceTheProcessIsKilled) {
    File file(Write("f", "saved"), FileFlagOpen | FileFlagWrite);
    // The file was opened before this, so the write below shows that an open descriptor is stopped
    // as well. Reading still works, which the last two checks need.
    world.phone.kill();
    file.Write(0, "lost", 4);
    Write("new");
    MoveFilePath(Path("f"), Path("g"));
    DeleteFilePath(Path("f"), true);
    EXPECT_EQ(Tree(""), Names{"/f"});
    EXPECT_EQ(Read("f"), "saved");
}

}  // namespace
}  // namespace net
