// Whatever the store's index says: it is answered once and in order, everything about its packages can be read, no name leads out of
// its folder, and no package is fetched but over https.
#include "platform/dispatch/testing/world.h"
#include "platform/url/testing/scripted_server.h"
#include "watch_faces/model/store.h"

#include "foundation/config/file_paths.h"
#include "foundation/config/preference_keys.h"
#include "foundation/logging/testing/recorded_log.h"
#include "platform/base/text.h"
#include "platform/storage/user_defaults.h"

using namespace dulm;

namespace {

/// Turns the input into choices, so that most indexes are nearly right.
struct IndexWriter {
    // The bytes not yet spent. A choice takes one off the front, so the same input gives the same
    // index.
    std::string_view rest;

    // Takes the next byte modulo count: 13 with a count of 4 gives 1. Once the input is spent the
    // answer is 0, so a short input still makes a whole index. The count must not be 0.
    size_t below(size_t count) { return rest.empty() ? 0 : uint8_t(std::exchange(rest, rest.substr(1)).front()) % count; }
    const char* oneOf(std::initializer_list<const char*> all) { return all.begin()[below(all.size())]; }
    // Joins one to four pieces without a separator, so "p", "/../" and "p" make p/../p. No piece
    // holds a bare quote or an unfinished escape, and thus the result stays one valid JSON string.
    std::string text() {
        std::string text;
        for (size_t pieces = below(4) + 1; pieces > 0; --pieces)
            text += oneOf({"p",
                           "q.r",
                           "/",
                           "..",
                           "/../",
                           "https://h.test",
                           "http://h.test",
                           "file://",
                           "/dulm_ios/",
                           "%",
                           "?",
                           "#",
                           ":",
                           "\\u0000",
                           "é",
                           " ",
                           "",
                           "nan",
                           "-1e999",
                           "brisken.permission.WAKE_LOCK"});
        return '"' + text + '"';
    }
    // Forms 0 to 2 are a text, 3 is a literal and 4 an array of two further values. From depth 2
    // on form 4 can't be drawn, which ends the recursion.
    std::string value(int depth = 0) {
        const size_t form = below(depth < 2 ? 5 : 4);
        if (form == 4) return "[" + value(depth + 1) + "," + value(depth + 1) + "]";
        return form < 3 ? text() : oneOf({"null", "true", "{}", "[]", "-1", "1e308", "18446744073709551615", "0.5"});
    }
    std::string manifest() {
        // The names p0 to p3 are few enough for two members of an index to share one.
        std::string json = R"({"icon":"i.png","package":)" + (below(2) ? format(R"("p%zu")", below(4)) : value());
        for (size_t keys = below(8); keys > 0; --keys) {
            json += format(R"(,"%@":)", oneOf({"bin", "bin", "icon", "banner", "gallery", "permissions", "updated", "size", "version_code",
                                               "label", "developer_url"}));
            json += value();
        }
        return json + "}";
    }
    std::string index() {
        // One byte value in eight hands over the remaining input as it is, so that broken JSON is
        // tried too.
        if (below(8) == 7) return std::string(rest);
        std::vector<std::string> members(below(5) + 1);
        for (std::string& member : members) member = below(8) == 7 ? value() : manifest();
        return "[" + join(members, ",") + "]";
    }
};

void use(const BXRWatchFaceStore::Packages& packages) {
    // Read backwards the dates must not fall, which is newest first. 2000, 1000, 1000 passes, as
    // equal dates may stand in either order.
    if (!std::is_sorted(packages.rbegin(), packages.rend(), [](auto& a, auto& b) { return a->lastUpdated() < b->lastUpdated(); }))
        fail("the packages aren't in order");
    for (const auto& package : packages) {
        if (!pathOfEntry("folder", "_" + package->packageName())) fail("a name that leads elsewhere: " + package->packageName());
        if (!package->getPermissionsRequiringUserConfirmation().empty()) fail("a package with an unknown permission is shown");
        package->title();
        package->fileSize();
        package->developerWebsite();
        package->galleryURLs();
        if (package->bannerURL().isFileURL() || package->previewImageURL().isFileURL()) fail("a picture from the phone's own files");
    }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    IndexWriter writer{{reinterpret_cast<const char*>(bytes), size}};
    const bool isDevelopersStore = writer.below(2);
    // The index and the picture are made before the world, as the server's answer refers to them
    // while the world runs.
    const std::string index = writer.index();
    const std::string picture = UIImage(std::make_shared<Bitmap>(1, 1)).pngRepresentation()->string();

    SimulatedWorld world;
    RecordedLog::install();
    NSUserDefaults::standardUserDefaults().setObject(isDevelopersStore, kJEUPrefDebugUseDevWatchfaceStore);
    auto& network = ScriptedServer::install();
    network.on("http", [&](const ServerRequest& asked) { return ServerAnswer{.body = asked.target.ends_with(".json") ? index : picture}; });

    int answers = 0;
    BXRWatchFaceStore::Packages packages;
    // Counting the answers also catches a second one. An error leaves the list empty, and then the
    // checks below have nothing to look at.
    BXRWatchFaceStore::sharedInstance().fetchHostedWatchFaceMetaDataWithCompletionHandler([&](const auto& answer) {
        ++answers;
        packages = answer.valueOr({});
    });
    world.run(1h);
    if (answers != 1) fail("the store hasn't answered exactly once");
    use(packages);

    // Only the requests that sending causes are held to https, not those heard up to here.
    const size_t before = network.heard().size();
    for (const auto& package : packages) package->sendToWatch();
    world.run(1h);
    const auto heard = network.heard();
    for (size_t i = before; i < heard.size(); ++i)
        if (!heard[i].url.starts_with("https:")) fail("a package was fetched in the open: " + heard[i].url);
    // Whether or not a package could be used, its status may no longer say downloading after an
    // hour.
    for (const auto& package : packages)
        if (package->getInstallationStatus() == BXRWatchFaceInstallationStatusDownloading) fail("a download never ends");
    return 0;
}
