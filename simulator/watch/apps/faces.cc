#include "simulator/watch/apps/faces.h"

#include <lzma.h>

#include "platform/base/encoding.h"
#include "platform/base/format.h"
#include "platform/storage/json.h"
#include "simulator/watch/bundle.h"

namespace dulm::watch {

constexpr const char* homePackage = "com.quemba.brisken.wearable.app";
constexpr const char* servicesPackage = "com.quemba.brisken.hvq";
constexpr std::string_view packageItems = "/package_manager/package/", faceSelection = "/watch_face_select/";
constexpr Duration installationTakes = 1s;
constexpr size_t largestPackage = 4'000'000;  // bytes, unpacked

void Faces::didMake() {
    homeInfo_ = store().ownItems().at(store().address("settings/home_info")).payload;
    tellOfServices();
    for (const char* title : {"Classic", "Digits", "Plain"}) add({homePackage, title, title});
    show(std::string(homePackage) + "/Classic");
    store().write("settings/sync_completed", {});
}

void Faces::tellOfServices() {
    Bundle info(homeInfo_);
    info.add("HVQ_CORE_VERSION_CODE", servicesVersion_).add("HVQ_CORE_VERSION_NAME", std::to_string(servicesVersion_));
    store().write("settings/home_info", info.add("BUILD_TYPE", std::string("user")).payload());
}

// Faces

void Faces::add(const Face& face) {
    const std::string component = face.package + "/" + face.activity;
    faces_[component] = face;
    Bundle item;
    item.add("KEY_WATCH_FACE_DISPLAYED_NAME", face.title).addDouble("KEY_WATCH_FACE_RANK", face.rank);
    if (face.preview.empty()) return store().write("watch_face/" + component, item.payload());
    store().write("watch_face/" + component, item.addAssetIndex("KEY_WATCH_FACE_PREVIEW", 0).payload(), {{"0", face.preview}});
}

/// A face ranks by how often it was chosen.
void Faces::show(const std::string& component) {
    Face face = faces_.at(component);
    active_ = component;
    store().write("watch_face_current/face",
                  Bundle().add("KEY_WATCH_FACE_PACKAGE", face.package).add("KEY_WATCH_FACE_ACTIVITY", face.activity).payload());
    ++face.rank;
    add(face);
    say("shows the face " + face.title);
}

void Faces::called(const std::string& action, const Data&) {
    if (!action.starts_with(faceSelection)) return;
    const std::string component = action.substr(faceSelection.size());
    if (!faces_.contains(component)) return say("has no face " + component);
    show(component);
}

bool Faces::act(const std::string& deed, const Value&) {
    if (deed == "poll") store().call("/alt_companion_polling/polling", {});
    if (deed == "next") {
        const auto next = faces_.upper_bound(active_);
        show((next == faces_.end() ? faces_.begin() : next)->first);
    }
    return deed == "poll" || deed == "next";
}

Value Faces::report() const {
    Array titles;
    for (const auto& [component, face] : faces_) titles.push_back(face.title);
    return Dictionary{{"faces", titles},
                      {"active", faces_.at(active_).title},
                      {"installations", Dictionary(installations_.begin(), installations_.end())},
                      {"refusals", Dictionary(refusals_.begin(), refusals_.end())},
                      {"services", servicesVersion_}};
}

// Packages. One is a line of JSON that describes it, and then its program.

void Faces::itemChanged(const std::string& address, const Item&) {
    const size_t place = address.find(packageItems);
    if (place == std::string::npos) return;
    if (!store().phonesItems().contains(address)) {  // it was another phone's
        const std::string package = address.substr(place + packageItems.size());
        if (obeyed_.erase(package)) uninstall(package);
        return;
    }
    Queue::current()->after(installationTakes, weakly(this, [this, address] { obey(address); }));
}

void Faces::assetArrived(const std::string& digest) {
    for (const auto& [address, item] : store().phonesItems())
        if (item.assets.contains("0") && item.assets.at("0") == digest) itemChanged(address, item);
}

static std::string unpackedFromXz(const Data& packed) {
    std::string bytes(largestPackage, '\0');
    uint64_t memory = UINT64_MAX;
    size_t read = 0, written = 0;
    const lzma_ret outcome = lzma_stream_buffer_decode(&memory, 0, nullptr, packed.bytes(), &read, packed.size(),
                                                       reinterpret_cast<uint8_t*>(bytes.data()), &written, bytes.size());
    return outcome == LZMA_OK ? bytes.substr(0, written) : "";
}

void Faces::obey(const std::string& address) {
    const std::string package = address.substr(address.find(packageItems) + packageItems.size());
    const auto known = store().phonesItems().find(address);
    if (known == store().phonesItems().end() || known->second.deleted || obeyed_[package] == known->second.payload) return;
    const Item& item = known->second;
    const Bundle order(item.payload);
    if (order["status"]->valueInt() == 1) {
        obeyed_[package] = item.payload;
        return uninstall(package);
    }

    const Bundle file = order.nested("wearables").nested(package);
    const auto digest = item.assets.find(std::to_string(file["pkg"]->valueAssetIndex()));
    if (!file["pkg"]->hasValueAssetIndex() || digest == item.assets.end() || digest->second != order["fingerprint"]->valueString())
        return say("refuses " + package + ": the phone's item doesn't name its bytes");
    const auto arrived = store().assets().find(digest->second);
    if (arrived == store().assets().end()) return say("is receiving " + package);
    obeyed_[package] = item.payload;
    const bool isPacked = file["compression_alg"]->valueString() == "xz";
    const std::string bytes = isPacked ? unpackedFromXz(arrived->second) : arrived->second.string();
    install(package, valueFromJson(bytes.substr(0, bytes.find('\n'))).valueOr({}));
}

void Faces::install(const std::string& package, const Value& description) {
    if (description["package"].string() != package) {
        ++refusals_[package];
        return say("refuses " + package + ": the bytes are no such package");
    }
    ++installations_[package];
    say(format("has installed %@, version %ld", package, description["version"].int64()));
    if (package == servicesPackage) {
        servicesVersion_ = int32_t(description["version"].int64());
        tellOfServices();
    }
    if (const Value& face = description["face"]; !face.isNull())
        add({package, face["activity"].string(), face["title"].string(), Data(bytesFromBase64(face["preview"].string()).value_or(""))});
}

void Faces::uninstall(const std::string& package) {
    if (package == homePackage) return say("keeps its own faces");
    for (const auto& [component, face] : std::map(faces_)) {
        if (face.package != package) continue;
        if (component == active_) show(std::string(homePackage) + "/Classic");
        faces_.erase(component);
        store().remove("watch_face/" + component);
        say("has removed the face " + face.title);
    }
}

}  // namespace dulm::watch
