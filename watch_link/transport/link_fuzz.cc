#include "watch_link/bluetooth/data_receiver.h"
#include "watch_link/bluetooth/peripheral_controller.h"
#include "watch_link/testing/phone_world.h"
#include "watch_link/transport/wire_processor.h"

// Packets from the watch, as many as the input gives: a byte of length before each. The link is open.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    using namespace dulm;
    PhoneWorld world;
    const auto stream = make<BXRBTLEInputStream>(world.link.wireProcessor());
    struct Receiver : BXRDataReceiverProtocol {  // hands on at once, whatever the number says: the deeper layers see more
        BXRBTLEInputStream& stream;
        explicit Receiver(BXRBTLEInputStream& s) : stream(s) {}
        void handleIncomingData(const Data& payload, int32_t) override { stream.handleIncomingData(payload); }
    } receiver(*stream);
    for (size_t at = 0; at < size;) {
        const size_t length = std::min<size_t>(bytes[at] % 160, size - at - 1);
        processLinkPacket(Data(bytes + at + 1, length), {}, receiver);
        at += 1 + length;
    }
    world.run(1s);
    return 0;
}
