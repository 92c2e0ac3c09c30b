/*
 * Carries packets between programs over Unix sockets, with one socket file in a common folder for
 * each device that can be found. While somebody scans or wants a connection, lookAround() calls
 * the others there again and again. The called side speaks first, with its advertisement; the
 * caller then hangs up if it only listens, or sends its identifier, and from then on each frame is
 * a packet. Methods call each other while they hold lock_, so it must be one that the same thread
 * can take again. Listeners are told through tell(), which queues the call on their own queue.
 */
#include "platform/bluetooth/socket_radio.h"

#include <dirent.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include "platform/base/encoding.h"
#include "platform/base/format.h"
#include "platform/base/text.h"
#include "platform/storage/file_manager.h"
#include "platform/system/air.h"
#include "platform/system/notification_center.h"

namespace dulm {

constexpr Duration lookInterval = 300ms;
constexpr Duration restWithoutDescriptors = 1s;
// Compared before a packet is added, so one more may go on top: with exactly 8192 bytes waiting a
// send still succeeds.
constexpr size_t roomForPackets = 8192;   // bytes that may wait on a connection before a send is refused
constexpr size_t largestPacket = 0xffff;  // what the two bytes of a frame's length can say

// An advertisement is its name and then a line for each service. Lines with these beginnings say more; bytes are hexadecimal digits.
constexpr std::string_view manufacturerMark = "manufacturer=";
constexpr std::string_view serviceDataMark = "data=";  // the service, ":" and its bytes
constexpr std::string_view strengthMark = "strength=";

// Only what is set gets a line. The name "Band" with the service "180d" and a strength of -50
// becomes three lines: "Band", "180d" and "strength=-50". At -60 the last is left out, for the
// reader starts from the same default.
static std::string textOfAdvertisement(const RadioAdvertisement& advertisement) {
    std::string text = advertisement.name;
    for (auto& service : advertisement.services) text += "\n" + service;
    if (!advertisement.manufacturerData.empty())
        text += format("\n%@%@", manufacturerMark, lowercaseHex(advertisement.manufacturerData.view()));
    for (auto& [service, data] : advertisement.serviceData)
        text += format("\n%@%@:%@", serviceDataMark, service, lowercaseHex(data.view()));
    if (advertisement.signalStrength != RadioAdvertisement().signalStrength)
        text += format("\n%@%d", strengthMark, advertisement.signalStrength);
    return text;
}

static RadioAdvertisement advertisementFromText(const std::string& text) {
    const auto bytes = [](std::string_view digits) { return Data(bytesFromHex(digits).value_or("")); };
    const auto lines = split(text, "\n");
    RadioAdvertisement advertisement{lines[0]};
    for (const std::string& line : std::span(lines).subspan(1)) {
        // Without a "=" find() gives npos, and npos + 1 is 0, so the value is then the whole line.
        // The branches that use it have matched a mark with a "=" in it.
        const std::string value = line.substr(line.find('=') + 1);
        if (line.starts_with(manufacturerMark))
            advertisement.manufacturerData = bytes(value);
        else if (line.starts_with(serviceDataMark))
            advertisement.serviceData[split(value, ":").front()] = bytes(split(value, ":").back());
        else if (line.starts_with(strengthMark))
            advertisement.signalStrength = int(std::clamp<int64_t>(integerFromText(value), -127, 127));
        else
            advertisement.services.push_back(line);
    }
    return advertisement;
}

struct SocketRadio::Connection {
    enum State { Introducing, Open, Closed };
    Role role;           // ours
    std::string device;  // empty until it has introduced itself
    int descriptor;
    std::atomic<State> state = Introducing;
    bool onlyListens = false;  // to the advertisement, while scanning
    bool refused = false;
    bool isToDrain = false;  // at the end of this turn
    QueueRef queue;          // where it is read and written: the listener's own, so that a packet wakes one thread only
    std::string inbound, outbound;
    std::shared_ptr<DescriptorWatch> reading, writing;
    // The descriptor is closed with the last reference and not in close(): a thread that is still
    // reading holds one, and so can't read from a number the system has given to something else.
    ~Connection() { ::close(descriptor); }
};

SocketRadio::SocketRadio(std::string air, std::string identifier) : air_(std::move(air)), identifier_(std::move(identifier)) {}

void SocketRadio::didMake() {
    NSNotificationCenter::defaultCenter().addObserver(this, somethingLeftTheAir, nullptr, [this](auto&) {
        std::lock_guard guard(lock_);
        // Without its file nobody can find the socket, though it still listens. advertise() would
        // leave an open socket as it is, so stopAdvertising() has to come first.
        if (listening_ < 0 || ::access(socketOf(identifier_).c_str(), F_OK) == 0) return;
        stopAdvertising();
        advertise(advertisement_);
    });
}

SocketRadio::~SocketRadio() {
    if (looking_) looking_->invalidate();
    if (accepting_) accepting_->invalidate();
    if (listening_ >= 0) {
        ::close(listening_);
        ::unlink(socketOf(identifier_).c_str());
    }
    // Drains still in a queue hold the radio only weakly and won't run any more, so what waits
    // gets one last try here.
    for (auto& connection : connections_) {
        flush(*connection);
        connection->reading->invalidate();
        if (connection->writing) connection->writing->invalidate();
    }
}

template <class F>
void SocketRadio::tell(Role role, F call) {
    Ear ear;
    {
        std::lock_guard guard(lock_);
        ear = ears_[role];
    }
    if (!ear.queue) return;
    ear.queue->async([listener = ear.listener, call] {
        if (auto alive = listener.lock()) call(*alive);
    });
}

void SocketRadio::setListener(Role role, std::weak_ptr<BluetoothRadioListener> listener, QueueRef queue) {
    std::lock_guard guard(lock_);
    ears_[role] = {std::move(listener), std::move(queue)};
}

void SocketRadio::setPoweredOn(bool on) {
    if (poweredOn_.exchange(on) == on) return;
    if (!on) {
        stopAdvertising();
        std::list<ConnectionRef> connections;
        {
            std::lock_guard guard(lock_);
            connections = connections_;
        }
        for (auto& connection : connections) close(connection);
    }
    for (Role role : {Peripheral, Central}) tell(role, [](auto& ear) { ear.radioDidChangePower(); });
}

// Being found

static sockaddr_un addressOf(const std::string& path) {
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    // The name needs a zero byte after it: on Linux, where there are 108 bytes, a path may have
    // 107.
    if (path.size() >= sizeof address.sun_path) fail("too long for the name of a socket: " + path);
    std::memcpy(address.sun_path, path.c_str(), path.size());
    return address;
}

void SocketRadio::advertise(const RadioAdvertisement& advertisement) {
    std::lock_guard guard(lock_);
    // Kept even when we listen already. accept() reads it for each caller, so a new text is heard
    // without a new socket.
    advertisement_ = advertisement;
    if (listening_ >= 0 || !poweredOn_) return;
    const std::string path = socketOf(identifier_);
    ::unlink(path.c_str());  // left by a run that was killed
    const sockaddr_un address = addressOf(path);
    listening_ = ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    // Between bind and listen a caller is refused, so nobody gets in before the file is the
    // owner's alone. The first step that fails skips the others, and errno is still its own.
    if (::bind(listening_, reinterpret_cast<const sockaddr*>(&address), sizeof address) || ::chmod(path.c_str(), S_IRUSR | S_IWUSR) ||
        ::listen(listening_, 16)) {
        complain("The radio can't be heard: " + std::string(std::strerror(errno)));
        ::close(std::exchange(listening_, -1));
        return;
    }
    awaitConnections();
}

void SocketRadio::awaitConnections() {
    std::lock_guard guard(lock_);
    // This also runs after the rest in accept(), when advertising may have stopped or begun anew:
    // an older watch goes first, and without a socket no new one is made.
    if (accepting_) accepting_->invalidate();
    if (listening_ >= 0) accepting_ = queue_->whenReadable(listening_, weakly(this, [this] { accept(); }));
}

void SocketRadio::stopAdvertising() {
    std::lock_guard guard(lock_);
    if (listening_ < 0) return;
    // The watch must end before its descriptor is closed, as the system may give the same number
    // to another file at once.
    accepting_->invalidate();
    ::close(std::exchange(listening_, -1));
    ::unlink(socketOf(identifier_).c_str());
}

void SocketRadio::accept() {
    std::lock_guard guard(lock_);
    const int descriptor = ::accept4(listening_, nullptr, nullptr, SOCK_CLOEXEC | SOCK_NONBLOCK);
    if (descriptor < 0 && (errno == EMFILE || errno == ENFILE || errno == ENOBUFS || errno == ENOMEM)) {
        accepting_->invalidate();  // the caller still waits, and would wake us again at once
        queue_->after(restWithoutDescriptors, weakly(this, [this] { awaitConnections(); }));
    }
    if (descriptor < 0) return;
    auto connection = std::make_shared<Connection>();
    connection->role = Peripheral;
    connection->descriptor = descriptor;
    add(connection);
    frame(*connection, textOfAdvertisement(advertisement_));
    flush(*connection);
}

// Finding others

void SocketRadio::scan(bool enabled) {
    std::lock_guard guard(lock_);
    scanning_ = enabled;
    if (enabled && !looking_) looking_ = queue_->after(Duration(0), weakly(this, [this] { lookAround(); }), lookInterval);
}

void SocketRadio::connect(const std::string& device) {
    std::lock_guard guard(lock_);
    // The device stays wanted until the introduction is complete or disconnect() is called, so a
    // call that fails is repeated at the next look.
    wanted_.insert(device);
    if (!looking_) looking_ = queue_->after(Duration(0), weakly(this, [this] { lookAround(); }), lookInterval);
}

void SocketRadio::lookAround() {
    std::vector<std::string> devices;
    {
        std::lock_guard guard(lock_);
        if (!scanning_ && wanted_.empty()) return std::exchange(looking_, nullptr)->invalidate();
    }
    if (DIR* folder = ::opendir(air_.c_str())) {
        while (dirent* entry = ::readdir(folder)) {
            const std::string name = entry->d_name;
            // Longer names are passed over, as addressOf() would fail on them. The 1 is for the
            // slash.
            const bool isAddress = name.ends_with(".radio") && air_.size() + 1 + name.size() < sizeof sockaddr_un::sun_path;
            if (isAddress && name != identifier_ + ".radio") devices.push_back(name.substr(0, name.size() - 6));
        }
        ::closedir(folder);
    }
    std::sort(devices.begin(), devices.end());
    for (auto& device : devices) open(device);
}

void SocketRadio::open(const std::string& device) {
    std::unique_lock guard(lock_);
    const bool wanted = wanted_.count(device) && !find(Central, device);  // who is connected is heard like any other
    // A device that has been called but hasn't answered yet isn't called again, or each look would
    // add one more connection to a slow one.
    const bool isCalled = std::any_of(connections_.begin(), connections_.end(), [&](const ConnectionRef& one) {
        return one->role == Central && one->device == device && one->state == Connection::Introducing;
    });
    if (!poweredOn_ || (!wanted && !scanning_) || isCalled) return;
    guard.unlock();

    const int descriptor = ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0);
    const sockaddr_un address = addressOf(socketOf(device));
    if (::connect(descriptor, reinterpret_cast<const sockaddr*>(&address), sizeof address)) {
        ::close(descriptor);  // its socket stays: one that a killed program has left looks like one that is just being made
        return;
    }
    auto connection = std::make_shared<Connection>();
    connection->role = Central;
    connection->device = device;
    connection->descriptor = descriptor;
    connection->onlyListens = !wanted;
    add(connection);
}

// Connections

void SocketRadio::add(const ConnectionRef& connection) {
    std::lock_guard guard(lock_);
    connections_.push_back(connection);
    const QueueRef& listeners = ears_[connection->role].queue;
    connection->queue = listeners && listeners != mainQueue() ? listeners : queue_;  // the main thread has other things to do
    connection->reading = connection->queue->whenReadable(connection->descriptor, whileOpen(connection, &SocketRadio::receive));
}

// Holds the connection weakly: the connection owns the watch and the watch this job, so a counted
// reference would close a ring that is never freed.
Job SocketRadio::whileOpen(const ConnectionRef& connection, void (SocketRadio::*act)(const ConnectionRef&)) {
    return weakly(this, [this, act, weak = std::weak_ptr(connection)] {
        if (auto alive = weak.lock()) (this->*act)(alive);
    });
}

SocketRadio::ConnectionRef SocketRadio::find(Role role, const std::string& device) {
    for (auto& one : connections_)
        if (one->role == role && one->device == device && one->state != Connection::Closed) return one;
    return nullptr;
}

void SocketRadio::receive(const ConnectionRef& connection) {
    char bytes[16384];
    const ssize_t count = ::read(connection->descriptor, bytes, sizeof bytes);
    if (count < 0 && (errno == EAGAIN || errno == EINTR)) return;
    if (count <= 0) {
        // A caller that leaves without having given a name was only scanning.
        if (connection->role == Peripheral && connection->device.empty()) tell(Peripheral, [](auto& ear) { ear.radioWasHeard(); });
        return close(connection);
    }
    std::string& inbound = connection->inbound;
    inbound.append(bytes, size_t(count));
    std::vector<Data> packets;
    size_t at = 0;
    // A read may bring several frames or end in the middle of one. The size comes high byte first:
    // 0x01 0x04 is 260, so that frame is whole once 262 bytes are there. An unfinished one stays
    // in `inbound` for the next read. The state is looked at each time because meet() may close
    // the connection.
    while (inbound.size() - at >= 2 && connection->state != Connection::Closed) {
        const size_t size = size_t(uint8_t(inbound[at])) << 8 | uint8_t(inbound[at + 1]);
        if (inbound.size() - at - 2 < size) break;
        std::string packet = inbound.substr(at + 2, size);
        if (connection->state == Connection::Open)
            packets.emplace_back(std::move(packet));
        else
            meet(connection, packet);
        at += 2 + size;
    }
    inbound.erase(0, at);
    if (packets.empty()) return;
    // Told after the loop and in one job, so that the radioDidConnect queued by meet() comes
    // before packets that arrived together with the introduction.
    tell(connection->role, [device = connection->device, packets = std::move(packets)](auto& ear) {
        for (auto& packet : packets) ear.radioDidReceive(device, packet);
    });
}

void SocketRadio::meet(const ConnectionRef& connection, const std::string& packet) {
    if (connection->role == Peripheral) {  // the other side says who it is
        if (packet.empty()) return close(connection);
        const std::string device = packet.substr(0, 64);
        std::lock_guard guard(lock_);
        if (const auto older = find(Peripheral, device)) close(older);  // whose end we haven't seen yet
        // Set only now: with the name already in place, find() could have returned this very
        // connection as the older one.
        connection->device = device;
    } else {
        const RadioAdvertisement advertisement = advertisementFromText(packet);
        tell(Central, [device = connection->device, advertisement](auto& ear) { ear.radioDidHear(device, advertisement); });
        if (connection->onlyListens) return close(connection);
        std::lock_guard guard(lock_);
        frame(*connection, identifier_);
        flush(*connection);
    }
    {
        std::lock_guard guard(lock_);
        // Until now send() has put nothing into the buffer, so a caller's identifier is the first
        // frame that the other side gets.
        connection->state = Connection::Open;
        if (connection->role == Central) wanted_.erase(connection->device);
    }
    tell(connection->role, [device = connection->device](auto& ear) { ear.radioDidConnect(device); });
}

bool SocketRadio::send(Role role, const std::string& device, const Data& packet) {
    std::lock_guard guard(lock_);
    const auto connection = find(role, device);
    if (!connection || connection->state != Connection::Open) return true;  // lost, like every packet to somebody who has gone
    if (connection->outbound.size() > roomForPackets) {
        connection->refused = true;
        return false;
    }
    frame(*connection, packet.view());
    // What is sent in one turn goes in one write. The sender never does it itself: a busy thread would hold the others' packets back.
    if (!connection->writing && !std::exchange(connection->isToDrain, true))
        connection->queue->async(whileOpen(connection, &SocketRadio::drain));
    return true;
}

// Under the lock:

void SocketRadio::frame(Connection& connection, std::string_view packet) {
    if (packet.size() > largestPacket) return;
    connection.outbound += {char(packet.size() >> 8), char(packet.size())};
    connection.outbound += packet;
}

void SocketRadio::flush(Connection& connection) {
    std::string& outbound = connection.outbound;
    if (outbound.empty()) return;
    // Without MSG_NOSIGNAL, writing to a side that has gone would end the process with SIGPIPE.
    const ssize_t sent = ::send(connection.descriptor, outbound.data(), outbound.size(), MSG_NOSIGNAL);
    const bool isHeard = sent >= 0 || errno == EAGAIN || errno == EINTR;  // else the other side has gone, which the reader will notice
    // With 300 bytes waiting and 200 sent, 100 remain. When the socket is full nothing is erased;
    // when the other side has gone everything is, or drain() would go on waiting for room.
    outbound.erase(0, isHeard ? size_t(std::max<ssize_t>(sent, 0)) : outbound.size());
}

void SocketRadio::drain(const ConnectionRef& connection) {
    std::lock_guard guard(lock_);
    connection->isToDrain = false;
    if (connection->state == Connection::Closed) return;
    flush(*connection);
    // The socket is full. The watch calls drain() again when there is room, and as long as it
    // exists send() queues no drain of its own.
    if (!connection->outbound.empty()) {
        if (!connection->writing)
            connection->writing = connection->queue->whenWritable(connection->descriptor, whileOpen(connection, &SocketRadio::drain));
        return;
    }
    // With nothing left to send the watch must end, as a socket with room would wake it again and
    // again.
    if (const auto writing = std::exchange(connection->writing, nullptr)) writing->invalidate();
    if (std::exchange(connection->refused, false))
        tell(connection->role, [device = connection->device](auto& ear) { ear.radioHasRoom(device); });
}

void SocketRadio::disconnect(Role role, const std::string& device) {
    ConnectionRef connection;
    {
        std::lock_guard guard(lock_);
        wanted_.erase(device);
        connection = find(role, device);
    }
    if (connection) close(connection);
}

void SocketRadio::close(const ConnectionRef& connection) {
    bool wasOpen;
    {
        std::lock_guard guard(lock_);
        // The reader and disconnect() may both get here; only the first goes on, so the end is
        // told once.
        if (connection->state == Connection::Closed) return;
        wasOpen = connection->state == Connection::Open;
        connection->state = Connection::Closed;
        flush(*connection);
        connection->reading->invalidate();
        if (connection->writing) connection->writing->invalidate();
        std::erase(connections_, connection);
    }
    ::shutdown(connection->descriptor, SHUT_RDWR);
    // Only a listener that was due to hear of the connection hears of its end. The shutdown lets
    // the other side notice at once, though the descriptor lives until the last reference goes.
    if (wasOpen) tell(connection->role, [device = connection->device](auto& ear) { ear.radioDidDisconnect(device); });
}

// The process's radio

struct ProcessRadio : NSObject {
    Lock lock;
    std::shared_ptr<BluetoothRadio> radio;
};

static std::string identifierOfThisDevice() {
    auto& files = NSFileManager::defaultManager();
    const std::string path = pathAppending(files.libraryFolder(), "bluetooth-identifier");
    const auto kept = files.read(path);
    const std::string uuid = lowercaseAscii(makeUUID());
    // The fresh UUID serves as the measure: a file that was cut short or holds other characters
    // doesn't count as an identifier.
    const bool isWhole = kept && kept->size() == uuid.size() && kept->view().find_first_not_of("0123456789abcdef-") == std::string::npos;
    if (isWhole) return kept->string();
    const bool isLost = kept || kept.error().code() == NSFileManager::ReadNoSuchFile;  // else the watch must find the old one again
    const Result<> written = isLost ? files.write(Data(uuid), path) : kept.error();
    if (!written) complain("This device's Bluetooth identifier isn't kept: " + written.error().description());
    return uuid;
}

std::shared_ptr<BluetoothRadio> BluetoothRadio::current() {
    auto& process = shared<ProcessRadio>();
    // Held while the radio is made, too, so that two threads can't make two.
    std::lock_guard guard(process.lock);
    if (process.radio) return process.radio;
    const auto air = airOfThisUser();
    if (!air) fail(air.error().localizedDescription());
    return process.radio = make<SocketRadio>(*air, identifierOfThisDevice());
}

void BluetoothRadio::setCurrent(std::shared_ptr<BluetoothRadio> radio) {
    auto& process = shared<ProcessRadio>();
    std::lock_guard guard(process.lock);
    // Whoever has taken the old radio keeps it, as a CBPeripheralManager does from its
    // construction, so set another before making one. After null, current() makes a socket radio
    // again.
    process.radio = std::move(radio);
}

}  // namespace dulm
