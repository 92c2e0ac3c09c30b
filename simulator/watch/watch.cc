/*
 * Plays the watch's end of a Bluetooth connection: it scans, connects, finds the characteristics,
 * may put a question to the phone, subscribes, and then opens a packet link. A message on its way
 * out is cut into pieces that carry its digest, framed with their length and queued in unsent_
 * until the link takes them; incoming packets go back up through receivePacket, receive and
 * receiveFrame. Both openLink and beginLink start with lost(), so that no half message of one link
 * runs into the next. The state has no locks and relies on the watch's queue, onto which send()
 * hops.
 */
#include "simulator/watch/watch.h"

#include "platform/base/result.h"
#include "simulator/watch/attributes.h"
#include "simulator/watch/digest.h"

namespace dulm::watch {

constexpr int packetSize = 155;
constexpr size_t pieceSize = 1000;

void Watch::start() {
    queue->async(weakly(this, [this] { manager_ = make<CBCentralManager>(weak(this), queue); }));
}

// Finding the phone

void Watch::centralManagerDidUpdateState(CBCentralManager& manager) {
    if (manager.state() != CBManagerState::PoweredOn) return lost();
    tell("looking for a phone");
    look();
}

void Watch::look() {
    // With a chooser the scan is not narrowed to the service, since wants() judges each
    // advertisement itself.
    if (choice.expired())
        manager_->scanForPeripherals({serviceId});
    else
        manager_->scanForPeripherals({}, true);
}

void Watch::lookForAnotherPhone() {
    if (introduced_) look();
}

void Watch::centralManagerDidDiscoverPeripheral(CBCentralManager& manager, const std::shared_ptr<CBPeripheral>& phone,
                                                const CBAdvertisement& advertisement) {
    const auto chooser = choice.lock();
    if (chooser && !chooser->wants(*phone, advertisement)) return;
    // While a phone is held no other is connected to. A question of confirmationId gives up the
    // present one instead: its disconnection clears phone_ and scans again, and the next find can
    // be taken.
    if (phone_) {
        manager.stopScan();
        if (!chooser || chooser->question() != confirmationId) return;
        tell("a phone has chosen this watch");
        return manager.cancelPeripheralConnection(phone_);  // and look for it without one
    }
    tell("found \"" + phone->name.value_or("") + "\", connecting");
    phone_ = phone;
    manager.stopScan();
    manager.connectPeripheral(phone);
}

void Watch::centralManagerDidConnectPeripheral(CBCentralManager&, const std::shared_ptr<CBPeripheral>& phone) {
    phone->delegate = weak(this);
    phone->discoverServices({serviceId});
}

void Watch::centralManagerDidDisconnectPeripheral(CBCentralManager&, const std::shared_ptr<CBPeripheral>&, const NSError&) {
    tell("the phone is out of reach");
    lost();
    // Reads still open get no answer any more; left in the count, they would keep the next
    // connection's link from beginning.
    openings_ = 0;
    phone_ = nullptr;
    look();
}

void Watch::peripheralDidDiscoverServices(CBPeripheral& phone, const NSError&) {
    if (!phone.services.empty()) return phone.discoverCharacteristics(phone.services[0]);
    tell("the phone offers no watch service");
    manager_->cancelPeripheralConnection(phone_);
}

void Watch::peripheralDidDiscoverCharacteristics(CBPeripheral&, const std::shared_ptr<CBService>& service, const NSError&) {
    const auto chooser = choice.lock();
    // The choice may have changed since the last connection, and an old question would be read in
    // place of subscribing.
    question_ = nullptr;
    for (auto& one : service->characteristics) {
        if (chooser && one->uuid == chooser->question()) question_ = one;
        if (one->uuid == fromPhoneId) fromPhone_ = one;
        if (one->uuid == toPhoneId) toPhone_ = one;
        if (one->uuid == resetId) reset_ = one;
        if (one->uuid == reconnectId) reconnect_ = one;
        if (one->uuid == decommissionId) decommission_ = one;
    }
    if (!fromPhone_ || !toPhone_ || !reset_ || !reconnect_ || !decommission_) return tell("the phone's watch service is incomplete");
    if (question_) return phone_->readValue(question_);
    subscribe();
}

void Watch::subscribe() {
    // The link opens as soon as fromPhone_ notifies, so reconnect_ is asked for first.
    phone_->setNotifyValue(true, reconnect_);
    phone_->setNotifyValue(true, fromPhone_);
}

void Watch::peripheralDidUpdateNotificationState(CBPeripheral&, const std::shared_ptr<CBCharacteristic>& characteristic, const NSError&) {
    if (characteristic == fromPhone_ && characteristic->isNotifying) openLink();
}

void Watch::peripheralDidUpdateValue(CBPeripheral&, const std::shared_ptr<CBCharacteristic>& characteristic, const NSError&) {
    if (characteristic == fromPhone_) return receivePacket(characteristic->value);
    // Each opening has one read under way, and only the answer to the last begins a link. With two
    // openings the first answer leaves 1 and is passed over; the second leaves 0.
    if (characteristic == decommission_ && openings_) {
        if (--openings_) return;
        beginLink(packetSize - attributeHeaderSize);
        return introduce();
    }
    if (const auto chooser = choice.lock(); chooser && characteristic == question_)
        return chooser->accepts(*phone_, characteristic->value) ? subscribe() : manager_->cancelPeripheralConnection(phone_);
    if (characteristic == reconnect_ && fromPhone_ && fromPhone_->isNotifying) {
        tell("the phone asks to open the link anew");
        openLink();
    }
}

// The link

/// What the phone had sent before it noticed looks like the new link's first packets. It arrives before the answer to a question.
void Watch::openLink() {
    lost();
    // The size goes out as decimal text, "155". Until the read below is answered packets_ is null,
    // and receivePacket drops what comes.
    phone_->writeValue(Data(std::to_string(packetSize)), reset_, false);
    ++openings_;
    phone_->readValue(decommission_);
}

void Watch::transmit(const Data& packet) {
    if (phone_) phone_->writeValue(packet, toPhone_, false);
}

void Watch::phoneIsSilent() {
    tell("the phone does not answer; opening the link anew");
    // Put off, because the link itself is calling through gaveUp, and openLink closes and drops
    // that link.
    queue->async(weakly(this, [this] { openLink(); }));
}

void Watch::beginLink(size_t payloadSize) {
    lost();
    payloadSize_ = payloadSize;
    packets_ = make<PacketLink>(queue);
    packets_->transmit = [this](const Data& packet) { transmit(packet); };
    packets_->deliver = [this](const Data& payload) { receive(payload); };
    packets_->hasRoom = [this] { pump(); };
    packets_->gaveUp = [this] { phoneIsSilent(); };
}

void Watch::introduce() {
    const auto message = make<BFZMessage>();
    const auto connect = make<BFZConnect>();
    connect->setNodeId(name);
    connect->setNodeName(name);
    connect->setWireVersion(1);
    connect->setMinWireVersion(1);
    message->setConnect(connect);
    // Not through send(), which would drop it: introduced_ is still false.
    write(*message);
}

void Watch::lost() {
    if (auto packets = std::exchange(packets_, nullptr)) packets->close();
    unsent_.clear();
    incoming_.clear();
    pieces_.clear();
    // The exchange makes onLost run once for each introduction, however often lost() is called.
    if (introduced_.exchange(false) && onLost) onLost();
}

void Watch::send(const std::shared_ptr<BFZMessage>& message) {
    queue->perform(weakly(this, [this, message] {
        if (introduced_) write(*message);
    }));
}

void Watch::write(const BFZMessage& message) {
    const std::string bytes = message.data().string();
    const std::string digest = digestOf(bytes);
    // Rounded up: 2500 bytes make 3 pieces of 1000, 1000 and 500. A message without bytes makes
    // none, and nothing is sent.
    const size_t count = (bytes.size() + pieceSize - 1) / pieceSize;
    for (size_t i = 0; i < count; ++i) {
        const auto piece = make<BFZMessagePiece>();
        piece->setPayload(Data(bytes.substr(i * pieceSize, pieceSize)));
        piece->setDigest(digest);
        piece->setCurrentPiece(int32_t(i + 1));
        piece->setTotalPieces(int32_t(count));
        const std::string frame = piece->data().string();
        const size_t size = frame.size();
        // The length is big-endian: 300 becomes 0, 0, 1, 44.
        unsent_.emplace_back(std::string{char(size >> 24), char(size >> 16), char(size >> 8), char(size)});  // travels alone
        for (size_t at = 0; at < size; at += payloadSize_) unsent_.emplace_back(frame.substr(at, payloadSize_));
    }
    pump();
}

// What the link refuses stays at the front until hasRoom calls again, so the order holds.
void Watch::pump() {
    while (packets_ && !unsent_.empty() && packets_->send(unsent_.front())) unsent_.pop_front();
}

void Watch::receivePacket(const Data& packet) {
    if (!packets_) return;
    if (bytesPerSecond == 0) return packets_->receive(packet);
    const Duration now = Process::current().engine.now();
    // Packets queue for the air: at 1000 bytes a second, 155 bytes that come while it is busy for
    // another 0.1 s arrive after 0.255 s.
    radioIsBusyUntil_ = std::max(radioIsBusyUntil_, now) + durationFromSeconds(double(packet.size()) / double(bytesPerSecond));
    const auto arrive = [this, link = packets_, packet] {
        // A packet delayed past the end of its link must not reach the next one. The captured
        // pointer keeps the old link alive, so the two can't share an address.
        if (link == packets_) link->receive(packet);
    };
    queue->afterInOrder(radioIsBusyUntil_ - now, weakly(this, arrive));
}

void Watch::receive(const Data& payload) {
    incoming_ += payload.view();
    while (incoming_.size() >= 4) {
        size_t size = 0;
        for (int i = 0; i < 4; ++i) size = size << 8 | uint8_t(incoming_[size_t(i)]);
        // The rest of the frame is still to come; the length stays in incoming_ and is read again
        // with the next payload.
        if (incoming_.size() - 4 < size) return;
        const Data frame(incoming_.substr(4, size));
        incoming_.erase(0, 4 + size);
        receiveFrame(frame);
    }
}

void Watch::receiveFrame(const Data& frame) {
    try {
        const auto piece = parseFromData<BFZMessagePiece>(frame);
        auto& pieces = pieces_[piece->digest()];
        pieces.resize(std::max<size_t>(pieces.size(), size_t(piece->totalPieces())));
        // Pieces count from 1. A number outside the total makes at() throw, which ends in the
        // catch below.
        pieces.at(size_t(piece->currentPiece() - 1)) = piece->payload().string();
        // The last piece completes the message, so pieces have to come in order; one that was
        // missed shows as a wrong digest.
        if (piece->currentPiece() != piece->totalPieces()) return;
        std::string bytes;
        for (auto& part : pieces) bytes += part;
        pieces_.erase(piece->digest());
        if (digestOf(bytes) != piece->digest()) return tell("a message arrived damaged");

        const auto message = parseFromData<BFZMessage>(Data(bytes));
        if (!message->hasConnect()) {
            if (onMessage) onMessage(message);
            return;
        }
        heardIntroduction();
        // Set before onIntroduced, so that what the callback sends is not dropped.
        introduced_ = true;
        tell("connected to phone " + message->connect()->nodeName());
        if (onIntroduced) onIntroduced(*message->connect());
    } catch (const std::exception& exception) { tell(std::string("the phone sent something that is no message: ") + exception.what()); }
}

}  // namespace dulm::watch
