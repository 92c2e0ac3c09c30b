/*
 * Builds app keys, describes and hashes them, and brings them back from archives. The keys for
 * particular applications pair a fixed package with a fixed digest through appKeyProto.
 * allowAppKeysInArchives registers one decoder under several class names, so it has to run before
 * an archive that holds an app key is opened.
 */
#include "messages/link/app_key.h"

namespace dulm {

namespace {

constexpr const char* homeAppDigest = "b7c1e0f24d9a36588e21f5c07ab93d64e1a2785f";
constexpr const char* hvqCoreAppDigest = "3f90d6a1c8572be4096d1e7fb2c35a48d07e9b16";
constexpr const char* fitAppDigest = "e25a847bd0136fc98b4e72d5a1f06c3958bd41f7";

// Chooses by the archive's content, not by its class name. If both strings are there as separate
// values, the key is built from them; if either is absent, the archive is read as a generated
// message.
std::shared_ptr<NSObject> decodeAppKey(NSKeyedUnarchiver& coder) {
    if (coder.containsValue("packageName") && coder.containsValue("signatureDigest"))
        return appKeyProto(coder.decodeObject("packageName").string(), coder.decodeObject("signatureDigest").string());
    return PBGeneratedMessage::decodeWithCoder(BFZAppKeyProto::descriptorOfClass(), coder);
}

}  // namespace

std::shared_ptr<BFZAppKeyProto> appKeyProto(std::string packageName, std::string signatureDigest) {
    auto key = make<BFZAppKeyProto>();
    key->setPackageName(std::move(packageName));
    key->setSignatureDigest(std::move(signatureDigest));
    return key;
}

std::shared_ptr<BFZAppKeyProto> appKeyProtoForHomeApp() { return appKeyProto("com.quemba.brisken.wearable.app", homeAppDigest); }
std::shared_ptr<BFZAppKeyProto> appKeyProtoForHvqCoreApp() { return appKeyProto("com.quemba.brisken.hvq", hvqCoreAppDigest); }
std::shared_ptr<BFZAppKeyProto> appKeyProtoForFitApp() { return appKeyProto("com.quemba.brisken.apps.fitness", fitAppDigest); }

std::string description(const BFZAppKeyProto& appKey) { return appKey.packageName(); }

// Multiplying by 31 makes the order of the two parts count, and overflow merely wraps, as the type
// is unsigned. std::hash promises the same result only within one run of the program, so don't
// store this value.
uint64_t hash(const BFZAppKeyProto& appKey) {
    const std::hash<std::string> hash;
    return hash(appKey.packageName()) * 31 + hash(appKey.signatureDigest());
}

void allowAppKeysInArchives() {
    for (auto* name : {"BFZAppKeyProto", "JEUTessalineAppKey", "BXEAppKey"}) NSKeyedUnarchiver::setClass(name, decodeAppKey);
}

}  // namespace dulm
