// A watch that says anything to the phone, packet by packet. Whatever that was, it can open the link once it is sound again.
#include "watch_link/testing/link_world.h"

using namespace dulm;

namespace {

constexpr const char *watchRadio = "watch-radio", *phoneRadio = "phone-radio";

// Spends the input as a script: each act takes at least one byte, so a loop that runs until the
// input is empty comes to an end.
struct WildWatch : NSObject, BluetoothRadioListener {
    const std::shared_ptr<MemoryRadio> radio;
    std::string_view input;
    uint8_t nextPacket = 0;

    WildWatch(MemoryAir& air, std::string_view input) : radio(air.radio(watchRadio)), input(input) {}
    void didMake() override {
        radio->setListener(BluetoothRadio::Central, weak(this), mainQueue());
        radio->connect(phoneRadio);
    }

    uint8_t byte() {
        const std::string_view one = bytes(1);
        return one.empty() ? 0 : uint8_t(one[0]);
    }
    // Gives fewer bytes than asked for when the input runs short. The prefix removed is what was
    // taken, as removing count could run past the end.
    std::string_view bytes(size_t count) {
        const std::string_view taken = input.substr(0, count);
        input.remove_prefix(taken.size());
        return taken;
    }

    void send(const Data& packet) { radio->send(BluetoothRadio::Central, phoneRadio, packet); }
    void write(uint16_t handle, std::string_view value) { send(att::Writer(att::WriteCommand).u16(handle).bytes(value)); }

    /// Mostly something that gets further than the first check.
    void act(SimulatedWorld& world) {
        constexpr uint16_t incoming = 6, reset = 9, subscriptions[] = {4, 13}, readable[] = {15, 18};
        constexpr std::string_view sizes[] = {"155", "514", "4", "-1", "99999999999999999999"};
        // The low three bits choose the action and the higher ones its details: 74 is action 2,
        // and 74 / 8 % 5 = 4 picks the size that overflows 64 bits.
        const uint8_t what = byte();
        switch (what % 8) {
            case 0:
                return send(Data(std::string(bytes(byte()))));
            case 1:
                return write(subscriptions[what / 8 % 2], std::string_view(what & 64 ? "\0" : "\1", 1));
            case 2:
                // Packet numbers start again with each attempt to open the link, even if the size
                // is nonsense.
                nextPacket = 0;
                return write(reset, sizes[what / 8 % std::size(sizes)]);
            case 3:
                return send(att::Writer(att::ReadRequest).u16(readable[what / 8 % 2]));
            case 4:  // only acknowledges, or asks for something again
                return write(incoming, std::string{char(2 | what >> 7), char(byte())});
            case 5:
                if (what & 64) radio->disconnect(BluetoothRadio::Central, phoneRadio);
                radio->connect(phoneRadio);
                [[fallthrough]];
            case 6:
                // Squaring gives mostly short waits and a few long ones: 6 waits 4 ms, 254 waits
                // 8064 ms.
                return world.run(std::chrono::milliseconds(what * what / 8));
            default: {
                // Braces evaluate from left to right, so the same input gives the same packet. The
                // number wraps from 255 to 0.
                const std::string header{char(what / 8 % 4), char(byte()), char(nextPacket++)};
                return write(incoming, header + std::string(bytes(byte())));
            }
        }
    }
};

}  // namespace

// Lets the wild watch use up the input, then demands that an ordinary one can still connect and
// that the world has no complaints.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    LinkWorld world;
    world.air->room = 1000;
    BluetoothRadio::setCurrent(world.air->radio(phoneRadio));
    BXRWearableService::sharedInstance().initializeIfNecessary();
    {
        const auto watch = make<WildWatch>(*world.air, std::string_view(reinterpret_cast<const char*>(bytes), size));
        world.run(1s);
        while (!watch->input.empty()) watch->act(world);
        world.run(1s);
        // The wild watch may still hold the link, which would keep others out, so it hangs up and
        // the phone gets a second to notice.
        watch->radio->disconnect(BluetoothRadio::Central, phoneRadio);
        world.run(1s);
    }
    world.open();
    if (!world.runUntil([&] { return world.isConnected(); })) fail("the link doesn't open any more");
    for (const auto& complaint : world.complaints()) fail(complaint);
    return 0;
}
