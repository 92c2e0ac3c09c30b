#include "simulator/watch/apps/faces.h"

#include <lzma.h>

#include "platform/base/encoding.h"
#include "platform/base/format.h"
#include "platform/storage/json.h"
#include "simulator/watch/bundle.h"

namespace dulm::watch {

constexpr const char* homePackage = "com.quemba.brisken.wearable.app";
constexpr const char* servicesPackage = "com.quemba.brisken.hvq";
constexpr const char *aboutWatch = "settings/home_info", *faceItems = "watch_face/", *currentFace = "watch_face_current/face";
constexpr const char *servicesVersion = "HVQ_CORE_VERSION_CODE", *servicesVersionName = "HVQ_CORE_VERSION_NAME";
constexpr const char *faceTitle = "KEY_WATCH_FACE_DISPLAYED_NAME", *faceRank = "KEY_WATCH_FACE_RANK";
constexpr const char* obeyedOrders = "obeyed orders";  // the last item of each package that was carried out
constexpr std::string_view packageItems = "/package_manager/package/", faceSelection = "/watch_face_select/";
constexpr Duration installationTakes = 1s;
constexpr size_t largestPackage = 4'000'000;  // bytes, unpacked
constexpr int32_t firstServicesVersion = 8'300'000;

void Faces::didMake() {
    if (const auto all = titles(); all.contains(active())) return say("still shows the face " + all.at(active()));
    const std::string about = store().address(aboutWatch);
    Bundle info(store().ownItems().at(about).payload);
    info.add(servicesVersion, firstServicesVersion).add(servicesVersionName, std::to_string(firstServicesVersion));
    store().amend(about, info.add("BUILD_TYPE", std::string("user")).payload());
    for (const std::string title : {"Classic", "Digits", "Plain"}) add(format("%@/%@", homePackage, title), title, {});
    show(std::string(homePackage) + "/Classic");
    store().write("settings/sync_completed", {});
}

// Faces

/// Its own have no preview: the phone gets theirs from the store.
void Faces::add(const std::string& component, const std::string& title, const Data& preview) {
    Bundle item;
    item.add(faceTitle, title).addDouble(faceRank, 0);
    if (preview.empty()) return store().write(faceItems + component, item.payload());
    store().write(faceItems + component, item.addAssetIndex("KEY_WATCH_FACE_PREVIEW", 0).payload(), {{"0", preview}});
}

std::map<std::string, std::string> Faces::titles() const {
    const std::string beginning = store().address(faceItems);
    std::map<std::string, std::string> all;
    for (const auto& [address, item] : store().ownItems())
        if (!item.deleted && address.starts_with(beginning))
            all[address.substr(beginning.size())] = Bundle(item.payload)[faceTitle]->valueString();
    return all;
}

std::string Faces::active() const {
    const auto item = store().ownItems().find(store().address(currentFace));
    if (item == store().ownItems().end()) return "";
    const Bundle face(item->second.payload);
    return face["KEY_WATCH_FACE_PACKAGE"]->valueString() + "/" + face["KEY_WATCH_FACE_ACTIVITY"]->valueString();
}

/// A face ranks by how often it was chosen.
void Faces::show(const std::string& component) {
    const size_t slash = component.find('/');
    store().write(currentFace, Bundle()
                                   .add("KEY_WATCH_FACE_PACKAGE", component.substr(0, slash))
                                   .add("KEY_WATCH_FACE_ACTIVITY", component.substr(slash + 1))
                                   .payload());
    const std::string item = store().address(faceItems + component);
    const Bundle face(store().ownItems().at(item).payload);
    face[faceRank]->setValueDouble(face[faceRank]->valueDouble() + 1);
    store().amend(item, face.payload());
    say("shows the face " + face[faceTitle]->valueString());
}

void Faces::called(const std::string& action, const Data&) {
    if (!action.starts_with(faceSelection)) return;
    const std::string component = action.substr(faceSelection.size());
    if (!titles().contains(component)) return say("has no face " + component);
    show(component);
}

bool Faces::act(const std::string& deed, const Value&) {
    if (deed == "poll") store().call("/alt_companion_polling/polling", {});
    if (deed == "next") {
        const auto all = titles();
        const auto next = all.upper_bound(active());
        show((next == all.end() ? all.begin() : next)->first);
    }
    return deed == "poll" || deed == "next";
}

Value Faces::report() const {
    Array names;
    for (const auto& [component, title] : titles()) names.push_back(title);
    const Bundle info(store().ownItems().at(store().address(aboutWatch)).payload);
    return Dictionary{{"faces", names},
                      {"active", titles()[active()]},
                      {"installations", store().remembered("installations")},
                      {"refusals", store().remembered("refusals")},
                      {"services", info[servicesVersion]->valueInt()}};
}

// Packages. One is a line of JSON that describes it, and then its program.

void Faces::itemChanged(const std::string& address, const Item&) {
    const size_t place = address.find(packageItems);
    if (place == std::string::npos) return;
    if (!store().phonesItems().contains(address)) {  // it was another phone's
        const std::string package = address.substr(place + packageItems.size());
        uninstall(package);
        return remember(obeyedOrders, package, {});
    }
    store().queue()->after(installationTakes, weakly(this, [this, address] { obey(address); }));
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
    if (known == store().phonesItems().end() || known->second.deleted) return;
    const Item item = known->second;
    if (store().remembered(obeyedOrders)[package] == item.payload) return;
    const Bundle order(item.payload);
    if (order["status"]->valueInt() == 1) {
        uninstall(package);
        return remember(obeyedOrders, package, item.payload);
    }

    const Bundle file = order.nested("wearables").nested(package);
    const auto digest = item.assets.find(std::to_string(file["pkg"]->valueAssetIndex()));
    if (!file["pkg"]->hasValueAssetIndex() || digest == item.assets.end() || digest->second != order["fingerprint"]->valueString())
        return say("refuses " + package + ": the phone's item doesn't name its bytes");
    const auto arrived = store().assets().find(digest->second);
    if (arrived == store().assets().end()) return say("is receiving " + package);
    const bool isPacked = file["compression_alg"]->valueString() == "xz";
    const std::string bytes = isPacked ? unpackedFromXz(arrived->second) : arrived->second.string();
    install(package, valueFromJson(bytes.substr(0, bytes.find('\n'))).valueOr({}));
    remember(obeyedOrders, package, item.payload);
}

/// Or forgets it, when it's null.
void Faces::remember(const char* what, const std::string& package, const Value& value) {
    const Value before = store().remembered(what);
    Dictionary packages = before.isNull() ? Dictionary() : *before.getIf<Dictionary>();
    packages.erase(package);
    if (!value.isNull()) packages[package] = value;
    store().remember(what, packages);
}

void Faces::count(const char* outcome, const std::string& package) {
    remember(outcome, package, store().remembered(outcome)[package].int64() + 1);
}

void Faces::install(const std::string& package, const Value& description) {
    if (description["package"].string() != package) {
        count("refusals", package);
        return say("refuses " + package + ": the bytes are no such package");
    }
    count("installations", package);
    say(format("has installed %@, version %ld", package, description["version"].int64()));
    if (package == servicesPackage) {
        const std::string about = store().address(aboutWatch);
        const Bundle info(store().ownItems().at(about).payload);
        info[servicesVersion]->setValueInt(int32_t(description["version"].int64()));
        info[servicesVersionName]->setValueString(description["version"].string());
        store().amend(about, info.payload());
    }
    if (const Value& face = description["face"]; !face.isNull())
        add(package + "/" + face["activity"].string(), face["title"].string(),
            Data(bytesFromBase64(face["preview"].string()).value_or("")));
}

void Faces::uninstall(const std::string& package) {
    if (package == homePackage) return say("keeps its own faces");
    for (const auto& [component, title] : titles()) {
        if (!component.starts_with(package + "/")) continue;
        if (component == active()) show(std::string(homePackage) + "/Classic");
        store().remove(faceItems + component);
        say("has removed the face " + title);
    }
}

}  // namespace dulm::watch
