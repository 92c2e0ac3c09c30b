/*
 * Supplies a file format that is a property list on the inside and sealed bytes on the outside.
 * Writing encodes and then seals, reading unseals and then decodes, and the first step that fails
 * gives the error. The key is asked of the keychain each time, so a failure there isn't
 * remembered.
 */
#include "platform/url/sealed.h"

#include "platform/storage/cocoa_error.h"
#include "platform/storage/keychain.h"
#include "platform/system/security.h"

namespace dulm {

/// Made on first use, and kept where secrets are kept.
static Result<std::string> key() {
    const Dictionary item{{kSecClass, kSecClassGenericPassword}, {kSecAttrService, "com.quemba.url-loading"}, {kSecAttrAccount, "seal"}};
    Dictionary query = item;
    query[kSecReturnData] = true;
    Value found;
    OSStatus status = SecItemCopyMatching(query, &found);
    if (status == errSecItemNotFound) {
        Dictionary made = item;
        made[kSecValueData] = Data(randomBytes(32));
        SecItemAdd(made);  // unless somebody else has made it in between
        // Whatever the adding gave, the stored key is read back, so two that make one at the same
        // time end up with the same.
        status = SecItemCopyMatching(query, &found);
    }
    if (auto* data = found.getIf<Data>()) return data->string();
    return cocoaError(NSFileManager::ReadNoPermission, format("the keychain doesn’t give its key now [%d]", status));
}

static Result<Data> encode(const Value& value) {
    const auto list = FileFormat::propertyList.encode(value);
    // The key isn't asked for when the encoding has failed; that error is passed on instead.
    const auto secret = list ? key() : list.error();
    if (!secret) return secret.error();
    return Data(seal(*secret, list->view()));
}

static Result<Value> decode(const Data& bytes) {
    const auto secret = key();
    if (!secret) return secret.error();
    const auto list = unseal(*secret, bytes.view());
    // This differs from the error of key(), so a caller can tell damaged content from a keychain
    // that gives nothing.
    if (!list) return cocoaError(NSFileManager::ReadCorrupt, "the key doesn’t fit or the content was changed");
    return FileFormat::propertyList.decode(Data(*list));
}

const FileFormat& sealedPropertyList() {
    Keychain::keychain();  // outlives what is made after it
    static constexpr FileFormat format{encode, decode};
    return format;
}

}  // namespace dulm
