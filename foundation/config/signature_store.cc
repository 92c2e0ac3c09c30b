/*
 * Reads the signed manifest of configuration files and verifies signatures with the key of a
 * certificate among the resources. A fetched manifest carries its own signature at its end, which
 * verifiedPayloadInSignedData() cuts off and checks. Once the content is merged,
 * descriptorForResource() turns an entry into a descriptor with version, signature and path for
 * the best matching locale. Either outcome of an update attempt ends in the same notification,
 * though from different senders.
 */
#include "foundation/config/signature_store.h"

#include "foundation/categories/collections.h"
#include "foundation/config/quemba_locale.h"
#include "foundation/data/string_encoding.h"
#include "foundation/logging/log.h"
#include "platform/base/text.h"
#include "platform/storage/file_manager.h"
#include "platform/system/notification_center.h"
#include "platform/system/security.h"

namespace dulm {

// 128 bytes make 43 groups of three, the last one padded, and each group becomes four characters:
// 43 * 4 = 172.
constexpr size_t signatureSize = 172;  // 128 bytes in base 64

static std::string productName() {
    const auto& application = NSBundle::mainBundle();
    // The first name that is not empty wins; without one, the last part of the bundle identifier
    // serves, as "dulm" of "com.quemba.dulm".
    for (const char* key : {"QuembaProductName", "CFBundleName"})
        if (const std::string name = application.objectForInfoDictionaryKey(key).string(); !name.empty()) return name;
    return split(application.bundleIdentifier, ".").back();
}

XNResourceSignatureStoreDescriptor::XNResourceSignatureStoreDescriptor(const std::string& resourceIdentifier,
                                                                       std::shared_ptr<NSBundle> defaultsBundle)
    : XNUpdatableResourceDescriptor(resourceIdentifier, std::move(defaultsBundle)), certificateFileName(productName() + ".der") {
    pathOverride = resourceIdentifier;
}

void XNResourceSignatureStoreDescriptor::updateCheckDidFinishWithSuccess(bool success) {
    XNUpdatableResourceDescriptor::updateCheckDidFinishWithSuccess(success);
    // After a success the store says so, once it has the new content.
    if (!success) NSNotificationCenter::defaultCenter().post(sigStoreUpdateAttemptFinished, strong(this));
}

void XNResourceSignatureStore::mergeUpdate() {
    // Merged before posting, so that observers who ask the store at once read the new entries.
    XNUpdatableResource::mergeUpdate();
    NSNotificationCenter::defaultCenter().post(sigStoreUpdateAttemptFinished, strong(this));
}

// What the manifest says

std::shared_ptr<XNUpdatableResourceDescriptor> XNResourceSignatureStore::descriptorForResource(const std::string& identifier,
                                                                                               const std::string& locale) const {
    const auto entries = dictionaryForKey(resourceData(), identifier);
    if (!entries || identifier.find('/') != std::string::npos) return nullptr;  // a file's name, never a way to another folder
    // From the most to the least specific: "zh_TW" tries "zh_TW", "zh", "ANY". A key whose value
    // is missing or no dictionary is passed over.
    for (auto& key : {locale, locale.substr(0, 2), std::string("ANY")}) {
        const auto entry = dictionaryForKey(*entries, key);
        if (!entry) continue;
        auto file = make<XNUpdatableResourceDescriptor>(identifier, descriptor()->defaultsBundle);
        file->newestResourceVersion = stringForKey(*entry, "version");
        file->newestResourceSignature = valueForKey<Data>(*entry, "signature");
        // The signature may stand in the manifest as data or as text; text is turned into the same
        // bytes, still in base 64.
        if (const auto text = stringForKey(*entry, "signature")) file->newestResourceSignature = Data(*text);
        file->pathOverride = stringForKey(*entry, "path");
        // The key that matched, not the locale asked for: "ANY" when nothing closer was listed.
        file->newestMatchingLocale = key;
        return file;
    }
    return nullptr;
}

std::vector<std::shared_ptr<XNUpdatableResourceDescriptor>> XNResourceSignatureStore::resourceDescriptors() const {
    std::vector<std::shared_ptr<XNUpdatableResourceDescriptor>> files;
    for (auto& [identifier, entries] : resourceData())
        if (auto file = descriptorForResource(identifier, VRNLocale::quembaLocale().locale())) files.push_back(std::move(file));
    return files;
}

// Signatures

std::optional<std::string> XNResourceSignatureStore::certificatePath() const {
    return descriptor()->defaultsBundle->pathForResource(certificateFileName_, "");
}

bool XNResourceSignatureStore::verifySignature(const std::optional<Data>& signature, const Data& data) const {
    const auto path = certificatePath();
    if (!path) {
        logError("Couldn't find the configured resource signing certificate. Won't be able to download any updates!");
        return false;
    }
    const auto certificate = NSFileManager::defaultManager().read(*path);
    const auto key = certificate ? PublicKey::fromCertificate(*certificate) : std::nullopt;
    const auto bytes = signature ? BVKStringEncoding::rfc4648Base64StringEncoding()->decode(signature->view()) : std::nullopt;
    // A missing signature, an unreadable certificate or text that is not base 64 leaves one of
    // these empty, and the answer is false.
    return key && bytes && key->verifySha1(data.view(), bytes->view());
}

std::optional<Data> XNResourceSignatureStore::verifiedPayloadInSignedData(const Data& data) const {
    // Also keeps the subtraction below from wrapping around, as sizes are unsigned.
    if (data.size() < signatureSize) return std::nullopt;
    const size_t payloadSize = data.size() - signatureSize;
    // Of 1000 bytes the first 828 are the payload and the last 172 its signature.
    const Data payload = data.subdata(0, payloadSize);
    return verifySignature(data.subdata(payloadSize), payload) ? std::optional(payload) : std::nullopt;
}

}  // namespace dulm
