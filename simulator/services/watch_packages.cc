/*
 * Makes the files that watches fetch from the static host, each when it is first asked for. A
 * request under one of the two folders has the folder cut off, and the rest is compared with names
 * built from the tables of faces or from the services version. What is made goes into the
 * underlying static files, which give the answer, and its path is remembered so that it isn't made
 * again. A file that was put there beforehand is remembered in the same way, and so wins over the
 * made one.
 */
#include "simulator/services/watch_packages.h"

#include <lzma.h>

#include "foundation/config/hosts.h"
#include "platform/base/encoding.h"
#include "platform/base/format.h"
#include "platform/base/text.h"
#include "platform/storage/json.h"
#include "platform/system/security.h"
#include "simulator/services/face_pictures.h"

namespace dulm::services {

namespace {

constexpr const char *faceStore = "/dulm_ios/watchfaces/", *servicesFolder = "/dulm_ios/hvqcore/";
constexpr size_t programSize = 150'000;              // bytes: enough for a bar to move
constexpr int64_t newestUpdate = 1'432'000'000'000;  // milliseconds since 1970
// Nine days, or 777,600,000 milliseconds. It is a 64-bit number because its multiples outgrow 32
// bits: the sixth face lies 3,888,000,000 before the newest.
constexpr int64_t betweenUpdates = 9 * 86'400'000ll;

struct FaceOnOffer {
    const char *title, *inShort;
    FaceLook look;
};

/// Newest first.
constexpr FaceOnOffer facesOnOffer[] = {
    {"Dusk", "The last light over the hills", {FaceLook::Horizon, 0x2b2350, 0xffffff, 0xff8a5c}},
    {"Rings", "Two rings that fill with the day", {FaceLook::Rings, 0x101418, 0x4fc3f7, 0xffca55}},
    {"Orbit", "Hours and minutes go round the sun", {FaceLook::Orbit, 0x0e1b3d, 0xdfe8ff, 0xffb300}},
    {"Ember", "Warm digits for the dark", {FaceLook::Digits, 0x1d1210, 0xffd9c2, 0xff6d3a}},
    {"Meadow", "A dot for every hour that has passed", {FaceLook::Dots, 0xe9f3df, 0x2f4a2c, 0x69a84f}},
    {"Harbour", "White hands on deep water", {FaceLook::Hands, 0x0b4f63, 0xffffff, 0xffd166}},
};

/// A watch is made with these; the store only has their pictures.
constexpr std::pair<const char*, FaceLook> facesOfTheWatch[] = {
    {"Classic", {FaceLook::Hands, 0xf6f1e7, 0x22252a, 0xc8372d}},
    {"Digits", {FaceLook::Digits, 0x000000, 0xffffff, 0x6fe3c1}},
    {"Plain", {FaceLook::Dots, 0x30343a, 0xffffff, 0xb9c0ca}},
};

/// A line of JSON, and a program that is the same every time and can't be made smaller.
std::string packageFile(const Dictionary& description) {
    // The line ends with a newline, which parts it from the program that follows.
    std::string file = *jsonFromValue(description) + "\n";
    const size_t size = file.size() + programSize;
    // Each block is the hash of the one before, and the first is the hash of the description, so
    // equal descriptions give equal files. Whole blocks are added, so the file may end up to a
    // block beyond the size asked for.
    for (std::string block = sha512(file); file.size() < size; block = sha512(block)) file += block;
    return file;
}

std::string packedAsXz(const std::string& bytes) {
    // Room for the worst case, as bytes that don't compress come out slightly larger than they
    // went in.
    std::string packed(lzma_stream_buffer_bound(bytes.size()), '\0');
    size_t size = 0;
    // Preset 0 is the quickest, and a stronger one would gain little on hashes. The encoder writes
    // the length it really used to size, and the unused rest of the buffer is cut off below.
    if (lzma_easy_buffer_encode(0, LZMA_CHECK_CRC32, nullptr, reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size(),
                                reinterpret_cast<uint8_t*>(packed.data()), &size, packed.size()) != LZMA_OK)
        fail("a package can't be packed");
    return packed.substr(0, size);
}

// The manifest, the package and the path of the download all take the name from here, so they
// agree: "Dusk" becomes "test.quemba.faces.dusk".
std::string packageNameOf(const FaceOnOffer& face) { return "test.quemba.faces." + lowercaseAscii(face.title); }

std::string packageOf(const FaceOnOffer& face) {
    // The picture is bytes, which JSON can't hold as they are, hence base64.
    const Dictionary shown{{"activity", "Face"}, {"title", face.title}, {"preview", base64FromBytes(facePreview(face.look, true))}};
    // The version is the same 3 that the manifest gives as version_code; change both together.
    return packedAsXz(packageFile({{"package", packageNameOf(face)}, {"version", 3}, {"face", shown}}));
}

Dictionary manifestOf(const FaceOnOffer& face, int64_t updated) {
    // The store's folder begins and ends with a slash, so host, folder and name join without any
    // more. The banner and the gallery get full addresses from this, but icon and bin are bare
    // file names.
    const std::string pictures = hosts::https(hosts::staticFiles, format("%@previews/%@", faceStore, face.title));
    return {{"package", packageNameOf(face)},
            {"label", face.title},
            {"version_name", "1.2"},
            {"version_code", 3},
            {"developer", "Quemba Studio"},
            {"developer_email", format("studio@%@", hosts::domain)},
            {"developer_url", hosts::https(hosts::support, "/studio")},
            {"developer_privacy_policy", hosts::https(hosts::support, "/privacy")},
            {"shortdesc", face.inShort},
            {"desc", format("%@. %@ is easy to read at a glance, and goes easy on the battery.", face.inShort, face.title)},
            {"changes", "Smoother hands and calmer colours."},
            {"updated", updated},
            {"size", programSize},
            {"host", "Quemba"},
            {"permissions", Array{"com.quemba.brisken.permission.PROVIDE_BACKGROUND", "brisken.permission.WAKE_LOCK"}},
            {"banner", pictures + "-banner.png"},
            {"gallery", Array{pictures + "-morning.png", pictures + "-day.png", pictures + "-evening.png"}},
            {"icon", format("%@.png", face.title)},
            {"bin", packageNameOf(face) + ".pkg.xz"}};
}

std::string storeIndex() {
    Array manifests;
    // The number of manifests so far is the face's place in the table: Dusk gets
    // 1,432,000,000,000, and Rings, one step older, 1,431,222,400,000. The table's order therefore
    // decides the dates.
    for (const FaceOnOffer& face : facesOnOffer)
        manifests.push_back(manifestOf(face, newestUpdate - betweenUpdates * std::ssize(manifests)));
    return *jsonFromValue(manifests);
}

// The name is what follows the store's folder. Nothing is drawn or packed before a name has
// matched, and an unknown name gives nothing, not an error.
std::optional<std::string> fileOfStore(const std::string& name) {
    if (name.starts_with("packages/index.") && name.ends_with(".json")) return storeIndex();  // in English, whoever asks
    if (name == "frames/simulated.9.png") return watchFrame();
    for (const FaceOnOffer& face : facesOnOffer) {
        // The beginning that all pictures of this face share: "previews/Orbit-day.png" is Orbit in
        // the gallery at 13:52, and "previews/Orbit.png" its round preview.
        const std::string pictures = format("previews/%@", face.title);
        if (name == "packages/" + packageNameOf(face) + ".pkg.xz") return packageOf(face);
        if (name == pictures + ".png") return facePreview(face.look, true);
        if (name == pictures + "-morning.png") return faceInGallery(face.look, {7, 25});
        if (name == pictures + "-day.png") return faceInGallery(face.look, {13, 52});
        if (name == pictures + "-evening.png") return faceInGallery(face.look, {20, 18});
        if (name == pictures + "-banner.png") return faceBanner(face.look);
    }
    // These have a picture for each shape of watch, in a folder "round" or "square", while the
    // store's own previews above are round only.
    for (const auto& [title, look] : facesOfTheWatch)
        for (const bool isRound : {true, false})
            if (name == format("previews/%@/com.quemba.brisken.wearable.app/%@.png", isRound ? "round" : "square", title))
                return facePreview(look, isRound);
    return std::nullopt;
}

/// Only what the simulated watch needs: signed, for its processor.
std::optional<std::string> fileOfServices(const std::string& name) {
    // The package's name and version stand both in the metadata and in the package, and the
    // version is also the folder of the download, here "8400000/". Taking them from one place
    // keeps the three in step.
    constexpr const char* package = "com.quemba.brisken.hvq";
    constexpr int version = WatchPackages::servicesVersion;
    if (name == "metadata.json")
        return *jsonFromValue(Dictionary{{"package_id", package},
                                         {"version_code", version},
                                         {"rollout_percentage", 100},
                                         {"permissions", Array{"brisken.permission.WAKE_LOCK"}}});
    if (name == format("%d/signed-HvqCore-hdpi-wearable-armeabi-v7a.pkg.xz", version))
        return packedAsXz(packageFile({{"package", package}, {"version", version}}));
    return std::nullopt;
}

// The path must begin with one of the two folders, which serves() checks. Whatever is not under
// the store is taken to be under the services, and the length of that folder is cut off unchecked.
std::optional<std::string> fileForWatches(const std::string& path) {
    if (path.starts_with(faceStore)) return fileOfStore(path.substr(std::string_view(faceStore).size()));
    return fileOfServices(path.substr(std::string_view(servicesFolder).size()));
}

}  // namespace

void WatchPackages::put(const std::string& path, std::string bytes) {
    // Remembering the path keeps answer() from making a file of its own over this one.
    paths_.insert(path);
    files_->put(path, std::move(bytes));
}

bool WatchPackages::serves(const Request& request) const {
    // Both must agree: the static files have to accept the request, and its path has to lie in a
    // folder for watches.
    return files_->serves(request) && (request.path.starts_with(faceStore) || request.path.starts_with(servicesFolder));
}

ServerAnswer WatchPackages::answer(const Request& request) {
    // A remembered path is not made again. If nothing can be made for a path, it isn't remembered
    // either, and the static files answer for it as they are.
    if (auto bytes = paths_.contains(request.path) ? std::nullopt : fileForWatches(request.path)) put(request.path, std::move(*bytes));
    return files_->answer(request);
}

}  // namespace dulm::services
