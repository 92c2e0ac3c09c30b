/*
 * Turns fuzzer input into messages and hands them to a phone's receivers as if a watch had sent
 * them. Input reads the bytes from front to back: each round of the loop takes one byte to choose
 * the kind of message and further ones for its fields, then calls the receiver for that kind
 * directly. The messages of one input share a PhoneWorld, so later ones meet the state that
 * earlier ones left. The world is run once, after the last message.
 */
#include "messages/link/ack_asset.proto.h"
#include "messages/link/bundle_field.proto.h"
#include "messages/link/fetch_asset.proto.h"
#include "messages/link/rpc_request.proto.h"
#include "messages/link/set_asset.proto.h"
#include "messages/link/sync_start.proto.h"
#include "watch_link/testing/phone_world.h"
#include "watch_link/transport/util.h"

namespace {

/// Draws choices, texts and bytes from the input until it ends.
struct Input {
    const uint8_t* at;
    const uint8_t* const end;
    // Past the end it gives 0, so a message begun with the last bytes is still filled in: choices
    // become 0 and raw texts empty.
    uint8_t byte() { return at < end ? *at++ : 0; }
    std::string raw() {
        // The first byte is a length, cut to what is left: with 200 and only 5 bytes remaining it
        // takes 5, so the position never passes the end.
        const size_t length = std::min<size_t>(byte(), size_t(end - at));
        at += length;
        return {reinterpret_cast<const char*>(at - length), length};
    }
    std::string text() {
        static const std::string known[] = {"dulm://watch/settings/com.quemba.brisken.tessaline.settings.SETTINGS_SCREEN_ALWAYS_ON",
                                            "dulm://watch/settings/home_info",
                                            "dulm://watch/setup/oem_setup_info",
                                            "dulm://watch/alt_system_update/status",
                                            "dulm://watch/bugreport",
                                            "dulm://watch/a/1",
                                            "/settings/rpc",
                                            "/remote_intent/rpc",
                                            "/wifi/wifi_manual_entry",
                                            "/wifi/wifi_report_setting_result",
                                            "/tessaline_proxy/proxy",
                                            "../nodeid",
                                            dulm::BXRUtil::computeDigest(dulm::Data("asset"))};
        // Choices 0 to 12 are the known texts, which random bytes would hardly ever hit; 13 to 15
        // read a raw one.
        const size_t choice = byte() % 16;
        return choice < std::size(known) ? known[choice] : raw();
    }
};

}  // namespace

// Messages of every kind that the watch may send after its introduction, with whatever fields and bytes.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    using namespace dulm;
    PhoneWorld world;
    Input input{bytes, bytes + size};
    std::string announcement;
    // Each round takes at least the byte for the kind, so the loop ends.
    while (input.at < input.end) {
        auto message = make<BFZMessage>();
        BXRMessageTransport* receiver = world.assets.get();
        switch (input.byte() % 7) {
            case 0: {
                receiver = world.transport.get();
                const auto item = message->setDataItem();
                item->setDataItemName(input.text());
                item->setDeleted(input.byte() % 4 == 0);
                // The cast makes bytes from 128 on negative: 255 becomes -1.
                item->setSeqId(int8_t(input.byte()));
                if (input.byte() % 2) item->setData_p(Data(input.raw()));
                for (int i = input.byte() % 3; i--;) {
                    auto asset = make<BFZBundleField>();
                    asset->setName(input.text());
                    asset->value()->setValueAssetDigest(input.text());
                    item->assetsArray().add(asset);
                }
                break;
            }
            case 1:
                receiver = world.transport.get();
                message->syncStart()->setReceivedSeqId(int8_t(input.byte()));
                break;
            case 2:
                receiver = world.link.rpcService()->rpcTransport().get();
                message->rpcRequest()->setAction(input.text());
                message->rpcRequest()->setData_p(Data(input.raw()));
                break;
            case 3:
                message->setAsset()->setDigest(input.text());
                message->setHasFile(input.byte() % 4);
                // Taken after the last field is set, because the pieces of case 4 name the
                // announcement by this digest.
                announcement = digest(*message);
                break;
            case 4:
                // Seven values of eight refer to the latest announcement, which is an empty text
                // before the first one.
                message->filePiece()->setOriginDigest(input.byte() % 8 ? announcement : input.text());
                // The last of the known texts is the digest of just these bytes, so a piece and
                // the digest sent with it can match.
                message->filePiece()->setPayload(Data(input.byte() % 2 ? "asset" : input.raw()));
                message->filePiece()->setFinalPiece(input.byte() % 2);
                message->filePiece()->setFileDigest(input.text());
                break;
            case 5:
                message->fetchAsset()->setDigest(input.text());
                break;
            case 6:
                message->ackAsset()->setDigest(input.text());
                break;
        }
        receiver->messageTransportDidReceiveMessage(message, "watch");
    }
    // Gives work that the receivers have put off a chance to run before the world goes away.
    world.run(1s);
    return 0;
}
