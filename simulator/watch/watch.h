#pragma once
#include "messages/link/connect.proto.h"
#include "messages/link/message.proto.h"
#include "platform/bluetooth/central_manager.h"
#include "simulator/watch/packet_link.h"

namespace dulm::watch {

/// Which phone a watch connects to, and what it asks that phone before it opens the link.
class PhoneChoice {
public:
    virtual ~PhoneChoice() = default;
    virtual bool wants(const CBPeripheral& phone, const CBAdvertisement& advertisement) = 0;
    virtual CBUUID question() = 0;  // a characteristic
    virtual bool accepts(const CBPeripheral& phone, const Data& answer) = 0;
};

/// A watch for people who have none: finds the phone, opens the link, introduces itself and keeps the link open. Shares the
/// message definitions with the phone and nothing else: a mistake made twice would pass unseen. Lives on its own queue; the
/// callbacks run there.
class Watch : public NSObject, public CBCentralManagerDelegate, public CBPeripheralDelegate {
public:
    explicit Watch(std::string name) : name(std::move(name)) {}
    virtual void start();

    void send(const std::shared_ptr<BFZMessage>& message);  // dropped unless introduced
    bool isIntroduced() const { return introduced_; }       // both sides have said who they are
    void lookForAnotherPhone();                             // unless its own shows itself as always

    std::function<void(const std::string& what)> onEvent;  // in plain words
    std::function<void(const BFZConnect& phone)> onIntroduced;
    std::function<void(const std::shared_ptr<BFZMessage>& message)> onMessage;
    std::function<void()> onLost;

    std::weak_ptr<PhoneChoice> choice;  // none: any phone that offers the watch service, without questions
    size_t bytesPerSecond = 0;          // that it takes from the phone, where the air is faster than a radio; 0: all at once

    const std::string name;
    const QueueRef queue = Queue::serial("watch");

    void centralManagerDidUpdateState(CBCentralManager& manager) override;
    void centralManagerDidDiscoverPeripheral(CBCentralManager&, const std::shared_ptr<CBPeripheral>& phone,
                                             const CBAdvertisement&) override;
    void centralManagerDidConnectPeripheral(CBCentralManager&, const std::shared_ptr<CBPeripheral>& phone) override;
    void centralManagerDidDisconnectPeripheral(CBCentralManager&, const std::shared_ptr<CBPeripheral>&, const NSError&) override;
    void peripheralDidDiscoverServices(CBPeripheral& phone, const NSError&) override;
    void peripheralDidDiscoverCharacteristics(CBPeripheral& phone, const std::shared_ptr<CBService>& service, const NSError&) override;
    void peripheralDidUpdateNotificationState(CBPeripheral&, const std::shared_ptr<CBCharacteristic>&, const NSError&) override;
    void peripheralDidUpdateValue(CBPeripheral&, const std::shared_ptr<CBCharacteristic>& characteristic, const NSError&) override;

protected:
    // What another way to the phone does otherwise (testing/offering_watch.h).
    virtual void transmit(const Data& packet);
    virtual void heardIntroduction() {}
    virtual void phoneIsSilent();

    void beginLink(size_t payloadSize);
    void introduce();
    void receivePacket(const Data& packet);
    void lost();
    void tell(const std::string& what) {
        if (onEvent) onEvent(what);
    }

private:
    void look();
    void subscribe();
    void openLink();  // subscribed to both; also to open it anew
    void write(const BFZMessage& message);
    void pump();
    void receive(const Data& payload);
    void receiveFrame(const Data& frame);

    std::shared_ptr<CBCentralManager> manager_;
    std::shared_ptr<CBPeripheral> phone_;
    std::shared_ptr<CBCharacteristic> fromPhone_, toPhone_, reset_, reconnect_, decommission_, question_;
    int openings_ = 0;  // that the phone has not noticed yet
    std::shared_ptr<PacketLink> packets_;
    size_t payloadSize_ = 0;
    Duration radioIsBusyUntil_{};
    std::deque<Data> unsent_;                                 // payloads
    std::string incoming_;                                    // bytes of frames
    std::map<std::string, std::vector<std::string>> pieces_;  // by digest
    std::atomic<bool> introduced_ = false;
};

}  // namespace dulm::watch
