// What comes from outside: sealed messages, stored keys, stored prompts and pushes. Nothing may stop the process, and nothing that was
// changed may open.
#include "platform/dispatch/testing/world.h"
#include "platform/storage/file_manager.h"
#include "platform/storage/testing/folder.h"
#include "platform/storage/user_defaults.h"
#include "sign_in_approval/extension.h"
#include "sign_in_approval/prompts/prompt_store.h"

using namespace dulm;

namespace {

/// Random bytes alone never get past the first check.
Data damaged(const Data& good, const Data& input) {
    // One in eight first bytes passes the rest on raw. The others make one to three changes to the
    // good data.
    if (input[0] < 32) return input.subdata(1);
    std::string bytes = good.string();
    const Data changes = input.subdata(1, 2 * (1 + input[0] % 3));
    // Each change is a pair, position and new value. The position byte is scaled to the length:
    // with 100 bytes, 128 hits index 50, and 255 stays below the end.
    for (size_t at = 0; at + 2 <= changes.size(); at += 2) bytes[changes[at] * bytes.size() / 256] = char(changes[at + 1]);
    return Data(std::move(bytes));
}

void useAsKeysAndMessage(const Data& input) {
    const auto pair = *SMCryptoOps::generateEcP256KeyPair();
    const auto privateKey = VOBKeyEncoding::privateKeyFromKeyData(damaged(pair.privateKey->keyData(), input));
    // The results are dropped on purpose: a damaged key may work or not, as long as the process
    // goes on.
    SMCryptoOps::signData(input, privateKey);
    SMCryptoOps::secretKeyAgreementSha256FromPrivateKey(privateKey, pair.publicKey);
    const auto publicKey = VOBKeyEncoding::publicKeyFromKeyData(damaged(*VOBKeyEncoding::encodePublicKey(pair.publicKey), input));
    SMCryptoOps::secretKeyAgreementSha256FromPrivateKey(pair.privateKey, publicKey);

    const auto key = SMSecretKey::withKeyData(input, sm::KeyAlgorithm::AES_256);
    const Data good =
        SMBuilder().signCryptedMessageFromSigningKey(key, SMSGSigScheme::HmacSha256, key, SMSGEncScheme::Aes256Cbc, {})->data();
    const Data changed = damaged(good, input);
    // A change can write the byte that was already there, so the outcome is judged by comparing
    // the bytes. An unchanged message must open, and any other must not.
    if (VOBTransportCrypto::payloadFromServerMessage(changed, key).has_value() != (changed == good)) fail("judged wrongly");
}

void useAsStoredPromptsAndPush(const Data& input) {
    auto& defaults = NSUserDefaults::standardUserDefaults();
    const auto prompt = make<VOBPrompt>();
    prompt->transactionRequest = make<VOBTxRequest>();
    prompt->transactionRequest->setTxId(input);
    VOBPromptStore::promptStore().addPrompts({prompt}, true);
    // The store has written a good archive first; the damaged one takes its place before the store
    // is used again.
    defaults.setObject(damaged(*defaults.dataForKey("VOBPrompts"), input), "VOBPrompts");
    VOBPromptStore::promptStore().clearExpiredPrompts();

    const auto extension = make<VOBSSOServiceExtension>(make<SSOService>(make<SSOConfiguration>("client")));
    // The lowest bit picks encoded or raw text, the next one the field. A first byte of 3 gives an
    // encoded "secmsg", 0 a raw "keyhandle".
    const Value text = input[0] & 1 ? sendoliumTextFromBytes(input) : input.string();
    extension->fetchAndSaveNotificationData({{input[0] & 2 ? "secmsg" : "keyhandle", text}, {"sid", input.string()}, {"aps", text}}, {});
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    // One byte to choose with and one pair for a change are the least that damaged() can use.
    if (size < 3) return 0;
    // Declared before the world, so it is destroyed after it. Each input gets its own folder and
    // world, which keeps one run from influencing the next.
    const TemporaryFolder home;
    SimulatedWorld world;
    NSFileManager::defaultManager().setHomeFolder(home.path);
    useAsKeysAndMessage(Data(bytes, size));
    useAsStoredPromptsAndPush(Data(bytes, size));
    return 0;
}
