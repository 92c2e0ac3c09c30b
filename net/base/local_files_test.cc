#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "net/base/directory_lister.h"
#include "net/base/file_stream.h"
#include "net/base/mime_types.h"
#include "net/runtime/testing/sample_files.h"
#include "net/runtime/threading/thread.h"
#include "net/url/file_url.h"
#include "platform/dispatch/testing/world.h"

namespace net {
namespace {

using namespace std::chrono_literals;

struct FileWorld : SampleFiles {
    explicit FileWorld(int seed = 1) : world(seed) {
        loop.Attach();
        file_thread.Start();
        stream.emplace(file_thread.task_runner());
    }
    auto Callback() {
        return [this](int64_t late) { result = late; };
    }
    int64_t Await(int at_once) {
        result = at_once;
        world.run(1s);
        return result;
    }

    dulm::SimulatedWorld world;
    MessageLoop loop;
    Thread file_thread{"File"};
    std::optional<FileStream> stream;
    int64_t result = 0;
};

TEST(FileStream, AnswersEachOperationLater) {
    FileWorld w;
    FileStream& stream = *w.stream;
    const auto buffer = std::make_shared<IOBuffer>(10);
    EXPECT_EQ(w.Await(stream.Read(buffer, 10, w.Callback())), ERR_UNEXPECTED);
    EXPECT_EQ(w.Await(stream.Open(w.Path("f"), FileFlagOpen, w.Callback())), ERR_FILE_NOT_FOUND);
    EXPECT_EQ(w.Await(stream.Open(w.Path("../f"), FileFlagOpen, w.Callback())), ERR_ACCESS_DENIED);
    EXPECT_EQ(w.Await(stream.Open(w.Path("f"), FileFlagCreate | FileFlagRead | FileFlagWrite, w.Callback())), OK);
    EXPECT_EQ(w.Await(stream.Open(w.Path("f"), FileFlagOpen, w.Callback())), ERR_UNEXPECTED);
    EXPECT_EQ(w.Await(stream.Write(std::make_shared<StringIOBuffer>("hello"), 5, w.Callback())), 5);
    EXPECT_EQ(w.Await(stream.Flush(w.Callback())), OK);
    EXPECT_EQ(w.Await(stream.Seek(-1, w.Callback())), ERR_INVALID_ARGUMENT);
    EXPECT_EQ(w.Await(stream.Seek(int64_t(1) << 33, w.Callback())), int64_t(1) << 33);
    EXPECT_EQ(w.Await(stream.Read(buffer, 10, w.Callback())), 0);
    EXPECT_EQ(w.Await(stream.Seek(1, w.Callback())), 1);
    ASSERT_EQ(w.Await(stream.Read(buffer, 10, w.Callback())), 4);
    EXPECT_EQ(std::string(buffer->data(), 4), "ello");
    EXPECT_EQ(w.Await(stream.Close(w.Callback())), OK);
    EXPECT_FALSE(stream.IsOpen());
    w.file_thread.Stop();
    EXPECT_EQ(stream.Open(w.Path("f"), FileFlagOpen, w.Callback()), ERR_UNEXPECTED);
}

TEST(FileStream, MayBeDestroyedWhileItWorks) {
    for (int seed = 0; seed < dulm::seeds(30); ++seed) {
        FileWorld w(seed);
        w.Await(w.stream->Open(w.Path("f"), FileFlagCreate | FileFlagWrite, w.Callback()));
        const int at_once = w.stream->Write(std::make_shared<StringIOBuffer>("late"), 4, w.Callback());
        w.stream.reset();
        ASSERT_EQ(w.Await(at_once), ERR_IO_PENDING);
        ASSERT_EQ(w.Read("f"), "late");
    }
}

struct Listing : DirectoryListerDelegate {
    std::optional<DirectoryLister> lister;
    std::string log, destroys_at;
    void OnEntry(const DirectoryListerData& entry) override {
        log += entry.info.name.value() + " ";
        if (entry.info.name.value() == destroys_at) lister.reset();
    }
    void OnListingDone(int result) override { log += NetErrorShortName(result); }
};

TEST(DirectoryLister, TellsFoldersFirstUntilItIsDestroyed) {
    FileWorld w;
    for (const char* name : {"d/b", "d/Z/inner", "d/C", "d/a", "d/ä"}) w.Write(name);
    const std::tuple<const char*, DirectoryLister::Type, const char*, const char*> cases[] = {
        {"d", DirectoryLister::kAlphaDirsFirst, "", ".. Z a ä b C OK"},
        {"d", DirectoryLister::kAlphaDirsFirst, "a", ".. Z a "},
        {"d", DirectoryLister::kAlphaDirsFirst, "C", ".. Z a ä b C "},
        {"d", DirectoryLister::kAlphaDirsFirst, "once", ""},
        {"d", DirectoryLister::kNoSortRecursive, "", "C Z a b ä inner OK"},
        {"missing", DirectoryLister::kAlphaDirsFirst, "", "ERR_FILE_NOT_FOUND"},
    };
    for (const auto& [folder, type, destroys_at, log] : cases) {
        Listing listing;
        listing.destroys_at = destroys_at;
        ASSERT_TRUE(listing.lister.emplace(w.Path(folder), &listing, type).Start());
        if (listing.destroys_at == "once") listing.lister.reset();
        w.world.run(1s);
        EXPECT_EQ(listing.log, log);
    }
}

TEST(DirectoryListingEntryLine, LetsNoNameOutOfItsQuotes) {
    dulm::SimulatedWorld world;
    EXPECT_EQ(MakeDirectoryListingHeader("/a</script>", "<html>"), "<html><script>start(\"/a\\u003C/script>\");</script>\n");
    EXPECT_EQ(DirectoryListingEntryLine(u"a b", "", true, -1, {}), "<script>addRow(\"a b\",\"a%20b\",1,\"\",\"\");</script>\n");
    EXPECT_THAT(DirectoryListingEntryLine(u"\"</script>", "#?", false, 1536, Time::FromUnixSeconds(1434369600)),
                testing::StartsWith(R"(<script>addRow("\"\u003C/script>","%23%3F",0,"1.5 kB","6/1)"));
}

TEST(LocalFiles, HaveAPathAndAType) {
    const std::tuple<const char*, const char*, const char*> cases[] = {
        {"file:///a//b%20c.JPG", "/a/b c.JPG", "image/jpeg"},
        {"file:///x.webm?q", "/x.webm", "video/webm"},
        {"file:///x.png", "/x.png", "image/png"},
        {"file:///x.tif", "/x.tif", "image/tiff"},
        {"file:///html", "/html", "unknown"},
        {"file:///x.exe%00.txt", "", "unknown"},
        {"no URL", "", "unknown"},
    };
    for (const auto& [url, expected_path, expected_type] : cases) {
        FilePath path("before");
        std::string type = "unknown";
        EXPECT_EQ(FileURLToFilePath(QURL::FromText(url), path), *expected_path != 0);
        MimeTypeFromFile(path, type);
        EXPECT_EQ(path.value(), expected_path);
        EXPECT_EQ(type, expected_type);
    }

    std::string top, sub;
    EXPECT_TRUE(ParseMimeTypeWithoutParameter(" text / html ", &top, &sub));
    EXPECT_EQ(top + "|" + sub, "text|html");
    for (const char* text : {"text/html/x", "text", "text/", "te xt/html", "text/html;a", "tëxt/html"})
        EXPECT_FALSE(ParseMimeTypeWithoutParameter(text, nullptr, nullptr)) << text;
}

}  // namespace
}  // namespace net
